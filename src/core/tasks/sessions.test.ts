import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { NativeTaskBatch } from '../../shared/tasks.ts';
import { isRunning } from './is-running.ts';
import { Sessions } from './sessions.ts';

const folder = mkdtempSync(join(tmpdir(), 'tarvik-tasks-'));
let sessions: Sessions;
const made: Sessions[] = [];

beforeEach(() => {
  sessions = new Sessions();
  made.push(sessions);
});
afterAll(() => made.forEach((each) => each.close()));

const shell = (id: string, script: string, matchers?: string[]) =>
  sessions.start(id, 'sh', ['-c', script], folder, undefined, matchers);

/** Reads batches until every id has ended; checks on the way that nothing is said after an end. */
async function untilEnded(...ids: string[]): Promise<NativeTaskBatch & { count: number }> {
  const all: NativeTaskBatch & { count: number } = { output: [], exits: [], problems: [], resets: [], count: 0 };
  while (!ids.every((id) => all.exits.some((exit) => exit.taskId === id))) {
    const batch = await sessions.next(250);
    if (!batch) continue;
    expect(batch.output.filter((said) => all.exits.some((exit) => exit.taskId === said.taskId))).toEqual([]);
    all.count += 1;
    for (const name of ['output', 'exits', 'problems', 'resets'] as const) all[name].push(...(batch[name] as never[]));
  }
  return all;
}

const text = (batch: NativeTaskBatch, stream?: string) =>
  batch.output
    .filter((said) => !stream || said.stream === stream)
    .map((said) => said.chunk)
    .join('');

/** The number that a program says first; its reset may come alone. */
async function saidNumber(): Promise<number> {
  let said = '';
  while (!said.endsWith('\n')) said += text((await sessions.next(60_000))!);
  return Number(said);
}

test('a program is heard to its last word, in order, and its id is taken until its end is told', async () => {
  sessions.log('a', 'before\n');
  expect(shell('a', 'echo out; printf "no end, \\342\\202"; sleep 0.1; printf "\\254 \\377"; exit 3')).toEqual({
    ok: true,
    busy: false,
    error: null,
  });
  expect(shell('a', 'echo again')).toMatchObject({ ok: false, busy: true });
  const heard = await untilEnded('a');
  expect(text(heard)).toBe('before\nout\nno end, € \ufffd');
  expect(heard.exits).toEqual([{ taskId: 'a', code: 3, cancelled: false }]);
  expect(sessions.isRunning('a')).toBe(false);
  expect(shell('a', ':').ok).toBe(true);
  await untilEnded('a');
});

test('what cannot start says why, at once, and has no end', async () => {
  const script = join(folder, 'not-executable');
  writeFileSync(script, '#!/nowhere/sh\n');
  const why = (command: string, cwd = folder) => sessions.start('x', command, [], cwd).error;
  expect(why('no-such-program')).toBe('no-such-program is not installed, or not on the PATH.');
  expect(why(join(folder, 'gradlew'))).toBe(`${join(folder, 'gradlew')} does not exist.`);
  expect(why(script)).toBe(`${script} is not executable.`);
  writeFileSync(script, '#!/nowhere/sh\n', { mode: 0o755 });
  chmodSync(script, 0o755);
  expect(why(script)).toBe(`${script} is a script for /nowhere/sh, which does not exist.`);
  writeFileSync(script, '#!/usr/bin/env sh\r\necho never\r\n');
  expect(why(script)).toMatch(/has Windows line ends/);
  expect(why('sh', '/no/folder')).toBe('The folder /no/folder does not exist.');
  expect(why('a\0b')).toMatch(/could not be started/);
  expect(sessions.ids()).toEqual([]);
  expect(await sessions.next(20)).toBeNull();
});

test('stopping ends the whole tree, also what ignores the polite signal', async () => {
  shell('tree', `sh -c 'trap "" TERM; echo $$; while :; do sleep 0.1; done' & wait`);
  const grandchild = await saidNumber();
  expect(isRunning(grandchild)).toBe(true);
  sessions.cancel('tree');
  sessions.cancel('unknown');
  expect((await untilEnded('tree')).exits).toEqual([{ taskId: 'tree', code: null, cancelled: true }]);
  await expect.poll(() => isRunning(grandchild)).toBe(false);
});

test('a second Stop does not wait for what takes its time', async () => {
  shell('slow', `trap '' TERM; echo $$; while :; do sleep 0.1; done`);
  await saidNumber();
  // The time after which it would be killed anyway never comes.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  sessions.cancel('slow');
  vi.useRealTimers();
  sessions.cancelAll();
  expect(await sessions.next(300)).toBeNull();
  sessions.cancel('slow');
  await untilEnded('slow');
});

test('what puts things back when it is interrupted is asked once, and has its time', async () => {
  const script = `trap 'echo INT; n=1' INT; echo $$; until [ "$n" ]; do sleep 0.05; done; sleep 0.5; echo restored`;
  sessions.start('commit', 'sh', ['-c', script], folder, undefined, [], false, true);
  await saidNumber();
  sessions.cancel('commit');
  sessions.cancel('commit');
  sessions.cancelAll();
  const heard = await untilEnded('commit');
  expect([text(heard), heard.exits]).toEqual(['INT\nrestored\n', [{ taskId: 'commit', code: 0, cancelled: true }]]);
});

