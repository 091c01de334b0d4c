/** Names as people sort them: "part 2" before "part 10". */
const collator = new Intl.Collator(undefined, { numeric: true });

export const byName = (a: string, b: string): number => collator.compare(a, b) || (a < b ? -1 : a > b ? 1 : 0);

/** Paths in their parts: a folder's own files before its sub-folders. */
export function byPlace(a: string[], b: string[]): number {
  for (let at = 0; ; at++) {
    const last = Number(at >= b.length - 1) - Number(at >= a.length - 1);
    if (last !== 0) return last;
    if (a[at] !== b[at] || at >= a.length - 1) return byName(a[at] ?? '', b[at] ?? '');
  }
}
