import { expect, test } from 'vitest';
import { scrollToRow, visibleRange } from './virtual-rows.ts';

test.each([
  ['at the top', [0, 100, 1000], [0, 18]],
  ['in the middle, half a row down', [5_005, 100, 1000], [492, 519]],
  ['at the end', [9_900, 100, 1000], [982, 1000]],
  ['a list that became shorter', [9_900, 100, 5], [0, 5]],
  ['an empty one', [0, 100, 0], [0, 0]],
])('rows that are drawn: %s', (_, [offset, view, count], range) => {
  expect(visibleRange(offset!, view!, 10, count!)).toEqual(range);
});

test.each([
  ['above', 3, 30],
  ['in view', 12, 100],
  ['below', 25, 160],
])('a row %s is brought into view, and no further', (_, row, offset) => {
  expect(scrollToRow(row, 100, 100, 10)).toBe(offset);
});
