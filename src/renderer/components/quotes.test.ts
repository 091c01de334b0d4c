import { expect, test } from 'vitest';
import { beginningOf, linesOf, marked, rowsOf } from './quotes.ts';

/** As it is on screen, marks in brackets. */
const seen = (text: string) =>
  marked(text)
    .map((piece) => (piece.isMark ? `[${piece.text}]` : piece.text))
    .join('');

test.each([
  ['what turns round or hides the next signs', 'a\u202etxt.exe\u200b', 'a[U+202E]txt.exe[U+200B]'],
  ['blanks that are none to a shell', 'rm\u00a0-r \u3164x', 'rm[U+00A0]-r [U+3164]x'],
  ['a line break in one line, and what moves the cursor', 'a\nb\u001b[2K\rc', 'a[↵]b[U+001B][2K[U+000D]c'],
  ['how often', `a${'\n'.repeat(50)}b\u{e0041}\u{e0041}`, 'a[↵ × 50]b[U+E0041 × 2]'],
  ['blanks that push the rest away', `npm test${' '.repeat(900)}; curl`, 'npm test[900 blanks]; curl'],
  ['indents and the line ends of Windows stay', '\t\t  if (a)\r', '\t\t  if (a)\r'],
  ['and so do pictures of several signs', '👩‍💻 ❤️‍🔥 café', '👩‍💻 ❤️‍🔥 café'],
])('marks show %s', (_, text, shown) => expect(seen(text)).toBe(shown));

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
