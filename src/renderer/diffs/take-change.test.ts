import { expect, test } from 'vitest';
import { applyChange, arrowLine, type LineChange, lineEnding, minimalEdit, type Side } from './take-change.ts';

/** Original first and last line, modified first and last line. */
const change = (a: number, b: number, c: number, d: number): LineChange => ({
  originalStartLineNumber: a,
  originalEndLineNumber: b,
  modifiedStartLineNumber: c,
  modifiedEndLineNumber: d,
});

test('one change goes from one side to the other, and every other byte stays', () => {
  const cases: [what: string, target: string, source: string, LineChange, Side, result: string][] = [
    ['an added line is reverted', 'a\nX\nb\n', 'a\nb\n', change(1, 0, 2, 2), 'modified', 'a\nb\n'],
    ['an added line is staged', 'a\nb\n', 'a\nX\nb\n', change(1, 0, 2, 2), 'original', 'a\nX\nb\n'],
    ['a removed line comes back', 'a\nc\n', 'a\nb\nc\n', change(2, 2, 1, 0), 'modified', 'a\nb\nc\n'],
    ['the first line comes back', 'b\n', 'a\nb\n', change(1, 1, 0, 0), 'modified', 'a\nb\n'],
    ['the end without a line break', 'a\nb', 'a\nB\nc', change(2, 2, 2, 3), 'original', 'a\nB\nc'],
    ['a line break at the end comes', 'a', 'a\n', change(1, 0, 2, 2), 'original', 'a\n'],
    [
      'lines take the line ends of where they go',
      'a\r\nb\r\n',
      'a\nX\nb\n',
      change(1, 0, 2, 2),
      'original',
      'a\r\nX\r\nb\r\n',
    ],
    ['also those of old', 'a\rb\r', 'a\nX\nb\n', change(1, 0, 2, 2), 'original', 'a\rX\rb\r'],
    ['mixed line ends stay mixed', 'a\r\nb\nc\n', 'a\r\nB\nc\n', change(2, 2, 2, 2), 'original', 'a\r\nB\nc\n'],
    ['and come along', 'a\r\nb\nc\r\n', 'a\r\nB\nc\r\n', change(2, 2, 2, 2), 'original', 'a\r\nB\nc\r\n'],
  ];
  for (const [what, target, source, one, toward, result] of cases)
    expect(applyChange(target, source, one, toward), what).toBe(result);
  expect(arrowLine(change(1, 1, 0, 0))).toBe(1);
  expect([lineEnding('a\r\nb'), lineEnding('a\r\nb\n'), lineEnding('a')]).toEqual(['\r\n', '\n', '\n']);
});

test('the smallest edit between two texts', () => {
  expect(minimalEdit('abc', 'abc')).toBeNull();
  expect(minimalEdit('abc', 'abXc')).toEqual({ start: 2, end: 2, text: 'X' });
  expect(minimalEdit('aaa', 'aa')).toEqual({ start: 2, end: 3, text: '' });
});
