import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isFree } from './claude-sessions.ts';

const home = mkdtempSync(join(tmpdir(), 'tarvik-given-'));
mkdirSync(join(home, 'sessions'));

/** Runs a program of that name, which says nothing of itself, until the test is over. */
async function run(name: string, ...args: string[]) {
  const script = join(home, `${name}.js`);
  writeFileSync(script, 'console.log("here"); setInterval(() => {}, 1000);');
  const child = spawn(process.execPath, [script, ...args]);
  onTestFinished(() => void child.kill('SIGKILL'));
  await new Promise((resolve) => child.stdout.once('data', resolve));
  return child;
}

test.each([
  ['claude', '--resume'],
  ['claude', '--session-id'],
  ['codex', 'resume'],
])('a conversation is taken from the moment %s is started with %s', async (agent, word) => {
  const session = randomUUID();
  const { pid } = await run(agent, '-p', word, session, '-C', '.');
  expect(await isFree(session, 0, home)).toBe(false);
  if (agent === 'codex') return;
  // Once it tells by itself, that holds: it may have gone on to another one.
  const next = randomUUID();
  writeFileSync(join(home, `sessions/${pid}.json`), JSON.stringify({ pid, sessionId: next, cwd: home }));
  expect([await isFree(session, 0, home), await isFree(next, 0, home)]).toEqual([true, false]);
});

test('a terminal that was opened with an agent is not in its conversation for ever', async () => {
  const session = randomUUID();
  await run('terminal', 'claude', '--resume', session);
  expect(await isFree(session, 0, home)).toBe(true);
});
