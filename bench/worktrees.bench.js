/** Twenty worktrees of 20,000 files each: listing them, and how soon a change in one is known. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { percentile, report, timed } from './figures.js';

const WORKTREES = 20;
const FILES = 20_000;
/** The page asks so often (ms). */
const POLL = 3_000;

const { core } = createRequire(import.meta.url)('../resources/native/index.cjs');
const base = realpathSync(mkdtempSync(join(tmpdir(), 'many-worktrees-')));
process.on('exit', () => rmSync(base, { recursive: true, force: true, maxRetries: 5 }));
const project = join(base, 'project');
const git = (...args) =>
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], { cwd: project });

for (let at = 0; at < FILES; at++) {
  const folder = join(project, `module${at % 40}`, `part${at % 1000}`);
  if (at < 1000) mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `file${at}.ts`), `export const value = ${at};\n`);
}
git('init', '-q', '-b', 'main');
git('add', '.');
git('commit', '-qm', 'all');
for (let at = 1; at < WORKTREES; at++) git('worktree', 'add', '-q', `../tree${at}`);

const list = async () => (await core.gitWorktreeRowsFor([project], project))[0];
report(`${WORKTREES} worktrees of ${FILES} files listed for the first time`, await timed(list), 'ms');
// Until all of them are watched, and nothing is read any more.
for (let quiet = 0; quiet < 5;) {
  const used = process.cpuUsage();
  await sleep(1_000);
  await list();
  const { user, system } = process.cpuUsage(used);
  quiet = user + system < 50_000 ? quiet + 1 : 0;
}
const times = [];
for (let count = 0; count < 200; count++) times.push(await timed(list));
report('listed again, 95th percentile', percentile(times, 0.95), 'ms');

const known = [];
for (let at = 1; at <= 5; at++) {
  writeFileSync(join(base, `tree${at}`, 'module7/part7/file7.ts'), 'changed\n');
  const started = performance.now();
  do await sleep(POLL / 20);
  while ((await list()).find(({ name }) => name === `tree${at}`).summary.changed === 0);
  known.push(performance.now() - started);
}
report(`a change in one of them is known (shown up to ${POLL / 1000} s later)`, Math.max(...known), 'ms');
process.exit();
