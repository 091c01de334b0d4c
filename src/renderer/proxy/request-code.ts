/** A recorded request as code that sends it again. */
import type { FlowDetail, HeaderPair } from '../../shared/proxy.ts';
import { headerValue } from './bodies.ts';

/** Whoever sends the request writes these itself. */
const SELF_WRITTEN = new Set([
  'host',
  'content-length',
  'connection',
  'accept-encoding',
  'proxy-connection',
  'keep-alive',
  'transfer-encoding',
]);

/** A body is copied as it reads, no longer packed. */
const sentHeaders = ({ request }: FlowDetail): HeaderPair[] =>
  request.headers.filter(
    ([name]) => !SELF_WRITTEN.has(name.toLowerCase()) && !(request.text && name.toLowerCase() === 'content-encoding'),
  );

const escaped = (text: string, signs: RegExp) =>
  text.replace(signs, '\\$&').replaceAll('\r', '\\r').replaceAll('\n', '\\n');

/** Pasted into a terminal or an editor, a carriage return is lost: without it no server can tell a form's parts apart. */
const isLostOnTheWay = (text: string) => text.includes('\r');

/** Terminals leave out of what is pasted whatever could be a command to them. */
const COMMANDS = /[\x01-\x08\x0b\x0c\x0e-\x1f\x7f]/g;
const inHex = (sign: string) => `\\x${sign.charCodeAt(0).toString(16).padStart(2, '0')}`;

const inShell = (text: string) =>
  isLostOnTheWay(text) || text.search(COMMANDS) >= 0
    ? `$'${escaped(text, /[\\']/g).replace(COMMANDS, inHex)}'`
    : `'${text.replaceAll("'", `'\\''`)}'`;
/** Only letters can be no command of their own. */
const asWord = (text: string) => (/^[A-Za-z]+$/.test(text) ? text : inShell(text));

export function curlOf(detail: FlowDetail): string {
  const { method, url } = detail.summary;
  const isHead = method === 'HEAD';
  const text = isHead ? null : detail.request.text;
  const words = ['curl'];
  // With "-X HEAD" it would wait for a body that never comes; with a body and no method it would send a POST.
  if (isHead) words.push('--head');
  else if (method !== 'GET' || text) words.push('-X', asWord(method));
  // Else brackets and braces in the address stand for several.
  if (/[[\]{}]/.test(url)) words.push('--globoff');
  // An imported file may name anything there, and curl would take it for an option: one that writes files, too.
  if (url.startsWith('-')) words.push('--url');
  words.push(inShell(url));
  for (const [name, value] of sentHeaders(detail)) {
    // Without a value "Name:" takes the header out; this sends it empty.
    words.push('-H', inShell(value === '' ? `${name};` : `${name}: ${value}`));
  }
  if (text) words.push('--data-raw', inShell(text));
  return words.join(' ');
}

const quoted = (text: string) => JSON.stringify(text);

export function fetchOf(detail: FlowDetail): string {
  const { method, url } = detail.summary;
  const { text } = detail.request;
  const headers = sentHeaders(detail).map(([name, value]) => `    ${quoted(name)}: ${quoted(value)}`);
  const options = [`  method: ${quoted(method)}`];
  if (headers.length > 0) options.push(`  headers: {\n${headers.join(',\n')}\n  }`);
  if (text) options.push(`  body: ${quoted(text)}`);
  return `await fetch(${quoted(url)}, {\n${options.join(',\n')}\n});`;
}

/** A raw text where something in it would have to be escaped; its fence is longer than any that could end it, or escape. */
function inSwift(text: string): string {
  if (isLostOnTheWay(text)) return `"${escaped(text, /[\\"]/g)}"`;
  if (!/["\\\n]/.test(text)) return `"${text}"`;
  const longest = Math.max(0, ...Array.from(text.matchAll(/["\\](#*)/g), ([, signs]) => signs!.length));
  const fence = '#'.repeat(longest + 1);
  return text.includes('\n') ? `${fence}"""\n${text}\n"""${fence}` : `${fence}"${text}"${fence}`;
}

export function swiftOf(detail: FlowDetail): string {
  const { method, url } = detail.summary;
  const { text } = detail.request;
  return [
    `var request = URLRequest(url: URL(string: ${inSwift(url)})!)`,
    `request.httpMethod = ${inSwift(method)}`,
    ...sentHeaders(detail).map(
      ([name, value]) => `request.setValue(${inSwift(value)}, forHTTPHeaderField: ${inSwift(name)})`,
    ),
    ...(text ? [`request.httpBody = ${inSwift(text)}.data(using: .utf8)`] : []),
    'let (data, response) = try await URLSession.shared.data(for: request)',
  ].join('\n');
}

const inKotlin = (text: string) => `"${escaped(text, /[\\"$]/g)}"`;

export function okhttpOf(detail: FlowDetail): string {
  const { method, url } = detail.summary;
  const { text, headers } = detail.request;
  const calls = [`.url(${inKotlin(url)})`];
  for (const [name, value] of sentHeaders(detail)) {
    if (name.toLowerCase() !== 'content-type') calls.push(`.header(${inKotlin(name)}, ${inKotlin(value)})`);
  }
  const type = headerValue(headers, 'content-type');
  const mediaType = type === null ? 'null' : `${inKotlin(type)}.toMediaType()`;
  if (text || !['GET', 'HEAD'].includes(method)) {
    calls.push(`.method(${inKotlin(method)}, ${inKotlin(text ?? '')}.toRequestBody(${mediaType}))`);
  } else if (method !== 'GET') calls.push(`.method(${inKotlin(method)}, null)`);
  return [
    'val request = Request.Builder()',
    ...[...calls, '.build()'].map((call) => `    ${call}`),
    'val response = OkHttpClient().newCall(request).execute()',
  ].join('\n');
}