test('a stopped server has ended when its port is free, and its last words are heard', async () => {
  const server = `
    const server = require('net').createServer().listen(0, '127.0.0.1', () => console.log(server.address().port));
    process.stdin.on('end', () => process.exit()).resume();
    process.on('SIGTERM', () => setTimeout(() => { console.log('closed'); process.exit(); }, 1_200));`;
  writeFileSync(join(folder, 'server.cjs'), server);
  // The shell between, like a package manager, is gone at once.
  const script = `exec 3<&0; ${JSON.stringify(process.execPath)} server.cjs <&3 & wait`;
  sessions.start('server', 'sh', ['-c', script], folder, undefined, [], true);
  const port = await saidNumber();
  sessions.cancel('server');
  expect(text(await untilEnded('server'))).toBe('closed\n');
  const again = createServer().listen(port, '127.0.0.1');
  await once(again, 'listening');
  again.close();
});

test('an input that stays open keeps a watcher alive; otherwise it has ended', async () => {
  const watcher = 'cat; echo ended';
  shell('closed', watcher);
  expect(text(await untilEnded('closed'))).toBe('ended\n');
  sessions.start('open', 'sh', ['-c', `echo $$; ${watcher}`], folder, undefined, [], true);
  const pid = await saidNumber();
  expect(await sessions.next(300)).toBeNull();
  expect(isRunning(pid)).toBe(true);
  sessions.cancel('open');
  await untilEnded('open');
});

test('a program that leaves something behind ends all the same, and what it left goes on', async () => {
  shell('parent', '(while [ ! -e go ]; do sleep 0.02; done; echo late > left) & echo $!');
  const left = join(folder, 'left');
  const heard = await untilEnded('parent');
  expect(heard.exits[0]).toMatchObject({ code: 0, cancelled: false });
  expect(isRunning(Number(text(heard)))).toBe(true);
  writeFileSync(join(folder, 'go'), '');
  await expect.poll(() => existsSync(left) && readFileSync(left, 'utf8')).toBe('late\n');
});

test('a flood arrives complete, in few batches, and never more than a little of it waits', async () => {
  const lines = 300_000;
  const start = performance.now();
  shell('flood', `seq -f 'line %.0f of a flood that nobody can read' ${lines}; echo done >&2`, []);
  await new Promise((resolve) => setTimeout(resolve, 500));
  const heard = await untilEnded('flood');
  const said = text(heard, 'stdout').split('\n');
  expect(said.length).toBe(lines + 1);
  expect(said[lines - 1]).toBe(`line ${lines} of a flood that nobody can read`);
  expect(text(heard, 'stderr')).toBe('done\n');
  // A busy machine prints slowly: still no batch follows another within a frame.
  expect(heard.count).toBeLessThan(30 + (performance.now() - start) / 16);
});

test('who speaks during a flood stands between its lines, never in one', async () => {
  shell('flood', `seq -f 'line %.0f of a flood that nobody can read' 200000`, []);
  shell('worker', 'for tick in $(seq 100); do echo tick; sleep 0.005; done', []);
  const said = text(await untilEnded('flood', 'worker')).split('\n');
  expect(said.filter((line) => !/^(line \d+ of a flood that nobody can read|tick|)$/.test(line))).toEqual([]);
});

test('problems follow their reset, once each, and only for files that exist', async () => {
  writeFileSync(join(folder, 'lib.rs'), '');
  const complain = `
    printf '\\033[1merror[E0425]\\033[0m: no value x\\n --> li' >&2; sleep 0.1; printf 'b.rs:2:5\\n' >&2
    printf 'error: gone\\n --> missing.rs:1:1\\n'; echo "> printf 'lib.rs:1:1: error: echo'"`;
  shell('check', complain);
  const problem = { line: 2, column: 5, severity: 'error', message: 'no value x', source: 'rustc E0425' };
  for (let run = 0; run < 2; run += 1) {
    const heard = await untilEnded('check');
    expect(heard.resets).toEqual(['check']);
    expect(heard.problems).toEqual([{ ...problem, file: join(folder, 'lib.rs'), taskId: 'check' }]);
    shell('check', complain);
  }
  await untilEnded('check');
  shell('quiet', complain, []);
  expect(await untilEnded('quiet')).toMatchObject({ problems: [], resets: [] });
});

test('closing answers who waits, ends what runs and refuses what comes later', async () => {
  shell('last', 'echo $$; exec sleep 60');
  const pid = await saidNumber();
  const waiting = sessions.next(60_000);
  sessions.close();
  await waiting;
  await expect.poll(() => isRunning(pid)).toBe(false);
  expect(shell('later', ':')).toEqual({ ok: false, busy: false, error: 'Tarvik is quitting.' });
});

test.each([
  ['apps/web typecheck: ', 'apps/web/a.ts'],
  ['[@acme/web] ', 'apps/web/a.ts'],
  ['web:typecheck: ', 'apps/web/a.ts'],
  ['[gone] ', 'a.ts'],
])('a problem behind %j is the package’s own', async (prefix, file) => {
  mkdirSync(join(folder, 'apps/web'), { recursive: true });
  for (const place of ['a.ts', 'apps/web/a.ts']) writeFileSync(join(folder, place), '');
  shell('check', `echo '${prefix}a.ts(1,7): error TS1: No.'`);
  expect((await untilEnded('check')).problems).toMatchObject([{ file: join(folder, file), line: 1, column: 7 }]);
});
