/** How the bytes of a text file become text and the same bytes again. */
import { isUtf8 } from 'node:buffer';

export type Encoding = 'UTF-8' | 'UTF-16 LE' | 'UTF-16 BE' | 'Windows-1252';

/** What stands in that encoding at 0x80 to 0x9F; the five that mean nothing stay control characters. */
const WINDOWS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';
const WINDOWS_BYTES = new Map([...WINDOWS].map((sign, at) => [sign, 0x80 + at]));

/** Characters that no text holds, of those below the blank. */
const NO_TEXT = /[\0-\x08\x0e-\x1a\x1c-\x1f]/;

/**
 * Null for what is no text. A few bytes that are no UTF-8, from an old log or a careless program, do not make a whole text
 * another: what has more of its letters than of those is UTF-8.
 */
export function encodingOf(bytes: Buffer): Encoding | null {
  if (bytes.length % 2 === 0) {
    if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'UTF-16 LE';
    if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'UTF-16 BE';
  }
  if (isUtf8(bytes)) return bytes.includes(0) ? null : 'UTF-8';
  if (NO_TEXT.test(bytes.toString('latin1'))) return null;
  let more = 0;
  for (let at = 0; at < bytes.length;) {
    const length = letterAt(bytes, at);
    if (bytes[at]! >= 0x80) more += length > 0 ? 1 : -1;
    at += length || 1;
  }
  return more > 0 ? 'UTF-8' : 'Windows-1252';
}

/** How many bytes the UTF-8 letter there has; 0 where none begins. */
function letterAt(bytes: Buffer, at: number): number {
  const first = bytes[at]!;
  if (first < 0x80) return 1;
  const length = first < 0xc2 || first > 0xf4 ? 0 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
  for (let next = 1; next < length; next++) if ((bytes[at + next]! & 0xc0) !== 0x80) return 0;
  // Longer than it has to be, half a pair, or beyond the last letter.
  const second = bytes[at + 1]!;
  if (first === 0xe0 || first === 0xf0) return second < (first === 0xe0 ? 0xa0 : 0x90) ? 0 : length;
  if (first === 0xed || first === 0xf4) return second > (first === 0xed ? 0x9f : 0x8f) ? 0 : length;
  return length;
}

/** Each byte that is no UTF-8 becomes one of 128 units that stand in no text by themselves, so that it finds its way back. */
export function textOf(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  const parts: string[] = [];
  let from = 0;
  for (let at = 0; at < bytes.length;) {
    const length = letterAt(bytes, at);
    if (length === 0) {
      parts.push(bytes.toString('utf8', from, at), String.fromCharCode(0xdc00 + bytes[at]!));
      from = at + 1;
    }
    at += length || 1;
  }
  return parts.join('') + bytes.toString('utf8', from);
}

const STRAY_BYTE = /([\udc80-\udcff])/u;

/** Whether a text can stand where only text can, as on a command line. */
export const isText = (text: string): boolean => text.isWellFormed() || !STRAY_BYTE.test(text);

/** The bytes of a text as `textOf` gave it. */
export function bytesOf(text: string): Buffer {
  if (isText(text)) return Buffer.from(text);
  const parts = text.split(STRAY_BYTE);
  return Buffer.concat(
    parts.map((part, at) => (at % 2 === 0 ? Buffer.from(part) : Buffer.of(part.charCodeAt(0) - 0xdc00))),
  );
}

/** A byte-order mark stays the text's first character. */
export function decode(bytes: Buffer, encoding: Encoding): string {
  switch (encoding) {
    case 'UTF-8':
      return textOf(bytes);
    case 'UTF-16 LE':
      return bytes.toString('utf16le');
    case 'UTF-16 BE':
      return Buffer.from(bytes).swap16().toString('utf16le');
    case 'Windows-1252':
      return bytes.toString('latin1').replace(/[\x80-\x9f]/g, (sign) => WINDOWS[sign.charCodeAt(0) - 0x80]!);
  }
}

/** Fails with the first character that the encoding does not have. */
export function encode(text: string, encoding: Encoding): Buffer {
  // Without its letters a text of UTF-8 may look like another, and goes on being one.
  switch (encoding === 'Windows-1252' && !isText(text) ? 'UTF-8' : encoding) {
    case 'UTF-8':
      return bytesOf(text);
    case 'UTF-16 LE':
      return Buffer.from(text, 'utf16le');
    case 'UTF-16 BE':
      return Buffer.from(text, 'utf16le').swap16();
    case 'Windows-1252': {
      const narrow = text.replace(/[^\0-\x7f\xa0-\xff]/gu, (sign) => {
        const byte = WINDOWS_BYTES.get(sign);
        if (byte === undefined) throw new Unwritable(sign, encoding);
        return String.fromCharCode(byte);
      });
      return Buffer.from(narrow, 'latin1');
    }
  }
}

export class Unwritable extends Error {
  constructor(sign: string, encoding: Encoding) {
    super(`it is written in ${encoding}, which has no “${sign}”`);
  }
}
