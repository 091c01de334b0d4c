/** How the bytes of a text file become text and the same bytes again. */
import { isUtf8 } from 'node:buffer';

export type Encoding = 'UTF-8' | 'UTF-16 LE' | 'UTF-16 BE' | 'Windows-1252';

/** What stands in that encoding at 0x80 to 0x9F; the five that mean nothing stay control characters. */
const WINDOWS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';
const WINDOWS_BYTES = new Map([...WINDOWS].map((sign, at) => [sign, 0x80 + at]));

/** Characters that no text holds, of those below the blank. */
const NO_TEXT = /[\0-\x08\x0e-\x1a\x1c-\x1f]/;

/** Null for what is no text. */
export function encodingOf(bytes: Buffer): Encoding | null {
  if (bytes.length % 2 === 0) {
    if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'UTF-16 LE';
    if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'UTF-16 BE';
  }
  if (isUtf8(bytes)) return bytes.includes(0) ? null : 'UTF-8';
  return NO_TEXT.test(bytes.toString('latin1')) ? null : 'Windows-1252';
}

/** A byte-order mark stays the text's first character. */
export function decode(bytes: Buffer, encoding: Encoding): string {
  switch (encoding) {
    case 'UTF-8':
      return bytes.toString('utf8');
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
  switch (encoding) {
    case 'UTF-8':
      return Buffer.from(text);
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
