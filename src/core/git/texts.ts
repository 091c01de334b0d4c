import { isUtf8 } from 'node:buffer';
import { textOf } from '../files/encodings.ts';

/**
 * What git prints between separators. Most of it is UTF-8, but neither the names of files nor old commits have to be;
 * `other` reads a part that is not.
 */
function parts(bytes: Buffer, separator: string, other: (part: Buffer) => string): string[] {
  if (isUtf8(bytes)) return bytes.toString().split(separator);
  const found: string[] = [];
  for (let start = 0; ;) {
    const end = bytes.indexOf(separator, start);
    const part = bytes.subarray(start, end === -1 ? undefined : end);
    found.push(isUtf8(part) ? part.toString() : other(part));
    if (end === -1) return found;
    start = end + 1;
  }
}

/** Texts for people. What is no UTF-8 was written before that was usual. */
export function textsIn(bytes: Buffer, separator: string): string[] {
  return parts(bytes, separator, (part) => new TextDecoder('windows-1252').decode(part));
}

/** Names of files. To git they are bytes, and those that are no text find their way back. */
export const namesIn = (bytes: Buffer): string[] => parts(bytes, '\0', textOf);
