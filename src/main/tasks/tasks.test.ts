import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { core } from '../../core/core.ts';
import type { NativeTaskBatch } from '../../shared/tasks.ts';
import type { Task } from '../../shared/workspace.ts';
import { createTasks } from './tasks.ts';
import { TaskStream } from './task-stream.ts';

const folder = mkdtempSync(join(tmpdir(), 'tarvik-stream-'));
const batches: NativeTaskBatch[] = [];
const launched: string[] = [];
const { stream, runner, logs, monitor } = createTasks(
  () => core,
  { push: (batch) => batches.push(batch) },
  (command) => {
    launched.push(command);
    throw new Error('a listener never stops a launch');
  },
);

beforeAll(() => stream.pump());
afterAll(() => stream.stop());

const sh = (id: string, script: string, options = {}) =>
  stream.run(id, 'sh', ['-c', script], { cwd: folder, ...options });

test('the steps of a run speak as its console, and their ends are for who started them', async () => {
  writeFileSync(join(folder, 'a.c'), '');
  monitor.progress({ phase: 'starting', session: 'worktree:feature:tarvik:run' });
  const step = { console: 'worktree:feature:tarvik:run', collect: true };
  const script = 'echo a.c:1:1: error: no; exit 2';
  stream.log('worktree:feature:tarvik:run#1', 'narration\n');
  const outcomes = await Promise.all([
    sh('worktree:feature:tarvik:run#1', script, step),
    sh('worktree:feature:tarvik:run#2', script, step),
  ]);
  expect(outcomes).toEqual([1, 2].map(() => ({ code: 2, cancelled: false, output: 'a.c:1:1: error: no\n' })));
  const heard = batches.splice(0);
  const ids = heard.flatMap(({ output, problems, resets }) =>
    [...output, ...problems].map((each) => each.taskId).concat(resets),
  );
  expect(new Set(ids)).toEqual(new Set(['worktree:feature:tarvik:run']));
  expect(heard.flatMap((batch) => batch.exits)).toEqual([]);
  expect(heard.flatMap((batch) => batch.problems)).toHaveLength(2);

  const run = 'worktree:feature:tarvik:run';
  stream.begin(run);
  stream.log(run, 'why\n');
  stream.end(run, { code: 2, cancelled: false });
  expect(stream.shownIds()).toEqual([run]);
  await stream.wait(run);
  expect(stream.shownIds()).toEqual([]);
  expect(logs.tail(run, { count: 3 }).lines.map((line) => line.text)).toEqual(['why', '', '[failed]']);
  expect(monitor.tail(9, 'error').total).toBe(2);
  expect(launched).toEqual(['sh', 'sh']);
});

test('a busy id refuses the second start and leaves the first one’s starter waiting', async () => {
  const first = sh('one', 'sleep 0.3; echo done', { collect: true });
  await expect(sh('one', 'echo second')).rejects.toThrow('Something is already running here.');
  await expect(stream.run('two', 'no-such-program', [])).rejects.toThrow('no-such-program is not installed');
  expect(await first).toEqual({ code: 0, cancelled: false, output: 'done\n' });
});

test('what a stopped watcher complained about is no problem any more', async () => {
  const from = batches.length;
  const watcher = sh('watcher', 'echo a.c:1:1: error: no; exec sleep 60');
  await expect.poll(() => batches.slice(from).flatMap(({ problems }) => problems)).toHaveLength(1);
  stream.cancel('watcher');
  await watcher;
  expect(batches.at(-1)).toMatchObject({ exits: [{ cancelled: true }], resets: ['watcher'] });
});

