import { expect, test } from 'vitest';
import { parseConflicts, resolveAll, resolveRegion } from './conflicts.ts';

const FIRST = ['<<<<<<< HEAD', 'mine', '||||||| 1a2b3c4', 'old', '=======', 'yours', '>>>>>>> topic'];
const SECOND = ['<<<<<<<', '=======', 'added', '>>>>>>>'];
const FILE = ['top', ...FIRST, 'middle', ...SECOND, 'end', ''];

test('regions are found with any line ends, and a resolution leaves only the lines it chose', () => {
  for (const end of ['\n', '\r\n']) {
    const text = FILE.join(end);
    const [first, second] = parseConflicts(text);
    expect(first).toMatchObject({ startLine: 1, endLine: 7, markers: [1, 3, 5, 7] });
    expect(second).toMatchObject({ startLine: 9, endLine: 12, ours: [] });
    expect(resolveRegion(text, first!, 'both')).toBe(
      ['top', 'mine', 'yours', 'middle', ...SECOND, 'end', ''].join(end),
    );
    expect(resolveAll(text, 'ours')).toBe(['top', 'mine', 'middle', 'end', ''].join(end));
    expect(resolveAll(text, 'theirs')).toBe(['top', 'yours', 'middle', 'added', 'end', ''].join(end));
  }
});

test('markers that belong to no region, or stand within one', () => {
  expect(parseConflicts(['<<<<<<< a', 'x', '======='].join('\n'))).toEqual([]);
  expect(parseConflicts(['<<<<<< six', '========', '>>>>>>> b'].join('\n'))).toEqual([]);
  const [only, ...others] = parseConflicts(['<<<<<<< a', ...FIRST].join('\n'));
  expect(only).toMatchObject({ startLine: 0, endLine: 7, ours: ['<<<<<<< HEAD', 'mine'] });
  expect(others).toEqual([]);
});
