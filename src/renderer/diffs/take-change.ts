/** Carries one change of a diff from one side to the other. Everything else of the receiving text stays as it is. */

import { sameEnds } from '../editor/same-ends.ts';

/** A change as the editor's diff reports it: lines from 1, and an end of 0 where a side holds none of it. */
export interface LineChange {
  originalStartLineNumber: number;
  originalEndLineNumber: number;
  modifiedStartLineNumber: number;
  modifiedEndLineNumber: number;
}

export type Side = 'original' | 'modified';

const BREAK = /\r\n|\r|\n/;

/** A text that ends with a line break has an empty last line. */
export const editorLines = (text: string): string[] => text.split(BREAK);

/** What most lines of a text end with. */
export function lineEnding(text: string): string {
  const ends = text.match(new RegExp(BREAK, 'g')) ?? [];
  const count = (end: string) => ends.filter((one) => one === end).length;
  return ['\n', '\r\n', '\r'].reduce((most, end) => (count(end) > count(most) ? end : most));
}

/** The line of the right side beside which a change can be taken. */
export const arrowLine = (change: LineChange): number => Math.max(1, change.modifiedStartLineNumber);

/** The target with the change's lines replaced by those of the source. */
export function applyChange(target: string, source: string, change: LineChange, toward: Side): string {
  const original = { first: change.originalStartLineNumber, last: change.originalEndLineNumber };
  const modified = { first: change.modifiedStartLineNumber, last: change.modifiedEndLineNumber };
  const [into, from] = toward === 'modified' ? [modified, original] : [original, modified];

  const ending = lineEnding(target);
  const ends = target.match(new RegExp(BREAK, 'g')) ?? [];
  const lines = editorLines(target).map((text, index) => ({ text, end: ends[index] ?? ending }));
  // Where lines end in both ways there is no rule to follow: each keeps its own end.
  const own = new Set(ends).size > 1 ? source.match(new RegExp(BREAK, 'g')) : null;
  const given = editorLines(source).map((text, index) => ({ text, end: own?.[index] ?? ending }));
  const taken = from.last === 0 ? [] : given.slice(from.first - 1, from.last);
  const at = into.last === 0 ? into.first : into.first - 1;
  const count = into.last === 0 ? 0 : into.last - into.first + 1;
  lines.splice(at, count, ...taken);
  return lines.map(({ text, end }, index) => (index < lines.length - 1 ? text + end : text)).join('');
}

/** The smallest single replacement that turns one text into another; null when there is nothing to do. */
export function minimalEdit(before: string, after: string): { start: number; end: number; text: string } | null {
  if (before === after) return null;
  const { head: start, tail } = sameEnds(before, after);
  return { start, end: before.length - tail, text: after.slice(start, after.length - tail) };
}
