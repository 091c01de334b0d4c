import { expect, test } from 'vitest';
import { ConsoleLog } from './console-log.ts';
import { ConsoleLogs } from './console-logs.ts';

const linesOf = (chunks: string[]) => {
  const log = new ConsoleLog(5_000);
  for (const chunk of chunks) log.write(chunk);
  return log.tail({ count: 100 }).lines.map((line) => line.text);
};

test.each<[string, string[], string[]]>([
  ['overwritten progress', ['abc\rdef\n10%\r20%'], ['def', '20%']],
  ['progress that returns first', ['10%\r', '20%\r', '30%\r\n', 'x\r'], ['30%']],
  ['a line end in two halves', ['abc\r', '\ndef\r\r\n'], ['abc', 'def']],
  ['colours', ['\x1b[1;31mred\x1b[0m \x1b(', 'Bend\x1bM\n'], ['red end']],
  ['a hyperlink in two halves', ['a \x1b]8;;https://x', '/y\x1b', '\\link\x1b]8;;\x07 b\n'], ['a link b']],
  ['a colour in three', ['\x1b', '[3', '1mred'], ['red']],
  ['an escape that never ends', ['a\x1b]one\ntwo\x1b[3\nthree\n'], ['a', 'two', 'three']],
  ['a long line', [`${'x'.repeat(2_500)}\n`], [`${'x'.repeat(2_000)}…`]],
  ['empty lines', ['a\n\n', '', '\n'], ['a', '', '']],
])('%s', (_, chunks, lines) => expect(linesOf(chunks)).toEqual(lines));

test('an unfinished line without end costs little and is kept only in part', () => {
  const log = new ConsoleLog(10);
  const chunk = 'x'.repeat(65_536);
  for (let count = 0; count < 640; count += 1) log.write(chunk);
  expect(log.tail({ count: 1 }).lines[0]!.text).toHaveLength(65_536);
});

test('of long lines fewer are kept', () => {
  const log = new ConsoleLog(100_000);
  for (let count = 0; count < 10; count += 1) log.write(`${'x'.repeat(2_000)}\n`.repeat(1_000));
  const { first, last, matched } = log.tail({ count: 0 });
  expect([last, matched]).toEqual([10_000, 10_001 - first]);
  expect(first).toBeGreaterThan(1_000);
});

test('numbers count what fell off, and queries choose by number, text and priority', () => {
  const log = new ConsoleLog(4);
  log.write('one\ntwo\nthree\n');
  log.write('01-02 03:04:05.678  12  34 W Tag: Slow\nError here\n01-02 03:04:05.678  12  34 I Tag: fine\nlast');
  expect(log.tail({ count: 2.9 })).toEqual({
    lines: [
      { number: 6, text: '01-02 03:04:05.678  12  34 I Tag: fine' },
      { number: 7, text: 'last' },
    ],
    matched: 5,
    last: 7,
    first: 3,
  });
  const numbers = (query: object) => log.tail({ count: 9, ...query }).lines.map((line) => line.number);
  expect(numbers({ after: 1 })).toEqual([3, 4, 5, 6, 7]);
  expect(numbers({ after: 5 })).toEqual([6, 7]);
  expect(numbers({ after: 5, whole: true })).toEqual([6]);
  expect(numbers({ filter: 'ERROR' })).toEqual([5]);
  expect(numbers({ priority: 'W' })).toEqual([4]);
  expect(log.tail({ count: 0, filter: 'tag' })).toMatchObject({ lines: [], matched: 2 });
  log.write(`\n${'flood\n'.repeat(10)}`);
  expect(log.tail({ count: 1 })).toMatchObject({ first: 14, last: 17 });
});

test('a reader waits for a line that matches, and no longer than it said', async () => {
  const logs = new ConsoleLogs();
  expect(logs.tail('never', { count: 5 })).toEqual({ lines: [], matched: 0, last: 0, first: 1 });
  expect(await logs.waitForLine('a', { count: 1, filter: 'ready' }, 0)).toBe(false);
  const waiting = logs.waitForLine('a', { count: 1, filter: 'ready' }, 10_000);
  logs.write('a', 'starting\n');
  logs.write('b', 'ready\n');
  logs.write('a', 'server re');
  logs.write('a', 'ady\n');
  expect(await waiting).toBe(true);
  expect(await logs.waitForLine('a', { count: 1, filter: 'ready', after: 2 }, 0)).toBe(false);
});
