/** What agents pass to the proxy's tools, loosely typed, as the proxy takes it; or one sentence on what is wrong with it. */
import { readdressed } from '../../shared/host-line.ts';
import { isRecord } from '../../shared/is-record.ts';
import { stringArg } from '../../shared/mcp/protocol.ts';
import type { Flow, FlowDetail, HeaderPair, ResumeAction, RuleAction } from '../../shared/proxy.ts';
import type { Args } from './tool.ts';

type Refused = { error: string };
export const isRefused = (read: unknown): read is Refused => isRecord(read) && 'error' in read;

/** Null removes the header. */
type HeaderEdit = [name: string, value: string | null];

const ACTION_TYPES = ['mock', 'mapRemote', 'breakpoint', 'block', 'delay', 'throttle', 'headers'];
export const NO_SCRIPTS =
  'Agents cannot make or change script rules: a script runs code inside Tarvik. Use mock_response (Map Local) or another kind of rule. The developer writes scripts in the Rules view.';

export const patternArg = (args: Args): string | undefined => stringArg(args, 'url');

export function bodyArg(value: unknown): string | null {
  if (value === undefined || value === null) return null;
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
}

export function headersArg(value: unknown): HeaderEdit[] | Refused {
  if (value === undefined || value === null) return [];
  if (typeof value !== 'object') {
    return { error: 'Headers are an object of names to values, such as {"Content-Type": "application/json"}.' };
  }
  const pairOf = (item: unknown): unknown[] =>
    Array.isArray(item) ? item : isRecord(item) ? [item['name'], item['value']] : [];
  const pairs = Array.isArray(value) ? value.map(pairOf) : Object.entries(value);
  const headers = pairs.map(([name, held]): HeaderEdit => [
    String(name ?? '').trim(),
    held === null || held === undefined ? null : String(held),
  ]);
  return headers.some(([name]) => name === '') ? { error: 'A header needs a name.' } : headers;
}

const edits = (pairs: readonly HeaderEdit[]) => pairs.map(([name, value]) => ({ name, value }));
const kept = (pairs: readonly HeaderEdit[]) => pairs.filter((pair): pair is HeaderPair => pair[1] !== null);
const header = (pairs: readonly HeaderEdit[]) => kept(pairs).map(([name, value]) => ({ name, value }));

function intArg(args: Args, key: string, fallback: number, min: number, max: number): number | Refused {
  const value = args[key];
  if (value === undefined || value === null) return fallback;
  const fits = typeof value === 'number' && value >= min && value <= max;
  return fits ? Math.round(value) : { error: `${key} is a number from ${min} to ${max}.` };
}

/** A JSON value says what it is, unless the agent names another type, or none. */
export function jsonHeaders(pairs: readonly HeaderEdit[], body: unknown): HeaderPair[] {
  const isTold = pairs.some(([name]) => name.toLowerCase() === 'content-type');
  const isJson = typeof body === 'object' && body !== null;
  return isJson && !isTold ? [...kept(pairs), ['Content-Type', 'application/json']] : kept(pairs);
}

type Kind<Type extends RuleAction['type']> = Extract<RuleAction, { type: Type }>;

