/** What agents read about the proxy, its requests and its rules. */
import type {
  Flow,
  FlowBody,
  FlowDetail,
  FlowMessage,
  ProxyRule,
  ProxyStatus,
  ProxyTarget,
  RuleAction,
} from '../../shared/proxy.ts';
import { counted, readableSize } from '../../shared/words.ts';

/** The newest messages of a WebSocket; it may have thousands. */
const MOST_MESSAGES = 50;

const inBrackets = (notes: (string | false | null)[], separator: string) => {
  const said = notes.filter(Boolean);
  return said.length > 0 ? ` (${said.join(separator)})` : '';
};

export function flowLine(flow: Flow): string {
  const { id, method, url, state, status, durationMs, responseSize, messages, error } = flow;
  const notes = [
    durationMs !== null && `${Math.round(durationMs)} ms`,
    responseSize > 0 && readableSize(responseSize),
    flow.client && flow.client.name,
    flow.graphql !== null && `GraphQL ${flow.graphql}`,
    flow.mocked ? 'answered by a rule' : flow.rules.length > 0 && 'changed by a rule',
    flow.remote !== null && `sent to ${flow.remote}`,
    flow.paused !== null && `held at a breakpoint (${flow.paused})`,
    messages > 0 && counted(messages, 'WebSocket message'),
    flow.untrusted
      ? "HTTPS not decrypted: the device or app does not trust the proxy's certificate"
      : state === 'tunnel' && 'not decrypted',
    error !== null && `error: ${error}`,
  ];
  const word = status ?? (state === 'pending' || state === 'tunnel' ? state : 'failed');
  return `${id}: ${method} ${word} ${url}${inBrackets(notes, ', ')}`;
}

function targetLine({ name, trust, error }: ProxyTarget): string {
  const byHand = "HTTPS needs the proxy's certificate installed by hand: Set up in Proxy says how";
  return `- ${name}${inBrackets([trust === 'manual' && byHand, error ? `error: ${error}` : false], '; ')}`;
}

export function statusLines({ running, port, recording, targets, error }: ProxyStatus): string[] {
  if (!running) {
    const hint = "Proxy is not running. Call start_proxy to record the app's requests.";
    return [error ? `Proxy is not running: ${error}` : hint];
  }
  const paused = recording ? '' : ', not recording new requests';
  const devices =
    targets.length > 0
      ? ['Recording:', ...targets.map(targetLine)]
      : ['No device is pointed at it yet. Call start_proxy with a device.'];
  return [`Proxy is running on port ${port ?? '?'}${paused}.`, ...devices, ...(error ? [`Error: ${error}`] : [])];
}

function bodyLines(label: string, { headers, text, base64, size, truncated }: FlowBody, most: number): string[] {
  const lines = [`${label} headers:`, ...headers.map(([name, value]) => `  ${name}: ${value}`)];
  if (headers.length === 0) lines.push('  (none)');
  const start = truncated ? (text || base64 ? ', only the start was kept' : ', no longer kept') : '';
  if (size === 0 && !text && !base64) return [...lines, `${label} body: empty.`];
  if (text === null) return [...lines, `${label} body: ${readableSize(size)}, not text${start}.`];
  const cut = text.length > most ? `, first ${most} characters` : '';
  return [...lines, `${label} body, ${readableSize(size)}${start}${cut}:`, text.slice(0, most)];
}

function messageLine({ outgoing, kind, text, size }: FlowMessage, most: number): string {
  const said =
    text === null ? `${kind}, ${readableSize(size)}` : text.length > most ? `${text.slice(0, most)}...` : text;
  return `- ${outgoing ? 'sent' : 'received'}: ${said}`;
}

export function detailText({ summary, version, request, response, messages }: FlowDetail, most: number): string {
  const { method, url, status, ttfbMs, error } = summary;
  const lines = [
    flowLine(summary),
    `${method} ${url} ${version}`.trim(),
    '',
    ...bodyLines('Request', request, most),
    '',
  ];
  if (response) {
    const firstByte = ttfbMs === null ? '' : `, first byte after ${Math.round(ttfbMs)} ms`;
    lines.push(`Response: ${status ?? '?'}${firstByte}`, ...bodyLines('Response', response, most));
  } else lines.push(error ? `No response: ${error}` : 'No response yet.');
  const length = Math.max(messages.length, summary.messages);
  if (messages.length > 0) {
    const last = messages.slice(-MOST_MESSAGES);
    const which = last.length < length ? `The last ${last.length} of ${length} WebSocket messages:` : null;
    lines.push('', which ?? `WebSocket messages (${length}):`, ...last.map((message) => messageLine(message, most)));
  }
  return lines.join('\n');
}

export function actionText(action: RuleAction): string {
  switch (action.type) {
    case 'mock':
      return `answers ${action.status} with ${action.body ? readableSize(Buffer.byteLength(action.body)) : 'no body'}`;
    case 'mapRemote':
      return `sends to ${action.url}`;
    case 'breakpoint':
      return `holds the ${[action.request && 'request', action.response && 'response'].filter(Boolean).join(' and ')}`;
    case 'block':
      return 'blocks';
    case 'delay':
      return `delays ${action.ms} ms`;
    case 'throttle':
      return `throttles to ${action.downKbps} kbps down, ${action.upKbps} up, ${action.latencyMs} ms latency`;
    case 'headers':
      return `changes ${counted(action.request.length + action.response.length, 'header')}`;
    case 'script':
      return 'runs a script';
  }
}

export function ruleLine({ id, name, enabled, method, url, regex, action }: ProxyRule): string {
  const matches = `${method ?? 'any method'} ${url}${regex ? ' (regex)' : ''}`;
  return `- ${id}: ${name || url}, ${enabled ? 'on' : 'off'}: ${matches}, ${actionText(action)}`;
}
