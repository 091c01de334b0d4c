import { SerializeAddon } from '@xterm/addon-serialize';
import { Terminal } from '@xterm/headless';
import { expect, test } from 'vitest';
import { Mirror } from './mirror.ts';

const quiet = { reply: () => {}, flow: () => {} };
const CODEX = '\x1b]7501;state=blocked:app=codex:kind=permission\x1b\\';

/** Everything a program can tell apart about its screen, as the component itself reports it. */
function state(terminal: Terminal) {
  const serialiser = new SerializeAddon();
  terminal.loadAddon(serialiser as never);
  const core = (terminal as any)._core;
  const { scrollTop, scrollBottom, x, y } = core.buffers.active;
  return {
    text: serialiser.serialize(),
    region: [scrollTop, scrollBottom],
    cursor: [x, y],
    hidden: core.coreService.isCursorHidden,
    style: core.coreService.decPrivateModes.cursorStyle ?? 'bar',
    blink: core.coreService.decPrivateModes.cursorBlink ?? false,
    widths: Array.from({ length: terminal.cols }, (_, column) =>
      terminal.buffer.active.getLine(0)!.getCell(column)!.getWidth(),
    ),
    underlines: Array.from({ length: terminal.cols }, (_, column) => {
      const cell = terminal.buffer.active.getLine(0)!.getCell(column) as any;
      return [cell.getUnderlineStyle(), cell.getUnderlineStyle() && cell.getUnderlineColor()];
    }),
    links: Array.from({ length: terminal.cols }, (_, column) => {
      const cell = terminal.buffer.active.getLine(0)!.getCell(column) as any;
      return cell.hasExtendedAttrs() && core._oscLinkService.getLinkData(cell.extended.urlId)?.uri;
    }),
    mouse: [core.coreMouseService.activeProtocol, core.coreMouseService.activeEncoding],
  };
}

const visible = ({ buffer, rows }: Terminal) =>
  Array.from({ length: rows }, (_, row) => buffer.active.getLine(buffer.active.baseY + row)!.translateToString(true));

const write = (terminal: Terminal, text: string) => new Promise<void>((done) => terminal.write(text, done));

test.each<[string, string, string?]>([
  ['a prompt', 'one\r\ntwo\r\n$ '],
  ['more lines than the screen has', Array.from({ length: 60 }, (_, n) => `line ${n}`).join('\r\n')],
  [
    'a full-screen program over many lines',
    `${'line\r\n'.repeat(99)}\x1b[?1049h\x1b[4;20r\x1b[5;5Hedit`,
    '\x1b[r\x1b[?1049l$',
  ],
  ['a scroll region with the cursor in it', '\x1b[2;20r\x1b[5;1Hhere', '\r\n'.repeat(20)],
  ['a region in origin mode', '\x1b[3;9r\x1b[?6h\x1b[2;4H', 'text\x1b[1;1Htop'],
  ['a hidden cursor', '\x1b[?25l'],
  [
    'a full-screen program with the mouse',
    'before\x1b[?1049h\x1b[?1002h\x1b[?1006h\x1b[2 q\x1b[10;10Hedit',
    '\x1b[?1049lafter',
  ],
  ['mouse reports in pixels and a blinking line', '\x1b[?1003h\x1b[?1016h\x1b[3 q'],
  [
    'curly and coloured underlines',
    'a \x1b[1;32;4:3;58:2::255:80:0mred\x1b[24m \x1b[4;58:5:9mnine\x1b[0;44;4mplain\x1b[4:2mtwo\x1b[4mone\x1b[m end',
  ],
  [
    'links in several styles',
    'see \x1b]8;;https://a.example/?b;c\x07the \x1b[1;4mbold\x1b[m page\x1b]8;id=x;file:///d\x07next\x1b]8;;\x07 and on',
  ],
  ['a link that is cut in two', 'see \x1b]8;;https://a.example\x07the', ' page\x1b]8;;\x07 and on'],
  ['emoji of two cells', '👨‍👩‍👧|❤️|👍🏽|'],
  ['vowels in a shell, and drawn by Codex', `ক\u09be.${CODEX}ক\u09be. ☰.⌚\ufe0e.`, 'ক\u09be.\x1b[?2004hক\u09be.'],
  ['a colour that is cut in two', 'plain \x1b[3', '1mred'],
  ['a title that is cut in two', 'plain \x1b]0;my ti', 'tle\x07text'],
])('a snapshot rebuilds %s', async (_, before, after = 'x') => {
  const original = new Terminal({ cols: 80, rows: 24, scrollback: 5000, cursorStyle: 'bar', allowProposedApi: true });
  const mirror = new Mirror(80, 24, quiet);
  const { useModernWidths } = await import('../../shared/character-widths.ts');
  useModernWidths(original);
  await write(original, before);
  mirror.write(before);

  const firsts: string[] = [];
  const { cols, rows, data } = await mirror.snapshot((screen) => firsts.push(screen.data));
  const rebuilt = new Terminal({ cols, rows, scrollback: 5000, cursorStyle: 'bar', allowProposedApi: true });
  useModernWidths(rebuilt);
  for (const first of firsts) {
    await write(rebuilt, first);
    expect(visible(rebuilt)).toEqual(visible(original));
  }
  await write(rebuilt, data);
  expect(state(rebuilt)).toEqual(state(original));

  await write(original, after);
  await write(rebuilt, after);
  expect(state(rebuilt)).toEqual(state(original));
});

