import { isUtf8 } from 'node:buffer';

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

/**
 * Names of files. To git they are bytes: each one that is no text becomes one of 128 units that stand in no text by
 * themselves, so that the name finds its way back.
 */
export function namesIn(bytes: Buffer): string[] {
  return parts(bytes, '\0', (part) => {
    let name = '';
    for (let at = 0; at < part.length;) {
      const length = [1, 2, 3, 4].find(
        (length) => at + length <= part.length && isUtf8(part.subarray(at, at + length)),
      );
      name += length ? part.toString('utf8', at, at + length) : String.fromCharCode(0xdc00 + part[at]!);
      at += length ?? 1;
    }
    return name;
  });
}

/** Whether a name can stand where only text can, as on a command line. */
export const isText = (name: string): boolean => !/[\udc80-\udcff]/u.test(name);

/** The bytes of names as `namesIn` gave them. */
export function bytesOf(names: string): Buffer {
  const texts = names.split(/([\udc80-\udcff])/u);
  if (texts.length === 1) return Buffer.from(names);
  return Buffer.concat(
    texts.map((text, at) => (at % 2 === 0 ? Buffer.from(text) : Buffer.of(text.charCodeAt(0) - 0xdc00))),
  );
}
