/** One request on its way: through the rules to its server, and the answer back. */
import type { IncomingMessage } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import type { HeaderPair, ResumeAction } from '../../shared/proxy.ts';
import { withHostOf } from '../../shared/host-line.ts';
import { isEndless } from '../../shared/http-words.ts';
import { pathOf } from '../../shared/url-matcher.ts';
import { placeOf } from './address.ts';
import { isMeantPlain, unpacked } from './bodies.ts';
import type { Flow } from './flow-store.ts';
import { edited, forwarded, headerOf, pairsOf, without, writable } from './headers.ts';
import { HeldBody } from './held-body.ts';
import type { Link } from './link.ts';
import { type ActiveRule, holds } from './rules.ts';
import { ask, type Asked } from './upstream.ts';
import { written } from './written.ts';

export type Answer = {
  status: number;
  message: string;
  headers: HeaderPair[];
  body: AsyncIterable<Buffer> | null;
  /** Known once the body has ended. */
  trailers?: () => HeaderPair[];
  /** Its body is a stream of events, which may never end. */
  isEndless?: boolean;
  /** Tells the server that nobody wants the rest. */
  end?: () => void;
};

/** Its signal ends when the client has left, or the engine stops. */
export interface Exchange extends Asked {
  flow: Flow;
  rules: readonly ActiveRule[];
  headers: HeaderPair[];
  /** Where a rule leads whatever is meant for the listed server. */
  remote?: string | undefined;
  /** Waits until somebody has let it go; rejects when nobody will. */
  hold(flow: Flow, side: 'request' | 'response', rule: ActiveRule): Promise<ResumeAction>;
}

/** The connection is to break, as if the network went away. */
export class Dropped extends Error {}

/** What the server is to be asked, or what answers in its place. */
export async function throughRules(exchange: Exchange): Promise<Answer | null> {
  const { flow } = exchange;
  const { host } = flow.row;
  for (const [at, rule] of exchange.rules.entries()) {
    const { action } = rule;
    if (action.type === 'headers') {
      if (action.request.length === 0) continue;
      exchange.headers = edited(exchange.headers, action.request);
      flow.request.headers = exchange.headers;
    } else if (action.type === 'delay' || action.type === 'throttle') {
      await slowDown(exchange, rule);
      continue;
    } else if (action.type === 'mapRemote') {
      // The first one holds. Whoever has named another server meanwhile means that one.
      if (exchange.remote !== undefined || flow.row.host !== host) continue;
      const { url, edited: isWritten } = flow.row;
      lead(exchange, action.url);
      const { href, host: named } = exchange.url;
      // A name that somebody has just written there stays.
      exchange.headers = isWritten
        ? withHostOf(exchange.headers, url, href)
        : edited(exchange.headers, [{ name: 'Host', value: named }]);
      flow.request.headers = exchange.headers;
    } else if (action.type === 'block') {
      flow.acted(rule.name);
      throw new Dropped('Blocked.');
    } else if (action.type === 'mock') {
      flow.acted(rule.name);
      flow.change({ mocked: true });
      // What is made up takes its time as well, whichever rule comes first.
      for (const later of exchange.rules.slice(at + 1)) await slowDown(exchange, later);
      // An app that sends a lot waits until it has been read.
      askForBody(exchange);
      for await (const _ of exchange.body ?? []);
      const headers = action.headers.map(({ name, value }): HeaderPair => [name, value]);
      return textAnswer(action.status, without(headers, 'content-length', 'transfer-encoding'), action.body);
    } else if (holds(rule, 'request')) {
      await holdRequest(exchange, rule);
    } else continue;
    flow.acted(rule.name);
  }
  return null;
}

async function slowDown(exchange: Exchange, { name, action, links }: ActiveRule): Promise<void> {
  const { flow, signal } = exchange;
  if (action.type === 'delay') {
    await sleep(action.ms, undefined, { signal });
  } else if (action.type === 'throttle') {
    if (action.latencyMs > 0) await sleep(action.latencyMs, undefined, { signal });
    exchange.body &&= links!.up.pass(exchange.body, signal);
  } else return;
  flow.acted(name);
}

/** Some apps wait for their server's leave before they send a body: here nobody else gives it. */
function askForBody(exchange: Exchange): void {
  if (!headerOf(exchange.headers, 'expect')) return;
  exchange.headers = without(exchange.headers, 'expect');
  exchange.informed?.(100, 'Continue', []);
}

/** To another server. Where no path is named there, the request keeps its own. */
function lead(exchange: Exchange, address: string): void {
  const { flow, url } = exchange;
  const target = new URL(address.includes('://') ? address : `http://${address}`);
  const isOtherServer = target.pathname === '/' && target.search === '';
  if (target.pathname === '/') target.pathname = url.pathname;
  if (target.search === '') target.search = url.search;
  exchange.remote = address;
  exchange.url = target;
  exchange.servername = undefined;
  if (!isOtherServer) exchange.path = target.pathname + target.search;
  flow.change({ remote: target.href });
}

