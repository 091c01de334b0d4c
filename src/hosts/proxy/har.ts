/** HAR files: what browsers and other tools read and write of recorded requests. */
import { withHostOf } from '../../shared/host-line.ts';
import type { FlowDetailRow, ImportEntry } from '../../shared/proxy-engine.ts';
import type { FlowBody, FlowMessage, HeaderPair } from '../../shared/proxy.ts';
import { headerOf, without } from './headers.ts';

const OPCODES: Record<FlowMessage['kind'], number> = { text: 1, binary: 2, close: 8, ping: 9, pong: 10 };
const KINDS = Object.keys(OPCODES) as FlowMessage['kind'][];

const named = (pairs: readonly HeaderPair[]) => pairs.map(([name, value]) => ({ name, value }));

/** One of the file's entries; null for a connection that nobody could read, or that asked for nothing. */
export function harEntry({ summary, version, request, response, messages }: FlowDetailRow): object | null {
  if (summary.state === 'tunnel' || summary.method === 'CONNECT' || !summary.url) return null;
  const time = Math.round(summary.durationMs ?? 0);
  const wait = Math.round(summary.ttfbMs ?? summary.durationMs ?? 0);
  const headers = response?.headers ?? [];
  const isCut = request.truncated || response?.truncated || messages.length < (summary.messages ?? 0);
  return {
    startedDateTime: new Date(summary.started).toISOString(),
    time,
    request: {
      method: summary.method,
      url: summary.url,
      httpVersion: version,
      cookies: [],
      // Where a rule led it is not said here: sent again from the file, it goes by its address.
      headers: named(withHostOf(request.headers, summary.remote ?? summary.url, summary.url)),
      queryString: URL.canParse(summary.url) ? named([...new URL(summary.url).searchParams]) : [],
      ...postData(request),
      headersSize: -1,
      bodySize: summary.requestSize,
    },
    response: {
      status: summary.status ?? 0,
      statusText: '',
      httpVersion: version,
      cookies: [],
      headers: named(headers),
      content: { size: summary.responseSize, mimeType: summary.contentType ?? '', ...contentOf(response) },
      redirectURL: headerOf(headers, 'location') ?? '',
      headersSize: -1,
      bodySize: summary.responseSize,
    },
    cache: {},
    timings: { send: 0, wait, receive: Math.max(0, time - wait) },
    ...(summary.error && { _error: summary.error }),
    ...(messages.length > 0 && { _webSocketMessages: messages.map(harMessage) }),
    ...(isCut && { comment: 'Only a part of its bodies or messages was kept.' }),
  };
}

const contentOf = (body: FlowBody | null) =>
  body?.base64 ? { text: body.base64, encoding: 'base64' } : body?.text !== null && body ? { text: body.text } : {};

function postData(request: FlowBody) {
  const content = contentOf(request);
  if (!('text' in content) || content.text === '') return {};
  return { postData: { mimeType: headerOf(request.headers, 'content-type') ?? '', ...content } };
}

const harMessage = ({ outgoing, at, kind, text, base64 }: FlowMessage) => ({
  type: outgoing ? 'send' : 'receive',
  time: at / 1_000,
  opcode: OPCODES[kind],
  data: text ?? base64 ?? '',
});

type Fields = Record<string, unknown>;
const fields = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {});
const text = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);
const positive = (value: unknown) => (typeof value === 'number' && value >= 0 ? value : undefined);

/** Throws a sentence for a text that is no such file. */
export function fromHar(file: string): ImportEntry[] {
  // Some programs begin a file with a mark of its encoding.
  const { entries } = fields(fields(JSON.parse(file.replace(/^\uFEFF/, '')))['log']);
  if (!Array.isArray(entries)) throw new Error('This is not a HAR file');
  return entries.flatMap((entry: unknown): ImportEntry[] => {
    const { startedDateTime, request, response, time, timings, _error, _webSocketMessages } = fields(entry);
    const asked = fields(request);
    const url = text(asked['url']);
    if (!url) return [];
    const started = Date.parse(text(startedDateTime) ?? '');
    return [
      {
        started: Number.isNaN(started) ? Date.now() : started,
        method: text(asked['method']) ?? 'GET',
        url,
        version: text(asked['httpVersion']) ?? 'HTTP/1.1',
        // HTTP/2 writes the address among the headers, where nobody may send it again.
        requestHeaders: unpackedIn(asked['headers']).filter(([name]) => !name.startsWith(':')),
        ...bodyIn(posted(asked['postData']), 'request'),
        ...answerIn(fields(response)),
        durationMs: positive(time),
        ttfbMs: positive(fields(timings)['wait']),
        error: text(_error),
        ...(Array.isArray(_webSocketMessages) && { messages: _webSocketMessages.map(messageIn) }),
      },
    ];
  });
}

/** A form may be given by its fields alone. */
function posted(value: unknown): unknown {
  const { text: content, params, mimeType } = fields(value);
  if (typeof content === 'string' || !Array.isArray(params) || !String(mimeType).includes('urlencoded')) return value;
  return { text: String(new URLSearchParams(headersIn(params))) };
}

/** Seconds; some programs write milliseconds, which would be another age of the earth. */
const momentOf = (time: number): number => Math.round(time > 1e11 ? time : time * 1_000);

function messageIn(value: unknown): FlowMessage {
  const { type, time, opcode, data } = fields(value);
  const kind = KINDS.find((kind) => OPCODES[kind] === opcode) ?? 'text';
  const content = text(data) ?? '';
  const isBinary = kind === 'binary';
  return {
    outgoing: type === 'send',
    at: momentOf(positive(time) ?? 0),
    kind,
    text: isBinary ? null : content,
    base64: isBinary ? content : null,
    size: Buffer.byteLength(content, isBinary ? 'base64' : 'utf8'),
  };
}

function answerIn({ status, headers, content }: Fields): Partial<ImportEntry> {
  if (typeof status !== 'number' || status <= 0) return {};
  return { status, responseHeaders: unpackedIn(headers), ...bodyIn(content, 'response') };
}

/** What such a file holds is unpacked already. */
const unpackedIn = (headers: unknown) => without(headersIn(headers), 'content-encoding');

function bodyIn(value: unknown, side: 'request' | 'response'): Partial<ImportEntry> {
  const { text: content, encoding } = fields(value);
  if (typeof content !== 'string') return {};
  return { [`${side}${encoding === 'base64' ? 'Base64' : 'Body'}`]: content };
}

const headersIn = (list: unknown): HeaderPair[] =>
  (Array.isArray(list) ? list : []).flatMap((header: unknown): HeaderPair[] => {
    const { name, value } = fields(header);
    return typeof name === 'string' ? [[name, value === undefined || value === null ? '' : String(value)]] : [];
  });