/** @param base what is not passed stays as it is there, when that is of the same kind */
export function actionArg(args: Args, base?: RuleAction): RuleAction | Refused {
  const type = args['action'] ?? base?.type;
  if (type === 'script') return { error: NO_SCRIPTS };
  if (typeof type !== 'string' || !ACTION_TYPES.includes(type)) {
    return { error: `action is one of ${ACTION_TYPES.join(', ')}.` };
  }
  const same = base?.type === type ? base : undefined;
  switch (type as Exclude<RuleAction['type'], 'script'>) {
    case 'mock':
      return mockArg(args, same as Kind<'mock'> | undefined);
    case 'mapRemote': {
      const url = stringArg(args, 'target_url') ?? (same as Kind<'mapRemote'> | undefined)?.url ?? '';
      if (/^https?:\/\/[^/?#]/i.test(url) && URL.canParse(url)) return { type: 'mapRemote', url };
      return { error: 'mapRemote needs target_url: where to send the requests, such as http://localhost:3000.' };
    }
    case 'breakpoint': {
      const old = same as Kind<'breakpoint'> | undefined;
      const request = (args['on_request'] ?? old?.request ?? true) === true;
      const response = (args['on_response'] ?? old?.response ?? true) === true;
      if (request || response) return { type: 'breakpoint', request, response };
      return { error: 'A breakpoint holds the request, the response, or both.' };
    }
    case 'block':
      return { type: 'block' };
    case 'delay': {
      const ms = intArg(args, 'ms', (same as Kind<'delay'> | undefined)?.ms ?? 2_000, 0, 600_000);
      return isRefused(ms) ? ms : { type: 'delay', ms };
    }
    case 'throttle': {
      const old = same as Kind<'throttle'> | undefined;
      const latencyMs = intArg(args, 'ms', old?.latencyMs ?? 100, 0, 60_000);
      if (isRefused(latencyMs)) return latencyMs;
      const downKbps = intArg(args, 'down_kbps', old?.downKbps ?? 780, 0, 10_000_000);
      if (isRefused(downKbps)) return downKbps;
      const upKbps = intArg(args, 'up_kbps', old?.upKbps ?? 330, 0, 10_000_000);
      return isRefused(upKbps) ? upKbps : { type: 'throttle', downKbps, upKbps, latencyMs };
    }
    case 'headers': {
      const old = same as Kind<'headers'> | undefined;
      const request = headersArg(args['request_headers']);
      if (isRefused(request)) return request;
      const response = headersArg(args['headers']);
      if (isRefused(response)) return response;
      const action: Kind<'headers'> = {
        type: 'headers',
        request: args['request_headers'] == null ? (old?.request ?? []) : edits(request),
        response: args['headers'] == null ? (old?.response ?? []) : edits(response),
      };
      if (action.request.length + action.response.length > 0) return action;
      return { error: 'A headers rule needs headers (on the response) or request_headers.' };
    }
  }
}

function mockArg(args: Args, old: Kind<'mock'> | undefined): Kind<'mock'> | Refused {
  const status = intArg(args, 'status', old?.status ?? 200, 100, 599);
  if (isRefused(status)) return status;
  const passed = headersArg(args['headers']);
  if (isRefused(passed)) return passed;
  const headers = args['headers'] == null ? (old?.headers ?? []) : header(passed);
  const body = bodyArg(args['body']) ?? old?.body ?? '';
  const isTold = headers.some(({ name }) => name.toLowerCase() === 'content-type');
  const json = { name: 'Content-Type', value: 'application/json' };
  return { type: 'mock', status, headers: !isTold && /^\s*[[{]/.test(body) ? [json, ...headers] : headers, body };
}

export function resumeArg(args: Args, held: Flow, detail: FlowDetail | null): ResumeAction | Refused {
  const action = args['action'] ?? 'continue';
  if (action === 'continue' || action === 'abort') return { type: action };
  if (action !== 'edit') return { error: 'action is continue, abort or edit.' };
  const foreign = (held.paused === 'response' ? ['method', 'new_url'] : ['status']).find((key) => args[key] != null);
  if (foreign) {
    return {
      error: `${foreign} cannot change request ${held.id}: it is held at its ${held.paused}. Nothing was let go.`,
    };
  }
  const passed = headersArg(args['headers']);
  if (isRefused(passed)) return passed;
  const url = stringArg(args, 'new_url') ?? held.url;
  const recorded =
    held.paused === 'response' ? detail?.response?.headers : detail && readdressed(detail.request.headers, held, url);
  const headers = jsonHeaders(args['headers'] == null ? (recorded ?? []) : passed, args['body']);
  const body = bodyArg(args['body']);
  if (held.paused === 'response') {
    const status = intArg(args, 'status', held.status ?? 200, 100, 599);
    return isRefused(status) ? status : { type: 'response', status, headers, body };
  }
  const method = (stringArg(args, 'method') ?? held.method).toUpperCase();
  return { type: 'request', method, url, headers, body };
}
