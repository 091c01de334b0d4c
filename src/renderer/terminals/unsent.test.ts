import { expect, test } from 'vitest';
import { Unsent } from './unsent.ts';

const [LEFT, WORD_LEFT, HOME, END] = ['\x1b[D', '\x1bb', '\x1b[H', '\x1bOF'];

test.each([
  [['a', 'b', '\x7f', 'c'], 'ac'],
  [['mend it', LEFT, LEFT, '\x7f', ', '], 'mend, it'],
  [['one two', WORD_LEFT, 'and ', HOME, '\x04', END, '!'], 'ne and two!'],
  [['one two ', '\x17', 'three'], 'one three'],
  [['first', '\x1b\r', 'second', HOME, '\x0b', 'last'], 'first\nlast'],
  [['first\\', '\r', 'second', '\x15'], 'first\n'],
  [['look:', '\x1b[200~a\rb\x1b[201~'], 'look:a\nb'],
  [['🙂', 'x', LEFT, '\x7f'], 'x'],
  [['gone', '\r', 'new', '\x1b[I', '\x1b'], 'new'],
  [['given up', '\x03'], ''],
])('%j leaves %j', (keys, text) => {
  const unsent = new Unsent();
  for (const key of keys) unsent.typed(key);
  expect(unsent.text).toBe(text);
});
