/** How long it takes to tell which merged branches are still the work that was merged. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report, timed } from './figures.js';

const { core } = createRequire(import.meta.url)('../resources/native/index.cjs');
const COMMITS = 10_000;
const BRANCHES = 30;

const root = mkdtempSync(join(tmpdir(), 'merged-branches-'));
process.on('exit', () => rmSync(root, { recursive: true, force: true }));
const git = (args, input) => execFileSync('git', args, { cwd: root, input, encoding: 'utf8', maxBuffer: 2 ** 26 });
git(['init', '-q', '-b', 'main']);
const commits = Array.from(
  { length: COMMITS },
  (_, at) => `commit refs/heads/main\ncommitter Ada <ada@example.test> ${1_600_000_000 + at * 60} +0000\ndata 1\nx\n`,
);
git(['fast-import', '--quiet'], commits.join(''));
const history = git(['rev-list', '--first-parent', 'main']).trim().split('\n').reverse();

const checkout = await core.gitOpen(root);
async function judge(what, headOf) {
  const closed = Array.from({ length: BRANCHES }, (_, at) => ({ branch: `b${at}`, head: headOf(at), closedAt: 0 }));
  const times = [];
  for (let run = 0; run < 7; run++) times.push(await timed(() => checkout.gitStillClosed(closed)));
  report(`${BRANCHES} merged branches, ${what}, ${COMMITS} commits`, percentile(times, 0.5), 'ms');
}

const tips = history.slice(-BRANCHES);
git(['update-ref', '--stdin'], tips.map((tip, at) => `create refs/heads/b${at} ${tip}\n`).join(''));
await judge('as they were', (at) => tips[at]);
await judge('a few commits on', (at) => history[COMMITS - 2 * BRANCHES + at]);
await judge('thousands of commits on', (at) => history[at]);
