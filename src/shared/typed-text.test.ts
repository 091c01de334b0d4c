import { expect, test } from 'vitest';
import { addEdit, type Edit, type Typed, versionOf } from './typed-text.ts';

test('a long text comes of its edits, wherever they are', () => {
  let plain = 'line of some words\n'.repeat(2_000);
  const baseline = plain;
  const edits: Edit[] = [];
  let seed = 7;
  const below = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit;
  for (let round = 0; round < 3_000; round++) {
    const at = round % 3 === 0 ? below(plain.length) : edits.at(-1)![0] + edits.at(-1)![2].length;
    const length = round % 7 === 0 ? below(Math.min(20_000, plain.length - at)) : 0;
    const text = 'ab\n'.slice(0, below(4)).repeat(1 + below(3_000) * Number(round % 50 === 0));
    plain = plain.slice(0, at) + text + plain.slice(at + length);
    addEdit(edits, [at, length, text]);
  }
  expect(versionOf(baseline, edits, null)).toEqual({ baseline, content: plain, undone: false });
});

test.each<[string, Typed[], string | null, string, string]>([
  // Line ends and the first mark are those of the file.
  ['\uFEFFa\r\nb\n', [[1, 0, '\nx']], null, '\uFEFFa\r\nb\n', '\uFEFFa\r\nx\r\nb\n'],
  ['a', [[1, 0, 'b'], 'saving', [2, 0, 'c']], 'a', 'a', 'abc'],
  ['a', [[1, 0, 'b'], 'saving', [2, 0, 'c']], 'ab', 'ab', 'abc'],
  ['a', [[1, 0, 'b'], 'saving', [2, 0, 'c'], 'saving'], 'abc', 'abc', 'abc'],
])('%j with %j, where the file holds %j', (before, typed, onDisk, baseline, content) => {
  expect(versionOf(before, typed, onDisk)).toEqual({ baseline, content, undone: false });
});
