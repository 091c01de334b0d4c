/** What each project wants read, and its rules: as they are kept, and as the engine takes them. */
import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../shared/is-record.ts';
import type { EngineRule } from '../../shared/proxy-engine.ts';
import { faultOfHeaders, faultOfStatus } from '../../shared/http-words.ts';
import type { ProxyRule, ProxySettings, RuleAction } from '../../shared/proxy.ts';

export type StoredProxySettings = { projects: Record<string, ProxySettings>; port?: number };

export const DEFAULTS: ProxySettings = { decryptAll: true, hosts: [], rules: [] };

export function normalizeSettings(value: unknown): ProxySettings {
  if (!isRecord(value)) return DEFAULTS;
  const { decryptAll, hosts, rules } = value;
  const known = new Map<string, ProxyRule>();
  for (const rule of Array.isArray(rules) ? rules : []) {
    const isRule = isRecord(rule) && typeof rule['url'] === 'string' && isRecord(rule['action']);
    if (isRule && typeof rule['id'] === 'string' && !known.has(rule['id'])) known.set(rule['id'], rule as ProxyRule);
  }
  return {
    decryptAll: decryptAll !== false,
    hosts: (Array.isArray(hosts) ? hosts : []).filter((host) => typeof host === 'string'),
    rules: [...known.values()],
  };
}

export function readStored(found: unknown): StoredProxySettings {
  const { projects, port } = isRecord(found) ? found : {};
  const entries = Object.entries(isRecord(projects) ? projects : {});
  return {
    projects: Object.fromEntries(entries.map(([root, settings]) => [root, normalizeSettings(settings)])),
    ...(typeof port === 'number' && { port }),
  };
}

/**
 * Worktrees had settings of their own once. Their rules go to those of the project, switched off where it has some; what
 * was to be decrypted there counts only where nobody has chosen that for the project.
 */
export function joined(stored: StoredProxySettings, folder: string, project: string): StoredProxySettings {
  const { [folder]: old, ...projects } = stored.projects;
  if (!old || folder === project) return stored;
  const now = projects[project] ?? { ...old, rules: [] };
  const known = new Set(now.rules.map(({ id }) => id));
  const added = old.rules.filter(({ id }) => !known.has(id));
  const isFirst = now.rules.length === 0;
  const rules = [...now.rules, ...added.map((rule) => (isFirst ? rule : { ...rule, enabled: false }))];
  return { ...stored, projects: { ...projects, [project]: { ...now, rules } } };
}

/**
 * What somebody wants who changed `from`, while others may have changed it too: of each rule and host the side that
 * changed it holds. Where both did, it is the one who saves now.
 */
export function merged(now: ProxySettings, wanted: ProxySettings, from: ProxySettings): ProxySettings {
  const before = new Map(from.rules.map((rule) => [rule.id, rule]));
  const there = new Map(now.rules.map((rule) => [rule.id, rule]));
  const rules = wanted.rules.flatMap((rule) =>
    isDeepStrictEqual(rule, before.get(rule.id)) ? (there.get(rule.id) ?? []) : rule,
  );
  const named = new Set(wanted.rules.map(({ id }) => id));
  const added = now.rules.filter(({ id }) => !before.has(id) && !named.has(id));
  const hosts = new Set(wanted.hosts.filter((host) => now.hosts.includes(host) || !from.hosts.includes(host)));
  for (const host of now.hosts) if (!from.hosts.includes(host)) hosts.add(host);
  return {
    decryptAll: wanted.decryptAll === from.decryptAll ? now.decryptAll : wanted.decryptAll,
    hosts: [...hosts],
    rules: [...rules, ...added],
  };
}

/** Why rules cannot be kept: those that nobody changes may stay as they are, and so may those that are off. */
export function faultOfRules(rules: readonly ProxyRule[], now: readonly ProxyRule[]): string | null {
  const before = new Map(now.map((rule) => [rule.id, rule]));
  for (const rule of rules) {
    if (!rule.enabled || isDeepStrictEqual(rule, before.get(rule.id))) continue;
    const fault = faultOfAction(rule.action);
    if (fault) return fault;
  }
  return null;
}

function faultOfAction(action: RuleAction): string | null {
  const pairs = (lines: readonly { name: string; value: string | null }[]) =>
    lines.map(({ name, value }) => [name, value] as const);
  if (action.type === 'mock') return faultOfStatus(action.status) ?? faultOfHeaders(pairs(action.headers));
  if (action.type === 'headers') return faultOfHeaders(pairs([...action.request, ...action.response]));
  if (action.type !== 'mapRemote') return null;
  const isAddress = URL.canParse(action.url.includes('://') ? action.url : `http://${action.url}`);
  return isAddress ? null : 'Where it sends requests is no web address.';
}

/** One without a name is known by its address. */
export const coreRules = (rules: readonly ProxyRule[]): EngineRule[] =>
  rules.map(({ method, ...rule }) => ({
    ...rule,
    name: String(rule.name ?? '').trim() || rule.url,
    ...(method?.trim() && { method }),
  }));
