import { expect, test } from 'vitest';
import { LogLines } from './log-lines.ts';

test('output is written once as it comes, and again when the filter lets it', () => {
  const log = new LogLines(100);
  expect([log.feed('one'), log.feed(' line\ntwo'), log.feed('\n')]).toEqual(['one', ' line\ntwo', '\n']);
  expect(log.setFilter('ERROR')).toBe('');
  expect([log.feed('an \x1b[31mEr'), log.feed('ror\x1b[0m\nfine\nunfinished error')]).toEqual([
    '',
    'an \x1b[31mError\x1b[0m\n',
  ]);
  expect(log.counts).toEqual({ total: 4, visible: 1 });
  expect(log.setFilter('')).toBe('one line\ntwo\nan \x1b[31mError\x1b[0m\nfine\nunfinished error');
  expect(log.feed('!\n')).toBe('!\n');
  expect(log.matchesAtLeast('error', 2)).toBe(true);
  expect(log.matchesAtLeast('error', 3)).toBe(false);
  log.setFilter('two');
  log.clear();
  expect(log.feed('one\ntwo\n')).toBe('two\n');
});

test('the oldest lines go in one step, and the counts follow', () => {
  const log = new LogLines(2_000);
  log.setFilter('5');
  log.feed('5\n'.repeat(1_001) + 'x\n'.repeat(1_999));
  expect(log.counts).toEqual({ total: 3_000, visible: 1_001 });
  log.feed('5\n');
  expect(log.counts).toEqual({ total: 2_000, visible: 1 });
});

test('a filter finds what the terminal has let go long ago, and without one only the newest lines are drawn', () => {
  const log = new LogLines(10_000, 3);
  log.feed(`token expired\n${'fine\n'.repeat(5_000)}`);
  expect([log.holds('Token'), log.holds('nobody'), log.matchesAtLeast('token', 1)]).toEqual([true, false, false]);
  expect(log.setFilter('token')).toBe('token expired\n');
  expect(log.setFilter('')).toBe('fine\n'.repeat(3));
  expect(log.counts).toEqual({ total: 5_001, visible: 5_001 });
});

test('the followed app stands out in its log, also under the name without its kind of build', () => {
  const log = new LogLines(100);
  const mark = (name: string) => `\x1b[1;38;2;133;160;236m${name}\x1b[0m`;
  expect(log.feed('\x1b[38;5;245m▸ Log for dev.harbor.app.debug, process 41\x1b[0m\n')).toBe(
    `\x1b[38;5;245m▸ Log for ${mark('dev.harbor.app.debug')}\x1b[38;5;245m, process 41\x1b[0m\n`,
  );
  expect(log.feed('\x1b[32min dev.harbor.app: devxharbor.app\n')).toBe(
    `\x1b[32min ${mark('dev.harbor.app')}\x1b[32m: devxharbor.app\n`,
  );
  log.feed('▸ Log for org.debug\n');
  expect(log.feed('org.debug of org\n')).toBe(`${mark('org.debug')} of org\n`);
});

test('a line without end is shown whole, kept in part, and costs no more the longer it is', () => {
  const log = new LogLines(100);
  const chunk = 'x'.repeat(65_536);
  let written = 0;
  for (let count = 0; count < 640; count += 1) written += log.feed(chunk).length;
  expect(written).toBe(640 * 65_536);
  log.feed('\n');
  expect(log.render()).toHaveLength(65_537);
});

test('an Android app’s log stands in columns, coloured by how grave it is, also when a line comes in two halves', () => {
  const log = new LogLines(100);
  const line = (priority: string, tag: string, message: string) =>
    `12-31 14:02:11.208  1234  1250 ${priority} ${tag}: ${message}\n`;
  const bare = (text: string) => text.replaceAll(/\x1b\[[\d;]*m/g, '');
  expect(bare(log.feed(line('I', 'SyncQueue', '3 pending: jobs')))).toBe(
    '14:02:11.208 I SyncQueue   3 pending: jobs\n',
  );
  const grave = line('E', 'HarborApi', 'Lost');
  expect(log.feed(grave.slice(0, 30))).toBe('');
  const shown = log.feed(grave.slice(30));
  expect(bare(shown)).toBe('14:02:11.208 E HarborApi   Lost\n');
  expect(shown).toContain('\x1b[31mLost');
  expect(log.feed('BUILD 12-31\n')).toBe('BUILD 12-31\n');
  expect(bare(log.setFilter('harborapi   lost'))).toBe('14:02:11.208 E HarborApi   Lost\n');
});

test('each line knows where whoever said it runs, also among others with the same words', () => {
  const log = new LogLines(100);
  log.feed('\tat \x1b[31msrc/a.ts:3\x1b[0m\r\nbegun in ', '/api');
  log.feed('api\n  at src/a.ts:3\nsrc/b', '/web');
  log.feed('.ts:3', '/web');
  const folderOf = (text: string, below = 0) => log.folderOf(text, () => below);
  expect([folderOf('        at src/a.ts:3', 1), folderOf('  at src/a.ts:3')]).toEqual(['/api', '/web']);
  expect([folderOf('begun in api'), folderOf('src/b.ts:3'), folderOf('src/a.ts:3')]).toEqual([
    '/api',
    '/web',
    undefined,
  ]);
});
