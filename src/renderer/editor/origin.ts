/** From which of its earlier texts somebody else made the one that stands in a file now. */
import { lineChanges } from './line-changes.ts';

/** Words and signs; what only the layout of code asks for is none. */
const WORDS = /[\p{L}\p{N}_$]+|[^\s\p{L}\p{N}_$;,()'"`]/gu;
const ALL_SIGNS = /[\p{L}\p{N}_$]+|[^\s\p{L}\p{N}_$]/gu;

/**
 * The text that another one comes nearest to, of a file's texts from the newest to the oldest. A later one that brought
 * words which are missing there was not the one that was read: whoever typed them shall not lose them.
 */
export function originOf(text: string, history: readonly string[]): string {
  let at = 0;
  let least = distance(history[0]!, text);
  for (let older = 1; older < history.length; older++) {
    const far = distance(history[older]!, text);
    const decisive = far.findIndex((value, measure) => value !== least[measure]);
    if (decisive < 0 || far[decisive]! < least[decisive]!) [at, least] = [older, far];
  }
  while (at + 1 < history.length && lacksAdded(history[at + 1]!, history[at]!, text)) at++;
  return history[at]!;
}

/** How many words came and went from one text to another, how many signs, and how many lines. */
function distance(before: string, after: string): number[] {
  const [old, now] = [before.split('\n'), after.split('\n')];
  const changes = lineChanges(old, now);
  const changed = (measure: (lines: string[]) => string[]) =>
    changes.reduce((sum, { start, end, lines }) => sum + changeOf(measure(old.slice(start, end)), measure(lines)), 0);
  return [
    changed((lines) => tokens(lines, WORDS)),
    changed((lines) => tokens(lines, ALL_SIGNS)),
    changed((lines) => lines),
  ];
}

const tokens = (lines: string[], kind: RegExp): string[] => lines.join('\n').match(kind) ?? [];

const changeOf = (before: string[], after: string[]): number =>
  lineChanges(before, after).reduce((sum, { start, end, lines }) => sum + end - start + lines.length, 0);

/**
 * Whether words that were added from one text to the next are missing in a third, however that one is laid out: a
 * formatter leaves no line as it was typed.
 */
export function lacksAdded(before: string, after: string, text: string): boolean {
  const [old, mine, theirs] = [before, after, text].map((one) => one.match(WORDS) ?? []);
  const gone = lineChanges(mine!, theirs!).filter(({ start, end }) => end > start);
  let shift = 0;
  const added = lineChanges(old!, mine!).map(({ start, end, lines }) => {
    const from = start + shift;
    shift += lines.length - (end - start);
    return { from, to: from + lines.length };
  });
  return added.some(({ from, to }) => gone.some(({ start, end }) => start < to && end > from));
}
