import { expect, test } from 'vitest';
import { changedLines } from './changed-lines.ts';

/** The text after the edits, which all speak of places in the text before them. */
function apply(text: string, edits: ReturnType<typeof changedLines>): string {
  const starts = text.split('\n').reduce((all, line) => [...all, all.at(-1)! + line.length + 1], [0]);
  const at = (line: number, column: number) => starts[line - 1]! + column - 1;
  return edits.reduceRight((result, { range, text }) => {
    const end = at(range.endLineNumber, range.endColumn);
    return result.slice(0, at(range.startLineNumber, range.startColumn)) + text + result.slice(end);
  }, text);
}

test.each([
  ['a\nb\nc\nd\n', 'a\nB\nc\nD\n', 2],
  ['a\nb\nc', 'new\na\nc', 2],
  ['a\nb\nc', 'a\nb\nc\nd\ne', 1],
  ['a\nb\nc', 'a', 1],
  ['a\nb', '', 1],
  ['', 'a\nb', 1],
  ['one\ntwo\n', 'one\ntwo', 1],
  ['the same\n', 'the same\n', 0],
])('%j becomes %j in %i edits', (before, after, count) => {
  const edits = changedLines(before.split('\n'), after.split('\n'));
  expect([apply(before, edits), edits.length]).toEqual([after, count]);
});
