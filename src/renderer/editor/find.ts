/** What the find bar works out about its matches. */
import type { editor, IPosition, IRange } from 'monaco-editor';

/** What ends a word when whole words are asked for. */
export const WORD_SEPARATORS = '`~!@#$%^&*()-=+[]{}\\|;:\'",.<>/?';

export type Match = Pick<editor.FindMatch, 'matches'> & { range: IRange };

/** Whether the editor will take it: it reads every expression as one over whole characters. */
export function isPattern(text: string): boolean {
  try {
    new RegExp(text, 'gu');
    return true;
  } catch {
    return false;
  }
}

/** How many matches start before a place; they stand in the order of the text. */
function firstFrom(matches: readonly Match[], line: number, column = 1): number {
  let [from, to] = [0, matches.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    const { startLineNumber, startColumn } = matches[middle]!.range;
    if (startLineNumber < line || (startLineNumber === line && startColumn < column)) from = middle + 1;
    else to = middle;
  }
  return from;
}

/** The matches that reach into some ranges, which stand in their order. */
export function matchesWithin(matches: readonly Match[], ranges: readonly IRange[]): Match[] {
  let done = 0;
  return ranges.flatMap(({ startLineNumber, startColumn, endLineNumber, endColumn }) => {
    const first = firstFrom(matches, startLineNumber, startColumn);
    const before = matches[first - 1]?.range;
    const reachesIn =
      before &&
      (before.endLineNumber > startLineNumber ||
        (before.endLineNumber === startLineNumber && before.endColumn > startColumn));
    const from = Math.max(done, reachesIn ? first - 1 : first);
    done = Math.max(from, firstFrom(matches, endLineNumber, endColumn));
    return matches.slice(from, done);
  });
}

/** The first match at or after the caret, else the first of all; -1 without any. */
export function nearestMatch(matches: readonly Match[], caret: IPosition | null): number {
  if (matches.length === 0) return -1;
  return caret ? firstFrom(matches, caret.lineNumber, caret.column) % matches.length : 0;
}

/** What takes a match's place: "$1" stands for its first group, "$&" for all of it, and "$$" for a dollar sign. */
export function replacementFor({ matches: groups }: Match, replacement: string): string {
  if (!groups) return replacement;
  return replacement.replace(/\$([$&\d])/g, (_, sign: string) => {
    if (sign === '$') return '$';
    return groups[sign === '&' ? 0 : Number(sign)] ?? '';
  });
}
