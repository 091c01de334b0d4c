/** What is read out of headers, addresses and bodies. */
import type { FlowBody, FlowDetail, HeaderPair } from '../../shared/proxy.ts';
import { readableSize } from '../../shared/words.ts';

const same = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
const valuesOf = (headers: readonly HeaderPair[], name: string) =>
  headers.filter(([header]) => same(header, name)).map(([, value]) => value);

export const headerValue = (headers: readonly HeaderPair[], name: string): string | null =>
  valuesOf(headers, name)[0] ?? null;

const LANGUAGES = ['json', 'html', 'xml', 'javascript', 'css', 'graphql'];

/** The language in which the code editor colours a body. */
export function bodyLanguage(contentType: string | null, text: string): string {
  const type = (contentType ?? '').toLowerCase();
  const named = LANGUAGES.find((language) => type.includes(language));
  if (named) return named;
  const first = /\S/.exec(text)?.[0] ?? '';
  if (first === '{' || first === '[') return 'json';
  return first === '<' ? 'html' : 'plaintext';
}

/** Set so that it can be read; what is not as it says stays as it came. */
export function prettyBody(text: string, language: string): string {
  if (language !== 'json') return text;
  try {
    const value: unknown = JSON.parse(text);
    return LOST_IN_VALUES.test(text) ? indentJson(text) : JSON.stringify(value, null, 2);
  } catch {
    return text;
  }
}

