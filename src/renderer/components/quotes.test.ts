import { expect, test } from 'vitest';
import { beginningOf, linesOf, rowsOf } from './quotes.ts';

test('many empty lines are counted, wherever they stand', () => {
  const rows = (text: string) => rowsOf(linesOf(text)).map(({ at, empty }) => (empty ? `${empty} from ${at}` : at));
  expect(rows(`a\n\nb${'\n'.repeat(200)} \t${'\n'.repeat(200)}c\n`)).toEqual([0, 1, 2, '399 from 3', 402]);
  const [old, fresh] = (['-', '+'] as const).map((sign) => Array.from({ length: 4 }, () => ({ sign, text: '' })));
  expect(rowsOf([...old!, ...fresh!])).toHaveLength(8);
});

test.each([
  ['', 'empty', 0],
  ['make', null, 4],
  ['x'.repeat(900), '900 characters', 900],
  ['x'.repeat(400_000), '400,000 characters, the end is not shown', 300_000],
  ['a\nb\n', '2 lines', 2],
  ['a\n'.repeat(6_000), '6,000 lines, the end is not shown', 5_000],
  [`${'x'.repeat(400_000)}\nb`, '2 lines, the end is not shown', 300_000],
])('a text says how long it is, and that some of it is missing (%#)', (text, size, signs) => {
  const beginning = beginningOf(linesOf(text));
  expect(beginning.size).toBe(size);
  expect(beginning.shown.map((line) => line.text).join('')).toHaveLength(signs);
});