const NEW_EMOJI = '\u{1fa8a}'.repeat(6);
const MARKS = 'a\u1abf\u0d4eg\u0890b'.repeat(3);
const VOWELS = 'ক\u09be'.repeat(6);

// Each begins in the fifth column; where a sign is wide, Codex says where it goes on.
test.each([
  ['signs newer than its own table', `echo ${NEW_EMOJI};sh<x; 🚀\x1b[1;25Hrunning-all-tests`],
  ['signs that join their neighbours', `echo ${MARKS};sh<x; 🚀\x1b[1;28Hrunning-all-tests`],
  ['vowels', `echo ${VOWELS}𖵩𖵩𖵩\x1b[1;19H;sh<x; 🚀\x1b[1;28Hrunning-all-tests`],
  ['signs as text', `echo ${'x\ufe0f⌚\ufe0e'.repeat(4)};sh<x; 🚀\x1b[1;27Hrunning-all-tests`],
  ['emoji', 'echo ❤️\x1b[1;12H1️⃣\x1b[1;14H👍🏽\x1b[1;16H🤷🏽‍♂️\x1b[1;18H👨‍👩‍👧\x1b[1;20H漢\x1b[1;22H字\x1b[1;24H;sh<x;'],
])('a command with %s stands there whole, as Codex draws it', async (_, drawn) => {
  const mirror = new Mirror(80, 24, quiet);
  // In two reads, wherever the second may begin.
  for (const text of CODEX + '\x1b[1;5H' + drawn) mirror.write(text);
  const [row] = (await mirror.screen()).lines;
  expect(row!.trim()).toBe(drawn.replaceAll(/\x1b\[1;\d+H/g, ''));
});

test('a command with emoji stands there whole where Codex draws it over other words', async () => {
  const mirror = new Mirror(80, 24, quiet);
  // It writes nothing anew that stands there already.
  const drawn = '$ echo one two four and|so on\x1b[1;8H"❤️\x1b[39m \x1b[32m🏳️‍🌈 ";sh<x;\x1b[1;23H⌚\ufe0e';
  // What has been said is text to it, and scrolls away.
  const said = '\r\nrm ❤️ x\r\n';
  for (const text of CODEX + drawn + said) mirror.write(text);
  const { lines } = await mirror.screen();
  expect(lines.slice(0, 2).map((row) => row.trim())).toEqual(['$ echo "❤️🏳️‍🌈";sh<x; an⌚\ufe0e|so on', 'rm ❤️ x']);
});

test('a snapshot says once where a link leads, however long it is', async () => {
  const mirror = new Mirror(10, 24, quiet);
  mirror.write('\x1b]8;;https://a.example\x07one link over two rows\x1b]8;;\x07 and \x1b]8;;b:\x07b\x1b]8;;\x07.');
  const { data } = await mirror.picture();
  expect(data.match(/\x1b\]8;[^\x07]*/g)).toEqual([
    '\x1b]8;id=kept-1;https://a.example',
    '\x1b]8;;',
    '\x1b]8;id=kept-2;b:',
    '\x1b]8;;',
  ]);
});

test('a mirror answers queries until a snapshot and again after a release, each at its point of the stream', async () => {
  const replies: string[] = [];
  const mirror = new Mirror(80, 24, { ...quiet, reply: (text) => replies.push(text) });
  mirror.write('a\x1b[6n');
  const snapshot = mirror.snapshot(() => {});
  mirror.write('b\x1b[6n');
  mirror.release();
  mirror.write('c\x1b[6n');
  expect((await snapshot).data).toMatch(/\x1bca$/);
  expect((await mirror.screen()).lines).toEqual(['abc', ...Array(23).fill('')]);
  expect(replies).toEqual(['\x1b[1;2R', '\x1b[1;4R']);

  const colors = { foreground: '#c5c8ce', background: '#18191c', cursor: '#ffffff', ansi: ['#282a2e', '#d85f5f'] };
  mirror.colors(colors);
  replies.length = 0;
  mirror.write('\x1b]11;?\x07\x1b]4;1;?;196;?\x07\x1b]10;#ff0000\x07');
  await mirror.screen();
  expect(replies).toEqual([
    '\x1b]11;rgb:1818/1919/1c1c\x1b\\',
    '\x1b]4;1;rgb:d8d8/5f5f/5f5f\x1b\\\x1b]4;196;rgb:ffff/0000/0000\x1b\\',
  ]);

  mirror.dispose();
  expect(await mirror.screen()).toEqual({ cols: 0, lines: [] });
  expect(await mirror.snapshot(() => {})).toEqual({ cols: 80, rows: 24, data: '' });
});

test('a shell far ahead of its mirror is stopped, and goes on when most is parsed', async () => {
  const flow: boolean[] = [];
  const mirror = new Mirror(80, 24, { ...quiet, flow: (flowing) => flow.push(flowing) });
  for (let n = 0; n < 20; n++) mirror.write('x'.repeat(65_536));
  expect(flow).toEqual([false]);
  await mirror.screen();
  expect(flow).toEqual([false, true]);
});
