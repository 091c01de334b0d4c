import type { editor, IPosition } from 'monaco-editor';
import { type LineChange, lineChanges } from './line-changes.ts';
import { areSameWords } from './unseen.ts';

/**
 * The edits that turn one text into another. Lines that both have are left alone, and of the others what they begin and
 * end with: who types there goes on where he was.
 */
export function changedLines(
  before: string[],
  after: string[],
  carets: readonly IPosition[] = [],
): editor.IIdentifiedSingleEditOperation[] {
  const startOf = (line: number) => ({ line: line + 1, column: 1 });
  const endOf = (line: number) => ({ line: line + 1, column: before[line]!.length + 1 });
  const held = begunLines(before, carets);
  return lineChanges(before, after).flatMap((change) => {
    const { start: first, end: next } = change;
    const lines = held.size > 0 ? besideHeld(before, change, held) : change.lines;
    const isNew = next === first;
    if (!isNew && lines.length > 0) return withinLines(first, before.slice(first, next), lines, carets);
    // Whole lines come and go with the line feed behind them; the last ones with the one before them.
    if (next === before.length)
      return edit(endOf(first - 1), endOf(next - 1), lines.map((line) => `\n${line}`).join(''));
    return {
      ...edit(startOf(first), startOf(next), lines.map((line) => `${line}\n`).join('')),
      forceMoveMarkers: isNew,
    };
  });
}

/** Line by line where each has its counterpart, with or without an empty one behind them. */
function withinLines(first: number, before: string[], after: string[], carets: readonly IPosition[]) {
  const [last, empty] = [before.length - 1, after.length === before.length + 1 && after.at(-1) === ''];
  if (after.length !== before.length && !empty) return withinText(first, before.join('\n'), after.join('\n'), carets);
  return before.flatMap((line, at) => {
    const changed = at === last && empty ? `${after[at]}\n` : after[at]!;
    return line === changed ? [] : withinText(first + at, line, changed, carets);
  });
}

/** So many letters are not compared word by word. */
const LONG = 20_000;

function withinText(first: number, before: string, after: string, carets: readonly IPosition[]) {
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  const placeAt = (at: number) => {
    const lines = before.slice(0, at).split('\n');
    return { line: first + lines.length, column: lines.at(-1)!.length + 1 };
  };
  const changed = (text: string) => text.slice(head, text.length - tail);
  const [start, end] = [placeAt(head), placeAt(before.length - tail)];
  const isAhead = (one: Place, other: Place) =>
    one.line < other.line || (one.line === other.line && one.column < other.column);
  const isInside = ({ lineNumber: line, column }: IPosition) =>
    isAhead(start, { line, column }) && !isAhead(end, { line, column });
  if (!carets.some(isInside) || before.length + after.length > LONG) return edit(start, end, changed(after));
  // Who stands behind a word goes on there, whatever comes in before it, and before the sign that ends the line.
  const partsOf = (text: string) => changed(text).match(/[\p{L}\p{N}_$]+|[^\p{L}\p{N}_$]/gu) ?? [];
  const old = partsOf(before);
  const placeOf = (part: number) => placeAt(head + old.slice(0, part).join('').length);
  return lineChanges(old, partsOf(after)).map(({ start, end, lines }) =>
    edit(placeOf(start), placeOf(end), lines.join('')),
  );
}

/**
 * The empty lines, indented or not, in which somebody is about to type, with those right above and below them. So is one
 * in which only brackets close behind him.
 */
function begunLines(lines: string[], carets: readonly IPosition[]): Set<number> {
  const found = new Set<number>();
  const isNext = (at: number) => lines[at]?.trim() === '' && !found.has(at);
  for (const { lineNumber, column } of carets) {
    const line = lines[lineNumber - 1]!;
    if (/^\s*$/.test(line.slice(0, column - 1)) && /^[)\]};,]+$/.test(line.slice(column - 1)))
      found.add(lineNumber - 1);
    for (let at = lineNumber - 1; isNext(at); at--) found.add(at);
    for (let at = lineNumber; isNext(at); at++) found.add(at);
  }
  return found;
}

