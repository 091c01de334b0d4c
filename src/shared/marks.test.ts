import { expect, test } from 'vitest';
import { marked } from './marks.ts';

/** As it is on screen, marks in brackets. */
const seen = (text: string, place = {}) =>
  marked(text, place)
    .map((piece) => (piece.isMark ? `[${piece.text}]` : piece.text))
    .join('');

test.each([
  ['what turns round or hides the next signs', 'a\u202etxt.exe\u200b', 'a[U+202E]txt.exe[U+200B]'],
  ['blanks that are none to a shell', 'rm\u00a0-r \u3164x', 'rm[U+00A0]-r [U+3164]x'],
  ['a line break in one line, and what moves the cursor', 'a\nb\u001b[2K\rc', 'a[↵]b[U+001B][2K[U+000D]c'],
  ['how often', `a${'\n'.repeat(50)}b\u{e0041}\u{e0041}`, 'a[↵ × 50]b[U+E0041 × 2]'],
  ['blanks that push the rest away', `npm test${' '.repeat(900)}; curl`, 'npm test[900 blanks]; curl'],
  ['indents and the line ends of Windows stay', '\t\t  if (a)\r', '\t\t  if (a)\r'],
  ['but more than one at an end, or one in the middle, does not', 'echo a\r\r', 'echo a[U+000D]\r'],
  ['and so do pictures of several signs', '👩‍💻 ❤️‍🔥 1️⃣ café', '👩‍💻 ❤️‍🔥 1️⃣ café'],
  ['what has no picture to join', '1\ufe0f2', '1[U+FE0F]2'],
])('marks show %s', (_, text, shown) => expect(seen(text)).toBe(shown));

test('a piece of a line knows that the line goes on, and a broken line keeps its blanks', () => {
  expect(seen('// fine\r', { goesOn: true })).toBe('// fine[U+000D]');
  expect(seen(`a${' '.repeat(50)}b\u202e`, { keepsBlanks: true })).toBe(`a${' '.repeat(50)}b[U+202E]`);
});
