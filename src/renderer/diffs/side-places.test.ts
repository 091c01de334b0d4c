import { expect, test } from 'vitest';
import { SidePlaces } from './side-places.ts';

const conflict = (ours: string[], theirs: string[]) => ['<<<<<<< HEAD', ...ours, '=======', ...theirs, '>>>>>>> topic'];

test('each half is found by what it says, also behind lines that only one side has', () => {
  // Theirs added two lines at the top and left out "old"; each side has the same line in both of its halves.
  const text = [
    ...['new 1', 'new 2', 'a', 'b'],
    ...conflict(['}', 'mine'], ['}']),
    ...['c', 'd'],
    ...conflict([], ['}', 'theirs']),
    ...['e', 'f'],
  ];
  const ours = new SidePlaces(text.join('\n'), ['a', 'old', 'b', '}', 'mine', 'c', 'd', 'e', 'f'].join('\n'), 'ours');
  expect(ours.halves).toEqual([
    { start: 3, end: 5 },
    { start: 7, end: 7 },
  ]);
  const side = ['new 1', 'new 2', 'a', 'b', '}', 'c', 'd', '}', 'theirs', 'e', 'f'];
  const theirs = new SidePlaces(text.join('\n'), side.join('\n'), 'theirs');
  expect(theirs.halves).toEqual([
    { start: 4, end: 5 },
    { start: 7, end: 9 },
  ]);
  for (const line of ['a', 'c', 'd', 'f']) expect(side[theirs.beside(text.indexOf(line))]).toBe(line);
  expect(theirs.beside(text.indexOf('mine'))).toBe(4);

  // Whoever rewrites a half in the result still sees the side's own lines marked.
  const typed = text.map((line) => (line === 'mine' ? 'typed' : line)).join('\n');
  expect(new SidePlaces(typed, 'a\nb\n}\nmine\nc\nd\ne\nf', 'ours').halves[0]).toEqual({ start: 2, end: 4 });
});
