import { expect, test } from 'vitest';
import { DiskForm, plainText } from './disk-form.ts';

const MARK = '\uFEFF';

test.each([
  ['', 'plain'],
  ['a\nb\n', 'lines'],
  [`${MARK}a\r\nb`, 'a mark, and lines of Windows'],
  ['a\rb\r', 'lines of old'],
  ['a\r\nb\nc\rd\r\n\r\n', 'mixed lines'],
  [`a${MARK}b\u2028c\u2029d\u0085e\f`, 'signs that only look like line ends'],
])('a text that nobody edits stays as it was: %j', (text) => {
  expect(new DiskForm(text).textFor(plainText(text))).toBe(text);
});

/** An edit as the editor reports it. */
const change = (startLineNumber: number, endLineNumber: number, text: string) => ({
  range: { startLineNumber, endLineNumber },
  text,
});

test('in a file of mixed lines only those that were touched change', () => {
  const form = new DiskForm('a\r\nb\nc\nd\r\ne');
  // Of several edits at once the last in the text comes first.
  form.follow([change(4, 4, '\nnew\nnewer'), change(1, 2, '')]);
  expect(form.textFor('ab\nc\nd\nnew\nnewer\ne')).toBe('ab\nc\nd\r\nnew\r\nnewer\r\ne');
  form.follow([change(1, 6, 'all\nnew')]);
  expect(form.textFor('all\nnew')).toBe('all\nnew');
});
