import xterm from '@xterm/headless';
import type { IBuffer, Terminal } from '@xterm/xterm';
import { expect, test } from 'vitest';
import { TypedLines } from './typed-lines.ts';
import { findLinks } from './web-links.ts';

async function terminalWith(text: string, cols = 40): Promise<Terminal> {
  const terminal = new xterm.Terminal({ cols, rows: 10, allowProposedApi: true });
  await new Promise<void>((resolve) => terminal.write(text, resolve));
  return terminal as unknown as Terminal;
}

const LONG = 'https://example.com/a/rather/long/path?with=questions&more=of-them';

test.each<[string, string, number, string[]]>([
  ['one broken by the terminal, from its last row', `see ${LONG} now`, 2, [LONG]],
  ['none on the row below it', `${LONG}\r\nhttps://b.example/`, 3, ['https://b.example/']],
  // The program broke the line itself, two columns before the edge, and indented what follows.
  ['one broken by a program', `  ${LONG.slice(0, 36)}\r\n  ${LONG.slice(36)} end`, 1, [LONG]],
  [
    'an address and a word that had room beside it',
    'an address: https://a.example/b/c/defghi\r\nthen',
    1,
    ['https://a.example/b/c/defghi'],
  ],
  ['one in parentheses, at the end of a sentence', '(https://a.example/x,y.), then', 1, ['https://a.example/x,y']],
  ['several', 'http://a.example/* HTTPS://B.EXAMPLE/', 1, ['http://a.example/*', 'HTTPS://B.EXAMPLE/']],
  [
    'no mixed scheme, and no host that a browser reads otherwise',
    'Https://a.example http://0x7f.1/ http://bücher.example/',
    1,
    [],
  ],
])('finds %s', async (_, text, row, links) => {
  const terminal = await terminalWith(text);
  expect(findLinks(terminal.buffer.active, terminal.cols, row).map((link) => link.text)).toEqual(links);
});

test('a link covers exactly its own cells', async () => {
  const terminal = await terminalWith(`漢👩‍🚀 ${LONG}`);
  const buffer = terminal.buffer.active;
  const [link] = findLinks(buffer, 40, 2);
  expect(letterAt(buffer, link!.range.start)).toBe('h');
  expect(letterAt(buffer, link!.range.end)).toBe('m');
  expect([link!.range.start.y, link!.range.end.y]).toEqual([1, 2]);
});

const letterAt = (buffer: IBuffer, { x, y }: { x: number; y: number }) =>
  buffer
    .getLine(y - 1)
    ?.getCell(x - 1)
    ?.getChars();

test.each<[string, string, string | null, string?]>([
  ['a line that the shell completed', 'git comm\x1b[4Dcommit -m x', 'git commit -m x'],
  ['one with a suggestion behind it', 'git\x1b[90m status\x1b[7D\x1b[0m', 'git'],
  ['one with a dim suggestion', 'git\x1b[2m status\x1b[7D\x1b[0m', 'git'],
  ['one whose cursor was moved back', 'git status\x1b[7D', 'git status'],
  ['one broken over rows', `echo ${'x'.repeat(50)}`, `echo ${'x'.repeat(50)}`],
  ['one beside a clock at the right edge', 'make\x1b7\x1b[33G12:30:00\x1b8', 'make'],
  ['blanks', '   ', null],
  ['one whose end was not there yet', 'git ad', 'git add -p', 'd -p'],
  ['one found in the history', '\r(search) ad: git add', 'git add -p', '\r\x1b[K$ git add -p'],
  ['one whose prompt the shell takes away', 'git add', 'git add', '\r\x1b[K> git add'],
])('reads %s', async (_, echoed, line, answer = '') => {
  const terminal = await terminalWith('earlier\r\n');
  const lines: string[] = [];
  const typed = new TypedLines(terminal, (text) => lines.push(text));
  // The shell asked what terminal it has.
  typed.typed('\x1b[?1;2c');
  await new Promise<void>((resolve) => terminal.write('$ ', resolve));
  typed.typed('g');
  await new Promise<void>((resolve) => terminal.write(echoed, resolve));
  typed.typed('\t');
  typed.typed('\r');
  // Typed before the shell has answered: nobody can tell where it begins.
  typed.typed('x');
  await new Promise<void>((resolve) => terminal.write(`${answer}\r\nout\r\n$ `, resolve));
  expect(lines).toEqual(line === null ? [] : [line]);
  typed.typed('\r');
  await new Promise<void>((resolve) => terminal.write('\r\n', resolve));
  expect(lines).toHaveLength(line === null ? 0 : 1);
});

test('a line that was given up, pasted with its end, or typed into a full-screen program is none', async () => {
  const terminal = await terminalWith('$ ');
  const lines: string[] = [];
  const typed = new TypedLines(terminal, (text) => lines.push(text));
  for (const end of ['\x03', 'ls\r']) {
    typed.typed('a');
    await new Promise<void>((resolve) => terminal.write('abc', resolve));
    typed.typed(end);
    typed.typed('\r');
  }
  // Right after a line was given up, before the next prompt.
  typed.typed('a');
  typed.typed('\x03');
  typed.typed('m');
  await new Promise<void>((resolve) => terminal.write('^C\r\n$ make', resolve));
  typed.typed('\r');
  // While the command before it still ran.
  await new Promise<void>((resolve) => terminal.write('\r\n', resolve));
  typed.typed('m');
  await new Promise<void>((resolve) => terminal.write('$ make', resolve));
  typed.typed('ake');
  typed.typed('\r');
  await new Promise<void>((resolve) => terminal.write('\x1b[?1049hvim', resolve));
  typed.typed('a');
  typed.typed('\r');
  // Behind what a program has begun to print: the prompt comes into the line.
  const busy = await terminalWith('Loading... ');
  const ahead = new TypedLines(
    busy,
    (text) => lines.push(text),
    async () => false,
  );
  ahead.typed('m');
  await new Promise<void>((resolve) => busy.write('make$ make', resolve));
  ahead.typed('\r');
  await new Promise<void>((resolve) => busy.write('\r\n', resolve));
  expect(lines).toEqual([]);
});