/**
 * What takes the place of some lines. A formatter takes away the empty one in which somebody is about to type: it stays
 * between its neighbours as that lays them out, or, where one cannot tell them apart, all stay until the next save.
 */
function besideHeld(before: string[], { start, end, lines }: LineChange, held: Set<number>): string[] {
  const old = before.slice(start, end);
  if (!old.some((_, at) => held.has(start + at))) return lines;
  const asTyped = areSameWords(old.join('\n'), lines.join('\n')) ? old : besideEnd(old, start, lines, held);
  const result: string[] = [];
  let [next, typed, laidOut] = [0, '', ''];
  const takeNext = () => {
    laidOut += signsOf(lines[next]!);
    result.push(lines[next++]!);
  };
  for (const [at, line] of old.entries()) {
    if (!held.has(start + at)) {
      typed += signsOf(line);
      continue;
    }
    while (next < lines.length && laidOut.length < typed.length) takeNext();
    if (laidOut !== typed) return asTyped;
    if (line.trim() === '') {
      while (lines[next]?.trim() === '') next++;
      result.push(line);
    } else typed += signsOf(line);
  }
  while (next < lines.length) takeNext();
  return laidOut === typed ? result : asTyped;
}

/** A linter changed the words above the line in which somebody is about to type: it stays below them. */
function besideEnd(old: string[], start: number, lines: string[], held: Set<number>): string[] {
  const last = old.findLastIndex((line, at) => /[^\s;,]/.test(line) || !held.has(start + at));
  if (lines.length === 0 || last < 0 || last === old.length - 1) return lines;
  return [...lines.slice(0, lines.findLastIndex((line) => line.trim() !== '') + 1), ...old.slice(last + 1)];
}

/** What a formatter mostly leaves of a line: its words, and where signs stand between them. */
const signsOf = (line: string): string => line.replace(/[\s;,]+|-(?=-)/g, '').replace(/[^\p{L}\p{N}]/gu, '.');

/**
 * The same edits, but what only takes away the space behind which somebody is about to type on: the next letters would
 * join the word before it, or stand at the margin.
 */
export function sparingCarets(
  edits: editor.IIdentifiedSingleEditOperation[],
  lines: string[],
  carets: readonly IPosition[],
): editor.IIdentifiedSingleEditOperation[] {
  return edits.flatMap((edit) => {
    const { startLineNumber, startColumn, endLineNumber, endColumn } = edit.range;
    const line = lines[endLineNumber - 1]!;
    const spaceOnly = startLineNumber === endLineNumber && /^[ \t]+$/.test(line.slice(startColumn - 1));
    const isBefore = carets.some(({ lineNumber, column }) => lineNumber === endLineNumber && column === endColumn);
    if (!spaceOnly || !isBefore || endColumn <= line.length || !/^[;,]?(\n|$)/.test(edit.text!)) return [edit];
    return edit.text === '' ? [] : [{ ...edit, range: { ...edit.range, startColumn: endColumn } }];
  });
}

/** From one place to another, in the text before; `moves`: whoever stands there goes along with the text behind it. */
type Change = { from: number; to: number; length: number; moves: boolean };

/** Where a place in the text before is after the changes, which stand in their order. */
export function offsetAfter(changes: readonly Change[], offset: number): number {
  let shift = 0;
  for (const { from, to, length, moves } of changes) {
    if (from > offset || (from === to && from === offset && !moves)) break;
    if (to > offset) return from + shift + Math.min(offset - from, length);
    shift += length - (to - from);
  }
  return offset + shift;
}

type Place = { line: number; column: number };

const edit = (start: Place, end: Place, text: string) => ({
  range: {
    startLineNumber: start.line,
    startColumn: start.column,
    endLineNumber: end.line,
    endColumn: end.column,
  },
  text,
});
