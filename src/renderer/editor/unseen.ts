/** Whether somebody who wrote a file had read what was saved there before. */
import { lineChanges } from './line-changes.ts';

/** Words and signs; what only the layout of code asks for is none. */
const WORDS = /[\p{L}\p{N}_$]+|[^\s\p{L}\p{N}_$;,()'"`]/gu;
const ALL_SIGNS = /[\p{L}\p{N}_$]+|[^\s\p{L}\p{N}_$]/gu;

/**
 * Whether a text was made without the last change of another: words that it brought are missing, however all is laid
 * out, for a formatter leaves no line as it was typed. A change that brought none is judged by what the text is nearer to.
 */
export function isUnseen(before: string, after: string, text: string): boolean {
  const [old, mine, theirs] = [before, after, text].map((one) => one.match(WORDS) ?? []);
  let shift = 0;
  const added = lineChanges(old!, mine!).flatMap(({ start, end, lines }) => {
    const from = start + shift;
    shift += lines.length - (end - start);
    return lines.length > 0 ? [{ from, to: from + lines.length }] : [];
  });
  if (added.length === 0) return isNearer(before, after, text);
  const gone = lineChanges(mine!, theirs!).filter(({ start, end }) => end > start);
  return added.some(({ from, to }) => gone.some(({ start, end }) => start < to && end > from));
}

/** In words, else in signs, else in lines. */
function isNearer(one: string, other: string, text: string): boolean {
  const [here, there] = [distance(one, text), distance(other, text)];
  const decisive = here.findIndex((value, measure) => value !== there[measure]);
  return decisive < 0 || here[decisive]! < there[decisive]!;
}

/** How many words came and went from one text to another, how many signs, and how many lines. */
function distance(before: string, after: string): number[] {
  const [old, now] = [before.split('\n'), after.split('\n')];
  const changes = lineChanges(old, now);
  const changed = (measure: (lines: string[]) => string[]) =>
    changes.reduce((sum, { start, end, lines }) => sum + changeOf(measure(old.slice(start, end)), measure(lines)), 0);
  const tokens = (kind: RegExp) => changed((lines) => lines.join('\n').match(kind) ?? []);
  return [tokens(WORDS), tokens(ALL_SIGNS), changed((lines) => lines)];
}

const changeOf = (before: string[], after: string[]): number =>
  lineChanges(before, after).reduce((sum, { start, end, lines }) => sum + end - start + lines.length, 0);
