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
  ['Fix', 'Fix\nthe test', true],
  ['Fi', 'Fix\nthe test', false],
])('%j in the row holds %j: %s', (text, message, holds) => expect(inputHolds(typed(text), message)).toBe(holds));

test.each([
  [' one line\n', 'one line'],
  ['two\r\nlines\r', '\x1b[200~two\nlines\x1b[201~'],
  ['\x1b[Aup\x03\tgo', '[Aup\tgo'],
])('%j is typed as %j', (text, keys) => expect(agentInputKeys(text)).toBe(keys));

test('a message of more rows than are looked at holds by its end', () => {
  const message = [
    'Please look at this:',
    ...Array.from({ length: 12 }, (_, at) => `${at}. line`),
    'and then say so',
  ].join('\n');
  const rows = (input: string) => `⏺ Done\n────\n❯ ${input}\n────\n  ? for shortcuts`.split('\n');
  const typed = rows(message.replaceAll('\n', '\n  '));
  expect([agentAwaitsInput(80, typed), inputHolds(typed, message), inputHolds(typed.slice(6), message)]).toEqual([
    false,
    true,
    true,
  ]);
  expect(inputHolds([...typed, ...rows('')], message)).toBe(false);
  expect(inputHolds(typed, `${message} again`)).toBe(false);
});
