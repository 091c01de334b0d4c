import { expect, test } from 'vitest';
import { nothingFound } from '../../shared/files.ts';
import type { Piece } from '../editor/coloured-code.ts';
import { findSummary, listRows, matchParts, type Match, piecesWithin } from './results.ts';

const found = (matchCount: number, fileCount: number, elapsedMs: number, truncated = false) => ({
  ...nothingFound(),
  matchCount,
  fileCount,
  elapsedMs,
  truncated,
});

test.each([
  ['nothing asked', '', found(3, 2, 12), true, ''],
  ['under way', 'a', null, true, 'Searching…'],
  ['no answer yet', 'a', null, false, ''],
  ['failed', '(', nothingFound('unclosed group'), false, 'unclosed group'],
  ['nothing found', 'a', found(0, 0, 5), false, 'No results'],
  ['one file', 'a', found(1, 1, 0.4), false, '1 · 1 file · <1ms'],
  ['several', 'a', found(3, 2, 12.34), false, '3 · 2 files · 12.3ms'],
  ['cut short', 'a', found(20_000, 40, 1234.5, true), false, '20000 · 40 files · 1235ms · limited'],
])('the summary: %s', (_, query, result, searching, text) => {
  expect(findSummary(query, result, searching)).toBe(text);
});

test('a match stays inside its line, however it was cut', () => {
  const match: Match = { line: 1, column: 1, text: 'let greet = 1', start: 4, length: 5 };
  expect(matchParts(match)).toEqual(['let ', 'greet', ' = 1']);
  expect(matchParts({ ...match, length: 50 })).toEqual(['let ', 'greet = 1', '']);
  expect(matchParts({ ...match, start: 40 })).toEqual(['let greet = 1', '', '']);
});

test('a line keeps its colours wherever it is cut', () => {
  const pieces: Piece[] = [
    ['let', 'key'],
    [' greet', 'name'],
  ];
  expect(piecesWithin(pieces, 1, 6)).toEqual([
    ['et', 'key'],
    [' gr', 'name'],
  ]);
  expect(piecesWithin(pieces, 3, 3)).toEqual([]);
});

test('matches of a folded file stand at its name', () => {
  const match = { line: 1, column: 1, text: '', start: 0, length: 0 };
  const file = (name: string) => ({ path: `/${name}`, relative: name, name, languageId: '', matches: [match, match] });
  const { rows, rowOf } = listRows([file('a'), file('b')], { a: true });
  expect(rows.map(({ file, index }) => [file.name, index])).toEqual([
    ['a', -1],
    ['b', -1],
    ['b', 2],
    ['b', 3],
  ]);
  expect(rowOf).toEqual([0, 0, 2, 3]);
});
