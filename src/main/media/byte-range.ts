/** Both ends belong to it. */
interface ByteRange {
  start: number;
  end: number;
}

/** What a Range header asks of a content of that size. What is not one plain range of bytes means the whole. */
export function parseRange(header: string | undefined, size: number): 'whole' | 'unsatisfiable' | ByteRange {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? [];
  if (!first && !last) return 'whole';
  if (!first) {
    // The last bytes, however many there are.
    const length = Number(last);
    return length === 0 || size === 0 ? 'unsatisfiable' : { start: Math.max(0, size - length), end: size - 1 };
  }
  const start = Number(first);
  const end = last ? Math.min(Number(last), size - 1) : size - 1;
  return start >= size || end < start ? 'unsatisfiable' : { start, end };
}
