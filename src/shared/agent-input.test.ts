import { expect, test } from 'vitest';
import { agentAwaitsInput, agentInputKeys, namesCommand, unsentKeys, fieldHolds, inputHolds } from './agent-input.ts';

const BOX = ['⏺ Done', '╭────╮', '│ ❯  │', '╰────╯', '  ? for shortcuts'];
const typed = (text: string) => BOX.map((row) => row.replace('❯  ', `❯ ${text} `));

test.each<[string, string[], boolean]>([
  ['an empty box', BOX, true],
  ['a text in it', typed('hello'), true],
  ['a question', [' ❯ 1. Yes', '   2. No'], false],
  ['a plain shell', ['$ '], false],
  // A shell of seven rows shows one choice of each.
  ['a question of trust', ['', ' Security guide', '', ' ❯ No, exit', '', ' Enter to confirm · Esc to cancel'], false],
  [
    'a tool of a server',
    ['  Field 1/1', '  › 1. Allow  Run the tool and', '  option 1/4 | enter to submit | e'],
    false,
  ],
  ['a command', ['  [… 8 lines] ^a view all', '› 1. Yes, proceed (y)', '  Press enter to confirm or esc to'], false],
  // Enter would choose: its pointer stands where that of the input row does.
  [
    'a choice of which others are left out',
    ['❯ 1. Apples', '─'.repeat(40), '  4. Chat about this', '', 'Esc to cancel'],
    false,
  ],
  ['a numbered text', ['• Done', '', '› 1. mend the login', '', '  gpt-5.2 default'], true],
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
  ['\x1b[Aup\x03\tgo', '\x1b[200~[Aup\tgo\x1b[201~'],
])('%j is typed as %j', (text, keys) => expect(agentInputKeys(text)).toBe(keys));

test.each([
  [' \x07/tidy', true],
  ['/team:tidy all\nof it', true],
  ['/src/app.ts crashes', false],
  ['Use /tidy', false],
])('%j names a command: %s', (text, is) => expect(namesCommand(text)).toBe(is));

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

const RULE = '─'.repeat(40);
const claude = (...rows: string[]) => ['⏺ Done', '', RULE, ...rows, RULE, '  ⏵⏵ auto mode on (shift+tab to cycle)'];
const codex = (...rows: string[]) => ['• Done', '', ...rows, '', '  gpt-5.2 default · ~/shop', '  ? for shortcuts'];

test.each<[string, string, string[], string?]>([
  ['lines', 'Fix it\n\n  and\ttest', claude('❯ Fix it', '', '    and  test')],
  ['lines in Codex', 'Fix it\n\n  and test', codex('› Fix it', '', '    and test')],
  [
    'a text wider than the pane',
    `${'word '.repeat(14)}end`,
    claude(`❯ ${'word '.repeat(7)}`, `  ${'word '.repeat(7)}`, '  end'),
  ],
  ['a text that the terminal wrapped', `${'word '.repeat(8)}end`, claude(`❯ ${'word '.repeat(7)}wor`, 'd end')],
  [
    'a paste between words',
    `See\n${'log\n'.repeat(9)}and mend`,
    claude('❯ See', '  [Pasted text #1 +9 lines]and mend'),
  ],
  ['what has scrolled', 'one\ntwo\nthree\nfour', ['─── ↑ 2 more ───────', '  three', '  four ', RULE, '  ⏵⏵ auto']],
  ['what has scrolled in Codex', 'one\ntwo\nthree\nfour', ['• Done', '› three                ↑', '  four']],
  // As it stands there, not as the keys came.
  ['a completed name', 'Look at @src/m please', codex('› Look at @src/main.ts please'), 'Look at @src/main.ts please'],
  [
    'a word put in between',
    'The first words of this second line new',
    claude('❯ The first new words of this', '  second line'),
    'The first new words of this\nsecond line',
  ],
  [
    'a path behind a picture',
    'See /home/nora/shop/package.json',
    codex('› [Image #1] See /home/nora/shop/', '  package.json'),
  ],
  ['a sent text', 'Fix it all', codex('› Ask Codex to do anything'), ''],
  [
    'a text in a dialog',
    'sk-1234567890123456789012345',
    [
      '> Use your own key',
      '╭API key────────╮',
      '│sk-1234567890123456789012345   │',
      '╰───────────────╯',
      '  Press enter to save',
    ],
    '',
  ],
  ['words for a question', 'no, later', [RULE, ' Run it?', ' ❯ 1. Yes', '   2. no, later'], ''],
])('%s: what the field holds', (_, typed, lines, held = typed) => expect(fieldHolds(40, lines, typed)).toBe(held));

test('what comes back stands there as it was typed, and nothing is sent', () => {
  expect(unsentKeys('Fix it\n and \x1btest ')).toBe('Fix it\x1b\r and test ');
  expect(unsentKeys('a\tb')).toBe('\x1b[200~a\tb\x1b[201~');
});