/** Somebody has written another address. Another page of the same server is still looked for where a rule leads. */
function readdress(exchange: Exchange, address: string): void {
  const { flow, remote } = exchange;
  const place = placeOf(address);
  const isSameServer = place.host === flow.row.host;
  exchange.url = new URL(address);
  exchange.path = pathOf(address, exchange.url);
  if (!isSameServer) exchange.servername = flow.servername = exchange.remote = undefined;
  else if (remote !== undefined) lead(exchange, remote);
  flow.change({ ...place, ...(!isSameServer && { remote: undefined }) });
}

const lengthOf = (bytes: Buffer): { name: string; value: string } => ({
  name: 'Content-Length',
  value: String(bytes.length),
});

/**
 * A body that goes on as it came has the length that it came with, whoever wrote the other lines: some servers and apps
 * read nothing without one.
 */
function measuredAs(before: readonly HeaderPair[], headers: readonly HeaderPair[]): HeaderPair[] {
  const length = headerOf(before, 'transfer-encoding') === undefined && headerOf(before, 'content-length');
  return edited(headers, length ? [{ name: 'Content-Length', value: length }] : []);
}

async function holdRequest(exchange: Exchange, rule: ActiveRule): Promise<void> {
  const { flow } = exchange;
  const held = exchange.body && new HeldBody(exchange.body);
  exchange.body = held;
  askForBody(exchange);
  await held?.look();
  void held?.wait();
  const action = await exchange.hold(flow, 'request', rule);
  if (action.type !== 'request') return;
  exchange.method = action.method.toUpperCase();
  if (action.url !== flow.row.url) readdress(exchange, action.url);
  const before = exchange.headers;
  exchange.headers = measuredAs(before, without(action.headers, 'expect'));
  if (!headerOf(action.headers, 'host')) exchange.headers.unshift(['Host', exchange.url.host]);
  let bytes: Buffer | null = null;
  if (action.body !== null) {
    held?.drop();
    const text = written(exchange.headers, action.body, await flow.request.alphabet());
    [exchange.headers, bytes] = [without(text.headers, 'content-encoding'), text.bytes];
  } else if (held && isMeantPlain(before, action.headers)) {
    bytes = (await unpacked(before, await held.all(), false)).plain;
  }
  if (bytes !== null) {
    exchange.headers = without(exchange.headers, 'transfer-encoding');
    exchange.headers = edited(exchange.headers, bytes.length > 0 || held ? [lengthOf(bytes)] : []);
    exchange.body = bytes.length > 0 ? once(bytes) : null;
    flow.request.replace(exchange.headers, bytes);
  }
  flow.request.headers = exchange.headers;
  flow.change({ edited: true, method: exchange.method });
}

/** An answer's headers, as a rule leaves them. */
export function editedBy({ name, action }: ActiveRule, headers: HeaderPair[], flow: Flow): HeaderPair[] {
  if (action.type !== 'headers' || action.response.length === 0) return headers;
  flow.acted(name);
  return edited(headers, action.response);
}

/**
 * An answer, as the rules leave it.
 * @param given null: the server is asked
 */
export async function answered(exchange: Exchange, given: Answer | null): Promise<Answer> {
  const { flow } = exchange;
  const answer = given ?? (await fromServer(exchange));
  let isRecorded = false;
  const record = () => {
    if (isRecorded || !answer.body) return;
    isRecorded = true;
    answer.body = recorded(answer.body, flow);
  };
  flow.response = flow.body(answer.headers);
  flow.change({
    status: answer.status,
    ttfbMs: Date.now() - flow.row.started,
    contentType: headerOf(answer.headers, 'content-type'),
  });
  let link: Link | null = null;
  for (const rule of exchange.rules) {
    answer.headers = flow.response.headers = editedBy(rule, answer.headers, flow);
    if (rule.action.type === 'throttle') link ??= rule.links!.down;
    else if (holds(rule, 'response')) {
      record();
      await holdResponse(exchange, answer, rule);
      flow.acted(rule.name);
    }
  }
  record();
  if (link && answer.body) answer.body = link.pass(answer.body, exchange.signal);
  return answer;
}

async function fromServer(exchange: Exchange): Promise<Answer> {
  const response = await ask({ ...exchange, headers: forHop(exchange) });
  return answerOf(response, exchange.method);
}

const WITHOUT_BODY = new Set(['GET', 'HEAD', 'DELETE', 'OPTIONS', 'TRACE', 'CONNECT']);

