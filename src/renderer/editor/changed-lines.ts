import type { editor } from 'monaco-editor';
import { lineChanges } from './line-changes.ts';
import { sameEnds } from './same-ends.ts';

/**
 * The edits that turn one text into another. Lines that both have are left alone, and of the others what they begin and
 * end with: who reads there goes on where he was.
 */
export function changedLines(before: string[], after: string[]): editor.IIdentifiedSingleEditOperation[] {
  const startOf = (line: number) => ({ line: line + 1, column: 1 });
  const endOf = (line: number) => ({ line: line + 1, column: before[line]!.length + 1 });
  return lineChanges(before, after).flatMap(({ start: first, end: next, lines }) => {
    const isNew = next === first;
    if (!isNew && lines.length > 0) return withinLines(first, before.slice(first, next), lines);
    // Whole lines come and go with the line feed behind them; the last ones with the one before them.
    if (next === before.length)
      return edit(endOf(first - 1), endOf(next - 1), lines.map((line) => `\n${line}`).join(''));
    return {
      ...edit(startOf(first), startOf(next), lines.map((line) => `${line}\n`).join('')),
      forceMoveMarkers: isNew,
    };
  });
}

/** The same, where each of some carets is known to stand in a place of the new text: no edit goes over one. */
export function changedTo(
  before: string,
  after: string,
  carets: readonly number[],
  places: readonly number[],
): editor.IIdentifiedSingleEditOperation[] {
  const edits: editor.IIdentifiedSingleEditOperation[] = [];
  let [from, done, line, column] = [0, 0, 1, 1];
  for (const [at, caret] of [...carets, before.length].entries()) {
    const place = at === carets.length ? after.length : places[at]!;
    if (place < done) continue;
    const lines = before.slice(from, caret).split('\n');
    const moved = (place: Place): Place => ({
      line: line + place.line - 1,
      column: place.line === 1 ? column + place.column - 1 : place.column,
    });
    for (const { range, text, forceMoveMarkers } of changedLines(lines, after.slice(done, place).split('\n'))) {
      const start = moved({ line: range.startLineNumber, column: range.startColumn });
      const end = moved({ line: range.endLineNumber, column: range.endColumn });
      edits.push({ ...edit(start, end, text!), ...(forceMoveMarkers && { forceMoveMarkers }) });
    }
    ({ line, column } = moved({ line: lines.length, column: lines.at(-1)!.length + 1 }));
    [from, done] = [caret, place];
  }
  return edits;
}

/** Line by line where each has its counterpart, with or without an empty one behind them. */
function withinLines(first: number, before: string[], after: string[]) {
  const [last, empty] = [before.length - 1, after.length === before.length + 1 && after.at(-1) === ''];
  if (after.length !== before.length && !empty) return withinText(first, before.join('\n'), after.join('\n'));
  return before.flatMap((line, at) => {
    const changed = at === last && empty ? `${after[at]}\n` : after[at]!;
    return line === changed ? [] : withinText(first + at, line, changed);
  });
}

function withinText(first: number, before: string, after: string) {
  const { head, tail } = sameEnds(before, after);
  const placeAt = (at: number) => {
    const lines = before.slice(0, at).split('\n');
    return { line: first + lines.length, column: lines.at(-1)!.length + 1 };
  };
  return edit(placeAt(head), placeAt(before.length - tail), after.slice(head, after.length - tail));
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