/** Written again from its values, a long number would be another one, and numbers as keys would change places. */
const LOST_IN_VALUES = /[[:,]\s*-?(?:\d{16}|\d+\.\d{15}|\d+(?:\.\d+)?e)|"\d+"\s*:/i;

/** Strings, brackets and signs, and between them numbers and words. */
const TOKEN = /["{}[\],:]|[^\s"{}[\],:]+/g;
/** What is easier to read without its escape: "\/", "\u00e9". */
const NEEDLESS_ESCAPE = /\\[/u]/;

/** Leaves everything as it is written but the room between. It takes several times as long. */
function indentJson(text: string): string {
  let set = '';
  let depth = 0;
  let isOpened = false;
  const breaks: string[] = [];
  const newLine = () => (breaks[depth] ??= `\n${'  '.repeat(depth)}`);
  TOKEN.lastIndex = 0;
  for (let found = TOKEN.exec(text); found; found = TOKEN.exec(text)) {
    let [token] = found;
    if (token === '}' || token === ']') {
      depth--;
      set += isOpened ? token : newLine() + token;
      isOpened = false;
      continue;
    }
    if (isOpened) set += newLine();
    isOpened = token === '{' || token === '[';
    if (isOpened) depth++;
    else if (token === '"') {
      TOKEN.lastIndex = stringEnd(text, found.index);
      token = text.slice(found.index, TOKEN.lastIndex);
      if (NEEDLESS_ESCAPE.test(token)) token = JSON.stringify(JSON.parse(token));
    }
    set += token;
    if (token === ',') set += newLine();
    else if (token === ':') set += ' ';
  }
  return set;
}

function stringEnd(text: string, from: number): number {
  let end = from;
  let slashes: number;
  do {
    end = text.indexOf('"', end + 1);
    slashes = 0;
    while (text[end - 1 - slashes] === '\\') slashes++;
  } while (slashes % 2 === 1);
  return end + 1;
}

/** To find out where each of its many lines must wrap, the editor would take longer than for all the rest. */
const LARGE = 1_000_000;

/** A text as the code editor shows it. */
export type Code = { value: string; language: string; wrap?: boolean };

/** What is no text is shown byte by byte. */
export function readable({ text, base64 }: Pick<FlowBody, 'text' | 'base64'>, contentType: string | null = null): Code {
  if (text === null) return { value: base64 === null ? '' : hexDump(base64), language: 'plaintext', wrap: false };
  const language = bodyLanguage(contentType, text);
  const value = prettyBody(text, language);
  return { value, language, wrap: value.length < LARGE || !value.slice(0, LARGE / 10).includes('\n') };
}

export const formParams = (text: string): HeaderPair[] => [...new URLSearchParams(text)];

export function queryParams(url: string): HeaderPair[] {
  const [address] = url.split('#', 1) as [string];
  const from = address.indexOf('?');
  return from < 0 ? [] : formParams(address.slice(from));
}

const splitOnce = (text: string, sign: string): HeaderPair => {
  const at = text.indexOf(sign);
  return at < 0 ? [text, ''] : [text.slice(0, at), text.slice(at + 1)];
};

const partsOf = (text: string): string[] =>
  text
    .split(';')
    .map((part) => part.trim())
    .filter(Boolean);

export const requestCookies = (headers: readonly HeaderPair[]): HeaderPair[] =>
  valuesOf(headers, 'cookie')
    .flatMap(partsOf)
    .map((cookie) => splitOnce(cookie, '='));

type ResponseCookie = { name: string; value: string; attributes: string };

export const responseCookies = (headers: readonly HeaderPair[]): ResponseCookie[] =>
  valuesOf(headers, 'set-cookie').map((header) => {
    const [cookie, attributes] = splitOnce(header, ';');
    const [name, value] = splitOnce(cookie, '=').map((part) => part.trim()) as HeaderPair;
    return { name, value, attributes: partsOf(attributes).join('; ') };
  });

const REASONS: Record<number, string> = {
  100: 'Continue',
  101: 'Switching Protocols',
  200: 'OK',
  201: 'Created',
  202: 'Accepted',
  204: 'No Content',
  206: 'Partial Content',
  301: 'Moved Permanently',
  302: 'Found',
  303: 'See Other',
  304: 'Not Modified',
  307: 'Temporary Redirect',
  308: 'Permanent Redirect',
  400: 'Bad Request',
  401: 'Unauthorized',
  403: 'Forbidden',
  404: 'Not Found',
  405: 'Method Not Allowed',
  408: 'Request Timeout',
  409: 'Conflict',
  410: 'Gone',
  413: 'Payload Too Large',
  415: 'Unsupported Media Type',
  418: "I'm a Teapot",
  422: 'Unprocessable Entity',
  429: 'Too Many Requests',
  500: 'Internal Server Error',
  501: 'Not Implemented',
  502: 'Bad Gateway',
  503: 'Service Unavailable',
  504: 'Gateway Timeout',
};

export const reasonPhrase = (status: number): string => REASONS[status] ?? '';

/** Newer requests needed its room. */
export const isGone = ({ text, base64, truncated }: FlowBody): boolean => truncated && !text && !base64;

/** Null: it is here whole, or nothing of it is. */
export function partOf(body: FlowBody): string | null {
  const { text, base64, size, truncated } = body;
  if (!truncated || isGone(body)) return null;
  return `The first ${readableSize(text?.length ?? (base64!.length * 3) / 4)} of ${readableSize(size)}`;
}

/** Some write "HTTP_1_1". */
const httpVersion = (version: string): string =>
  /^HTTP_/i.test(version) ? `HTTP/${version.slice(5).replace('_', '.')}` : version;

function rawBody(body: FlowBody): string {
  const { text, base64, size } = body;
  if (isGone(body)) return `<${readableSize(size)}, no longer kept>`;
  if (text !== null) return text;
  return base64 === null || size === 0 ? '' : `<${readableSize(size)} of binary>`;
}

const raw = (first: string, headers: readonly HeaderPair[], body: FlowBody): string =>
  [first, ...headers.map(([name, value]) => `${name}: ${value}`), '', rawBody(body)].join('\n');

export function rawRequest({ summary, version, request }: FlowDetail): string {
  const { method, path, url, host } = summary;
  const headers = [...request.headers];
  if (host && headerValue(headers, 'host') === null) headers.unshift(['Host', host]);
  return raw(`${method} ${path || url} ${httpVersion(version)}`, headers, request);
}

export function rawResponse({ summary: { status }, version, response }: FlowDetail): string {
  if (!response) return '';
  const first = `${httpVersion(version)} ${status ?? 0} ${reasonPhrase(status ?? 0)}`.trimEnd();
  return raw(first, response.headers, response);
}

const PER_LINE = 16;

export function hexDump(base64: string, limit = 64 * 1024): string {
  const size = (base64.length / 4) * 3 - /=*$/.exec(base64.slice(-2))![0].length;
  // Four signs are three bytes.
  const data = atob(base64.slice(0, Math.ceil(limit / 3) * 4));
  const lines: string[] = [];
  for (let at = 0; at < Math.min(data.length, limit); at += PER_LINE) {
    const piece = data.slice(at, Math.min(at + PER_LINE, limit));
    const bytes = Array.from(piece, (sign) => sign.charCodeAt(0).toString(16).padStart(2, '0')).join(' ');
    const text = piece.replace(/[^ -~]/g, '.');
    lines.push(`${at.toString(16).padStart(8, '0')}  ${bytes.padEnd(47)}  ${text}`);
  }
  if (size > limit) lines.push(`… ${readableSize(size - limit)} more`);
  return lines.join('\n');
}

/** A picture that is here whole, as an address. */
export function imageSource(body: FlowBody | null): string | null {
  if (!body || body.truncated) return null;
  const type = (headerValue(body.headers, 'content-type') ?? '').split(';', 1)[0]!.trim().toLowerCase();
  if (!type.startsWith('image/')) return null;
  if (body.base64 !== null) return `data:${type};base64,${body.base64}`;
  if (type !== 'image/svg+xml' || body.text === null) return null;
  return `data:${type};charset=utf-8,${encodeURIComponent(body.text)}`;
}
