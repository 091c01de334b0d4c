/** Letters up to which a name has room nearly everywhere, and those that stay at its end. */
const SHORT = 12;
const END = 8;

/** What stays of a name that loses its middle, with a remark behind it; empty where it has room as it is. */
export function keptEnd(name: string): string {
  const remark = / \([^()]*\)$/.exec(name)?.[0] ?? '';
  const letters = [...name];
  return letters.length - remark.length > SHORT ? letters.slice(-END - remark.length).join('') : '';
}
