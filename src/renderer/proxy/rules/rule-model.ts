/** Rules as one makes them: what kinds there are, and what a new one begins with. */
import type { Flow, FlowDetail, HeaderPair, ProxyRule, RuleAction } from '../../../shared/proxy.ts';
import { pathOf } from '../../../shared/url-matcher.ts';
import type { IconName } from '../../components/icons.ts';
import { bodyLanguage, headerValue, prettyBody } from '../bodies.ts';

export type RuleType = RuleAction['type'];
type Throttle = Extract<RuleAction, { type: 'throttle' }>;
/** A header without a value is removed, where headers are changed. */
type HeaderLine = { name: string; value: string | null };

export const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS'];
export const OWN_SERVER = 'http://localhost:3000';

export const RULE_KINDS: readonly { value: RuleType; label: string; icon: IconName; hint: string }[] = [
  {
    value: 'mock',
    label: 'Map Local',
    icon: 'file',
    hint: 'Answers with a response you write. The server is not asked.',
  },
  { value: 'mapRemote', label: 'Map Remote', icon: 'send', hint: 'Sends it to another server.' },
  {
    value: 'breakpoint',
    label: 'Breakpoint',
    icon: 'pause',
    hint: 'Holds it until you let it go, to change it first.',
  },
  { value: 'block', label: 'Block', icon: 'block', hint: 'Drops the connection, as if the network went away.' },
  { value: 'throttle', label: 'Network', icon: 'wifi', hint: 'Slows it to a network such as 3G.' },
  { value: 'delay', label: 'Delay', icon: 'timer', hint: 'Waits before sending it.' },
  { value: 'headers', label: 'Headers', icon: 'tool-edit', hint: 'Adds, changes or removes headers.' },
  { value: 'script', label: 'Script', icon: 'code', hint: 'Runs JavaScript on the request and the response.' },
];

export const ruleKind = (type: RuleType) => RULE_KINDS.find(({ value }) => value === type) ?? RULE_KINDS[0]!;

export const NETWORK_PRESETS = [
  { id: '3g', label: '3G', downKbps: 780, upKbps: 330, latencyMs: 100 },
  { id: 'edge', label: 'Edge', downKbps: 240, upKbps: 200, latencyMs: 400 },
  { id: 'lte', label: 'LTE', downKbps: 50_000, upKbps: 10_000, latencyMs: 50 },
  { id: 'dsl', label: 'DSL', downKbps: 2_000, upKbps: 256, latencyMs: 5 },
  { id: 'bad', label: 'Very bad network', downKbps: 1_000, upKbps: 1_000, latencyMs: 500 },
  { id: 'wifi', label: 'Wi-Fi', downKbps: 40_000, upKbps: 33_000, latencyMs: 1 },
] as const;

export const throttleOf = ({ downKbps, upKbps, latencyMs }: (typeof NETWORK_PRESETS)[number]): Throttle => ({
  type: 'throttle',
  downKbps,
  upKbps,
  latencyMs,
});

export const presetOf = ({ downKbps, upKbps, latencyMs }: Throttle) =>
  NETWORK_PRESETS.find(
    (preset) => preset.downKbps === downKbps && preset.upKbps === upKbps && preset.latencyMs === latencyMs,
  ) ?? null;

const SCRIPT_TEMPLATE = `// Runs for every request this rule matches. Return what should be sent.
// request: { method, url, headers, body }, with a JSON body parsed.
async function onRequest(context, url, request) {
\treturn request;
}

// response: { statusCode, headers, body }
async function onResponse(context, url, request, response) {
\treturn response;
}
`;

export function defaultAction(type: RuleType): RuleAction {
  switch (type) {
    case 'mock':
      return { type, status: 200, headers: [{ name: 'Content-Type', value: 'application/json' }], body: '{}' };
    case 'mapRemote':
      return { type, url: OWN_SERVER };
    case 'breakpoint':
      return { type, request: true, response: true };
    case 'block':
      return { type };
    case 'delay':
      return { type, ms: 2_000 };
    case 'throttle':
      return throttleOf(NETWORK_PRESETS[0]);
    case 'headers':
      return { type, request: [], response: [] };
    case 'script':
      return { type, code: SCRIPT_TEMPLATE };
  }
}

/** One endpoint, whatever its scheme and query. */
export function patternFor(address: string): string {
  if (!URL.canParse(address)) return address;
  const url = new URL(address);
  return url.host + (pathOf(address, url).split('?', 1)[0] || '/');
}

export function newRule(url: string, action: RuleAction, method: string | null = null): ProxyRule {
  const pattern = patternFor(url);
  return { id: crypto.randomUUID(), name: pattern, enabled: true, method, url: pattern, regex: false, action };
}

/** They describe the recorded response, not the one that will be sent. */
const NOT_MOCKED = /^(content-length|content-encoding|transfer-encoding|connection|keep-alive|date)$/i;

export function mockFrom({ summary, response }: FlowDetail): ProxyRule {
  const headers = response?.headers ?? [];
  const text = response?.text ?? '';
  const language = bodyLanguage(headerValue(headers, 'content-type'), text);
  const body = language === 'json' ? prettyBody(text, language) : text;
  return mockOf(summary, { status: summary.status ?? 200, headers, body });
}

/** Answers a request so from now on. */
export function mockOf(
  { url, method }: Pick<Flow, 'url' | 'method'>,
  { status, headers: pairs, body }: { status: number; headers: readonly HeaderPair[]; body: string },
): ProxyRule {
  const headers = pairs.filter(([name]) => !NOT_MOCKED.test(name)).map(([name, value]) => ({ name, value }));
  return newRule(url, { type: 'mock', status, headers, body }, method);
}

/** The rule that answered a request; it is known by its name alone. */
export function mockRuleOf(rules: readonly ProxyRule[], { rules: names }: Flow): ProxyRule | null {
  const named = rules.filter(({ name, url, action }) => action.type === 'mock' && names.includes(name.trim() || url));
  return named.find(({ enabled }) => enabled) ?? named[0] ?? null;
}

export const titleOf = ({ name, url }: ProxyRule): string => name.trim() || url.trim() || 'New rule';

// Headers as they are typed, one on each line

export function parseHeaderLines(text: string): HeaderLine[] {
  const lines = text.split('\n').map((line) => line.trim());
  return lines.flatMap((line) => {
    const colon = line.indexOf(':');
    const name = (colon < 0 ? line : line.slice(0, colon)).trim();
    const value = colon < 0 ? null : line.slice(colon + 1).trim() || null;
    return name ? { name, value } : [];
  });
}

export const headerLines = (headers: readonly HeaderLine[]): string =>
  headers.map(({ name, value }) => (value === null ? name : `${name}: ${value}`)).join('\n');

export const linePairs = (text: string): HeaderPair[] =>
  parseHeaderLines(text).map(({ name, value }) => [name, value ?? '']);

export const pairLines = (pairs: readonly HeaderPair[]): string =>
  pairs.map(([name, value]) => `${name}: ${value}`).join('\n');
