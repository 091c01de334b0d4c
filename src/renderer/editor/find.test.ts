import { expect, test } from 'vitest';
import { isPattern, type Match, matchesWithin, nearestMatch, replacementFor } from './find.ts';

const at = (line: number, column: number): Match => ({
  range: { startLineNumber: line, startColumn: column, endLineNumber: line, endColumn: column + 1 },
  matches: null,
});

test('the match in front is the first at or after the caret, around the end', () => {
  const matches = [at(1, 5), at(2, 3), at(2, 9)];
  const from = (lineNumber: number, column: number) => nearestMatch(matches, { lineNumber, column });
  expect([from(1, 1), from(1, 5), from(1, 6), from(2, 4), from(2, 10)]).toEqual([0, 0, 1, 2, 0]);
  expect([nearestMatch([], { lineNumber: 1, column: 1 }), nearestMatch(matches, null)]).toEqual([-1, 0]);
});

test('marked is what reaches into sight, of a line too, and once', () => {
  const matches = [at(1, 1), at(1, 4), at(1, 5), at(1, 9), at(2, 4), at(3, 1)];
  const part = (line: number, startColumn: number, endColumn: number) => ({
    startLineNumber: line,
    startColumn,
    endLineNumber: line,
    endColumn,
  });
  const marked = (...ranges: ReturnType<typeof part>[]) =>
    matchesWithin(matches, ranges).map((match) => matches.indexOf(match));
  expect([marked(part(1, 5, 9)), marked(part(1, 1, 5), part(1, 4, 6), part(2, 4, 8))]).toEqual([[2], [0, 1, 2, 4]]);
  const long = [{ range: { ...at(1, 1).range, endLineNumber: 5 }, matches: null }, at(6, 1)];
  expect(matchesWithin(long, [part(3, 1, 9), part(4, 1, 9)])).toEqual([long[0]]);
});

test.each([
  ['$1-$0-$$', 'a-ab-$'],
  ['$&$10$2', 'aba0'],
  ['$x $', '$x $'],
])('%s stands for what a pattern caught', (replacement, text) => {
  expect(replacementFor({ ...at(1, 1), matches: ['ab', 'a'] }, replacement)).toBe(text);
  expect(replacementFor(at(1, 1), replacement)).toBe(replacement);
});

test('a pattern is one only when the editor takes it too', () => {
  expect(['(', 'a\\-b', '(a)b', '['].map(isPattern)).toEqual([false, false, true, false]);
});
