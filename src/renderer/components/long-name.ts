/** Letters up to which a name has room nearly everywhere, and those that stay at its end. */
const SHORT = 12;
const END = 8;

/** Scripts that run from right to left: of two parts the later one would stand first, and letters that join would not. */
const LEFTWARD = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;
/** An accent or a sign of several parts belongs to its letter: macOS writes names that way. */
const letters = new Intl.Segmenter();

/** What stays of a name that loses its middle, with a remark behind it; empty where it has room as it is. */
export function keptEnd(name: string): string {
  const remark = / \([^()]*\)$/.exec(name)?.[0] ?? '';
  if (name.length - remark.length <= SHORT || LEFTWARD.test(name)) return '';
  const starts = Array.from(letters.segment(name), ({ index }) => index);
  return starts.length - remark.length > SHORT ? name.slice(starts.at(-END - remark.length)) : '';
}
