import { expect, test } from 'vitest';
import { placeNow } from './place-now.ts';

/** `[` and `]` stand around what is selected. */
test.each([
  ['where it was', 'a\n  old = 1;\nb', 'a\n  [old] = 1;\nb'],
  ['below new lines', 'a\nnew\nnew\n  old = 1;\nb', 'a\nnew\nnew\n  [old] = 1;\nb'],
  ['above, where lines went', '  old = 1;\nb', '  [old] = 1;\nb'],
  ['rather in its own line than nearer in another', 'a\n  old + 1\n  old = 1;', 'a\n  old + 1\n  [old] = 1;'],
  ['in a line that was changed', 'a\n  longer.old = 12;\nb', 'a\n  longer.[old] = 12;\nb'],
  ['nowhere, once it was typed over', 'a\n  new = 1;\nb', 'a\n  []new = 1;\nb'],
  ['beyond a text that grew short', 'a', 'a'],
])('found text is selected %s', (_, text, selected) => {
  const lines = text.split('\n');
  const model = { getLineCount: () => lines.length, getLineContent: (line: number) => lines[line - 1]! };
  const place = placeNow({ line: 2, column: 3, length: 3, text: '  old = 1;', start: 2 }, model);
  const line = lines[place.line - 1];
  if (line !== undefined) {
    const [from, to] = [place.column - 1, place.column - 1 + place.length];
    lines[place.line - 1] = `${line.slice(0, from)}[${line.slice(from, to)}]${line.slice(to)}`;
  }
  expect(lines.join('\n')).toBe(selected);
});

test('of two in one line the second follows when the first was typed over', () => {
  const lines = ['this.lately = first(this.old)'];
  const model = { getLineCount: () => 1, getLineContent: () => lines[0]! };
  const found = { line: 1, column: 23, length: 3, text: 'this.old = first(this.old)', start: 22 };
  expect(placeNow(found, model)).toEqual({ line: 1, column: 26, length: 3 });
});