test('a question keeps its line while others speak in the same console', async () => {
  const asks = sh('worktree:talk:asks', 'printf "Sure? "; while [ ! -e heard ]; do sleep 0.02; done; echo yes');
  const log = 'worktree:talk:tarvik:run';
  expect(await logs.waitForLine(log, { count: 1, filter: 'Sure?' }, 5_000)).toBe(true);
  await sh('worktree:talk:works', 'echo tick');
  // Only now has that been heard: two programs that speak at once may be heard in either order.
  await sh('worktree:talk:answers', 'touch heard');
  await asks;
  const lines = logs.tail(log, { count: 20 }).lines.map((line) => line.text);
  expect(lines.filter((line) => line && !/^\[| ended\.$/.test(line))).toEqual(['Sure? ', 'tick', 'yes']);
});

test('nobody clears what others have said, nor goes back over it, and each end says whose it is', async () => {
  const log = 'worktree:loud:tarvik:run';
  const from = batches.length;
  const wait = (file: string) => `while [ ! -e ${file} ]; do sleep 0.02; done`;
  const server = sh('worktree:loud:server', `echo listening; ${wait('over')}`);
  const heard = (filter: string) => logs.waitForLine(log, { count: 1, filter }, 60_000);
  await heard('listening');
  const watcher = sh(
    'worktree:loud:watcher',
    `printf '\\033[2J\\033[3J\\033[H1 error\\n\\033[2A\\033[1A\\033[2K2 errors\\n'; printf '\\033[2'; sleep 0.1; printf 'Jafresh\\n'`,
  );
  await watcher;
  writeFileSync(join(folder, 'over'), '');
  await server;
  const said = batches.slice(from).flatMap(({ output }) => output.map(({ chunk }) => chunk));
  expect(said.join('')).toBe('listening\n\n1 error\n\x1b[1A\x1b[2K2 errors\n\nafresh\n');
  const ends = logs.tail(log, { count: 6 }).lines.map((line) => line.text);
  const mark = '[exited with code 0]';
  expect(ends).toEqual(['', 'watcher ended.', mark, '', 'server ended.', mark]);
});

test('what is collected is the end of a long output', async () => {
  const outcome = await sh('long', 'head -c 2000000 /dev/zero | tr "\\0" x; printf end', {
    collect: true,
    matchers: [],
  });
  expect(outcome.output).toHaveLength(262_144);
  expect(outcome.output!.endsWith('xend')).toBe(true);
});

test('a listed task runs from its folder, once at a time, and its log ends with how it ended', async () => {
  mkdirSync(join(folder, 'app'));
  vi.stubEnv('FORCE_COLOR', '0').stubEnv('NO_COLOR', undefined).stubEnv('CARGO_TERM_COLOR', undefined);
  const script = '#!/bin/sh\necho "in $(basename "$PWD") with $1 $KIND $FORCE_COLOR $CARGO_TERM_COLOR"\nexec cat\n';
  writeFileSync(join(folder, 'app/gradlew'), script, {
    mode: 0o755,
  });
  const task: Task = {
    id: 'gradle:build',
    name: 'build',
    group: 'build',
    providerId: 'android',
    cwd: join(folder, 'app'),
    command: './gradlew',
    args: ['build'],
    env: { KIND: 'fast' },
  };
  expect(await runner.run(task)).toEqual({ ok: true });
  expect(await runner.run(task)).toEqual({ ok: false, error: '"build" is already running.' });
  expect(await runner.run({ ...task, id: 'gone', command: './nothing' })).toMatchObject({
    ok: false,
    error: expect.stringMatching(/nothing does not exist\.$/),
  });
  // The page adds why below that line.
  expect(batches.flatMap(({ output }) => output).map(({ chunk }) => chunk)).toContain('./nothing build\n');
  expect(await logs.waitForLine('tarvik:run', { count: 1, filter: 'in app' }, 60_000)).toBe(true);
  runner.cancel(task.id);
  await stream.wait(task.id);
  const lines = logs.tail('tarvik:run', { count: 99 }).lines.map((line) => line.text);
  expect(lines.slice(-5)).toEqual([
    './gradlew build',
    './nothing build',
    'in app with build fast 0 always',
    '',
    '[stopped]',
  ]);
});

test('the log holds line for line what a program at its worst prints', async () => {
  const script = join(folder, 'worst.cjs');
  writeFileSync(
    script,
    `const say = (text) => new Promise((done) => process.stdout.write(text, () => setTimeout(done, 30)));
    (async () => {
      await say(Array.from({ length: 60_000 }, (_, at) => 'line ' + at + '\\n').join(''));
      await say('10%\\r'); await say('20%'); await say('\\r100%\\r'); await say('\\n');
      await say('see \\x1b]8;;https://exam'); await say('ple.org\\x1b\\\\the page\\x1b]8;;\\x1b\\\\ \\x1b[3'); await say('1mnow\\x1b[0m\\n');
      await say(Buffer.from([0x62, 0xc3])); await say(Buffer.from([0xa4, 0xff, 10]));
      await say('no end');
    })();`,
  );
  await stream.run('worktree:worst:a', process.execPath, [script], { matchers: [] });
  const { lines, last } = logs.tail('worktree:worst:tarvik:run', { count: 99_999 });
  const flood = Array.from({ length: 60_000 }, (_, at) => `line ${at}`);
  const end = ['100%', 'see the page now', 'bä\ufffd', 'no end', '[exited with code 0]'];
  expect(lines.map((line) => line.text)).toEqual([...flood, ...end]);
  expect(last).toBe(60_005);
});

test('a poll that fails says so once and lets nobody wait for ever', async () => {
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  const broken = new TaskStream(
    () => ({ ...core, taskNext: () => Promise.reject(new Error('gone')) }),
    () => {},
  );
  const waiting = broken.wait('x');
  broken.pump();
  expect(await waiting).toEqual({ code: null, cancelled: true });
  expect(said).toHaveBeenCalledOnce();
  said.mockRestore();
});
