import { expect, test } from 'vitest';
import { originOf } from './origin.ts';

test.each([
  ['laid out anew', 'a\nif(b){c()}\n', ['a\nif(b){c()}\n', 'a\n'], 'a;\nif (b) {\n  c();\n}\n'],
  ['without the last space', 'a = 1; ', ['a = 1; ', 'a = 1'], 'a = 1;'],
  ['as it was, with another line', 'a\n', ['a\nlet b = c(d)\n', 'a\n'], 'a\nlet e = c(d)\n'],
  ['with a line made better', 'a\nlet b = c(d)\n', ['a\nlet b = c(d)\n', 'a\nlet b', 'a\n'], 'a\nlet e = c(d)\n'],
  ['with what was taken away', 'a b\n', ['a\n', 'a b\n'], 'a b\nc\n'],
  [
    'of some words ago, laid out',
    'a = one+two',
    ['a = one+two+three+four', 'a = one+two+three', 'a = one+two', 'a ='],
    'a = one + two;',
  ],
])('%s: from %j', (_, origin, history, text) => {
  expect(originOf(text, history)).toBe(origin);
});
