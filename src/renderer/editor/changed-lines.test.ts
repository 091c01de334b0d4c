import { expect, onTestFinished, test, vi } from 'vitest';
import { changedLines, changedTo, offsetAfter } from './changed-lines.ts';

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
  ['a\nb\nc', 'A\nB\nc', 2],
  ['a \nb', 'a\nB\n', 2],
])('%j becomes %j in %i edits', (before, after, count) => {
  const edits = changedLines(before.split('\n'), after.split('\n'));
  expect([apply(before, edits), edits.length]).toEqual([after, count]);
});

test('no line is left out, however long a comparison takes or how much there is to compare', () => {
  const lines = (name: string) => Array.from({ length: 4_000 }, (_, at) => (at % 50 ? `${name} ${at}` : `both ${at}`));
  // A busy machine: a second goes by between any two looks at the clock.
  let clock = 0;
  const now = vi.spyOn(performance, 'now').mockImplementation(() => (clock += 1_000));
  onTestFinished(() => now.mockRestore());
  for (const [before, after] of [
    [
      ['}x', 'cx'],
      ['b', '}', 'c', 'b', 'cx', '}', '}'],
    ],
    [lines('old').slice(1), lines('new').slice(1)],
  ] as const)
    expect(apply(before.join('\n'), changedLines([...before], [...after])) === after.join('\n')).toBe(true);
});

test('what changes around carets goes over none of them', () => {
  const [before, after] = ['f(a)\n  b|c\n|d\n', 'new\nf( a );\n   B|C\n\n|d\n'];
  const places = (text: string) => [...text.matchAll(/\|/g)].map(({ index }, at) => index - at);
  const plain = (text: string) => text.replaceAll('|', '');
  const edits = changedTo(plain(before), plain(after), places(before), places(after));
  expect(apply(plain(before), edits)).toBe(plain(after));
  const isOver = ({ range }: (typeof edits)[0]) => range.startLineNumber < 3 && range.endLineNumber > 2;
  expect(edits.filter(isOver)).toEqual([]);
});

test.each([
  ['in front of a change', 1, [{ from: 2, to: 3, length: 9, moves: false }], 1],
  ['behind one', 5, [{ from: 2, to: 3, length: 9, moves: false }], 13],
  ['where a text is added', 4, [{ from: 4, to: 4, length: 9, moves: false }], 4],
  ['in a line above which lines are added', 4, [{ from: 4, to: 4, length: 9, moves: true }], 13],
  ['in what is replaced by less', 5, [{ from: 2, to: 8, length: 1, moves: false }], 3],
])('a caret stays %s', (_, offset, changes, after) => {
  expect(offsetAfter(changes, offset)).toBe(after);
});
