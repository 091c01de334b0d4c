import { expect, test } from 'vitest';
import { agentAwaitsInput, agentInputKeys, inputHolds } from './agent-input.ts';

const BOX = ['⏺ Done', '╭────╮', '│ ❯  │', '╰────╯', '  ? for shortcuts'];
const typed = (text: string) => BOX.map((row) => row.replace('❯  ', `❯ ${text} `));

test.each<[string, string[], boolean]>([
  ['an empty box', BOX, true],
  ['a text in it', typed('hello'), true],
  ['a question', [' ❯ 1. Yes', '   2. No'], false],
  ['a plain shell', ['$ '], false],
  ['an input row far above', [...BOX, ...Array<string>(10).fill('output')], false],
])('%s: ready %#', (_, rows, ready) => expect(agentAwaitsInput(80, rows)).toBe(ready));

test.each([
  ['hello', 'hello', true],
  ['hello', 'hello there, how are you today?', false],
  ['hello there, how', 'hello there, how are you today?', true],
  ['hello  there, how are you today? Fine', 'hello there, how are you tomorrow?', true],
  ['', '  ', false],
  ['other', 'hello', false],
  ['[Pasted text #1 +3 lines]', 'a\nb', true],
  ['[Pasted text #1 +3 lines]', 'hello', false],
])('%j in the row holds %j: %s', (text, message, holds) => expect(inputHolds(typed(text), message)).toBe(holds));

test.each([
  [' one line\n', 'one line'],
  ['two\r\nlines\r', '\x1b[200~two\nlines\x1b[201~'],
  ['\x1b[Aup\x03\tgo', '[Aup\tgo'],
])('%j is typed as %j', (text, keys) => expect(agentInputKeys(text)).toBe(keys));