/** Who asks says how it sends a body of unknown length. */
function forHop({ method, url, headers, body }: Exchange): HeaderPair[] {
  let lines = writable(forwarded(headers));
  // Old clients leave it out, and we speak a newer HTTP than they do.
  if (!headerOf(lines, 'host')) lines.unshift(['Host', url.host]);
  // Some servers send trailers only to whoever wants them.
  if (/\btrailers\b/i.test(headerOf(headers, 'te') ?? '')) lines.push(['TE', 'trailers']);
  if (!body || headerOf(lines, 'content-length')) lines = without(lines, 'trailer');
  if (headerOf(lines, 'content-length')) return lines;
  if (body) lines.push(['Transfer-Encoding', 'chunked']);
  // Else Node.js would send an empty body in chunks, which some servers refuse.
  else if (!WITHOUT_BODY.has(method)) lines.push(['Content-Length', '0']);
  return lines;
}

export function answerOf(response: IncomingMessage, method: string): Answer {
  const status = response.statusCode!;
  const hasBody = method !== 'HEAD' && status !== 204 && status !== 304;
  if (!hasBody) response.resume();
  const headers = pairsOf(response.rawHeaders);
  return {
    status,
    message: response.statusMessage ?? '',
    // Where both are given, the chunks say how long it is.
    headers: headerOf(headers, 'transfer-encoding') ? without(headers, 'content-length') : headers,
    body: hasBody ? response : null,
    isEndless: isEndless(headerOf(headers, 'content-type')),
    end: () => response.destroy(),
    trailers: () => pairsOf(response.rawTrailers),
  };
}

async function holdResponse(exchange: Exchange, answer: Answer, rule: ActiveRule): Promise<void> {
  const { flow } = exchange;
  const held = answer.body && new HeldBody(answer.body);
  answer.body = held;
  // The app would hear nothing of a stream until enough of it has come, and nobody see that it is held.
  if (!answer.isEndless) await held?.look();
  const action = await exchange.hold(flow, 'response', rule).catch((error: Error) => {
    answer.end?.();
    throw error;
  });
  if (action.type !== 'response') return;
  const before = answer.headers;
  // The server's words were for its own status.
  if (action.status !== answer.status) answer.message = '';
  answer.status = action.status;
  answer.headers = action.headers;
  let bytes: Buffer | null = null;
  if (action.body !== null) {
    const text = written(action.headers, action.body, await flow.response!.alphabet());
    [answer.headers, bytes] = [[...text.headers], text.bytes];
  }
  if (bytes === null && held && isMeantPlain(before, action.headers)) {
    // Events go on packed as they are.
    const encoding = { name: 'Content-Encoding', value: headerOf(before, 'content-encoding')! };
    if (answer.isEndless) answer.headers = edited(answer.headers, [encoding]);
    else bytes = (await unpacked(before, await held.all(), false)).plain;
  }
  if (bytes !== null) {
    answer.end?.();
    answer.isEndless = false;
    answer.headers = without(answer.headers, 'content-encoding', 'transfer-encoding');
    answer.headers = edited(answer.headers, [lengthOf(bytes)]);
    answer.body = once(bytes);
    flow.response!.replace(answer.headers, bytes);
  } else {
    answer.headers = measuredAs(before, answer.headers);
  }
  flow.response!.headers = answer.headers;
  const contentType = headerOf(answer.headers, 'content-type');
  flow.change({ edited: true, status: answer.status, contentType });
}

export function textAnswer(status: number, headers: HeaderPair[], text: string): Answer {
  const { headers: lines, bytes } = written(headers, text);
  return { status, message: '', headers: edited(lines, [lengthOf(bytes)]), body: once(bytes) };
}

async function* once(bytes: Buffer): AsyncGenerator<Buffer> {
  yield bytes;
}

/** Passes an answer on and keeps what is kept of it. */
async function* recorded(chunks: AsyncIterable<Buffer>, flow: Flow): AsyncGenerator<Buffer> {
  for await (const chunk of chunks) {
    flow.response!.add(chunk);
    yield chunk;
  }
}

export async function* recordedRequest(chunks: AsyncIterable<Buffer>, flow: Flow): AsyncGenerator<Buffer> {
  for await (const chunk of chunks) {
    flow.request.add(chunk);
    yield chunk;
  }
  const graphql = operationOf(flow);
  flow.change(graphql === null ? {} : { graphql });
}

const MOST_QUERY = 1024 * 1024;

/** The name of a GraphQL operation. */
function operationOf({ request }: Flow): string | null {
  if (request.size > MOST_QUERY || !headerOf(request.headers, 'content-type')?.includes('json')) return null;
  const bytes = request.bytes;
  if (!bytes.includes('"query"')) return null;
  try {
    const { operationName, query } = JSON.parse(bytes.toString('utf8'));
    if (typeof operationName === 'string' && operationName) return operationName;
    return /^\s*(?:query|mutation|subscription)\s+(\w+)/.exec(String(query))?.[1] ?? null;
  } catch {
    return null;
  }
}
