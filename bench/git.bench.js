/** A large tree and a long history, beside git alone. */
import { execFileSync, spawn } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import ts from 'typescript';
import { percentile, report, timed } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const { core } = createRequire(import.meta.url)('../resources/native/index.cjs');
const base = realpathSync(mkdtempSync(join(tmpdir(), 'large-repository-')));
process.on('exit', () => rmSync(base, { recursive: true, force: true }));

const git = (cwd, ...args) => execFileSync('git', args, { cwd, maxBuffer: 2 ** 30 });

/** A repository made of the commands that `write` gives to `git fast-import`. */
async function makeRepository(name, write) {
  const root = join(base, name);
  mkdirSync(root);
  git(root, 'init', '-q', '-b', 'main');
  const importer = spawn('git', ['fast-import', '--quiet'], { cwd: root, stdio: ['pipe', 'ignore', 'inherit'] });
  const ended = new Promise((resolve) => importer.on('exit', resolve));
  for (const command of write()) {
    if (!importer.stdin.write(command)) await new Promise((resolve) => importer.stdin.once('drain', resolve));
  }
  importer.stdin.end();
  await ended;
  return root;
}

const text = (content) => `data ${Buffer.byteLength(content)}\n${content}\n`;
const person = (at) => `committer Ada <ada@example.test> ${1_600_000_000 + at * 60} +0000\n`;

async function makeTree(name, files) {
  const tree = await makeRepository(name, function* () {
    yield `commit refs/heads/main\n${person(0)}${text('All files')}`;
    for (let at = 0; at < files; at++) {
      yield `M 100644 inline module${at % 50}/part${at % 1000}/file${at}.ts\n${text(`export const value = ${at};\n`)}`;
    }
  });
  git(tree, 'reset', '-q', '--hard');
  return tree;
}

const FILES = 20_000;
const tree = await makeTree('tree', FILES);

const { page, end } = await openProgram();
// Files as young as the index are read whole each time, until any git command has looked again.
git(tree, 'status');
// As if it had been open when Tarvik was left.
await page.evaluate((folder) => localStorage.setItem('tarvik.root.last', folder), tree);
await page.reload();
await page.locator('.branch-widget .widget').waitFor();
const shown = [];
for (let at = 0; at < 12; at++) {
  const seen = page.evaluate(
    (title) => {
      const widget = document.querySelector('.branch-widget .widget');
      return new Promise((resolve) => {
        const look = () => widget.querySelector(`[title="${title}"]`) && resolve(Date.now());
        new MutationObserver(look).observe(widget, { subtree: true, childList: true, attributes: true });
      });
    },
    `${at + 1} changed`,
  );
  await page.evaluate(() => 0);
  const saved = Date.now();
  appendFileSync(join(tree, `module${at % 50}/part${at}/file${at}.ts`), 'x');
  shown.push((await seen) - saved);
}
report(`from a saved file to the window, among ${FILES.toLocaleString('en')}`, Math.max(...shown), 'ms');
await end();

const median = async (job) => {
  const times = [];
  for (let round = 0; round < 9; round++) times.push(await timed(job));
  return percentile(times, 0.5);
};
const beside = async (what, ours, ...plain) =>
  report(what, await median(ours), 'ms', { tool: 'git', value: await median(() => git(process.cwd(), ...plain)) });

const large = await core.gitOpen(tree);
await beside('status there', () => large.gitStatus(), '-C', tree, 'status', '--porcelain');

const MANY = 300_000;
const WRITING_MS = 20_000;
const huge = await makeTree('huge', MANY);
git(huge, 'status');
const busy = await openProgram({ folder: huge });
await busy.page.locator('.branch-widget .widget').waitFor();
await loadedAll(busy.page);
/** What the processes that the program has started, and that have ended, have worked: hundredths of a second. */
const worked = () => {
  const fields = readFileSync(`/proc/${busy.pid}/stat`, 'utf8').split(') ')[1].split(' ');
  return Number(fields[13]) + Number(fields[14]);
};
if (existsSync('/proc/self/stat')) {
  const before = worked();
  const until = Date.now() + WRITING_MS;
  for (let at = 0; Date.now() < until; at++) {
    appendFileSync(join(huge, `module${at % 50}/part${at % 1000}/file${at % 1000}.ts`), 'x');
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  const share = ((worked() - before) * 10 * 100) / WRITING_MS;
  report(`of a core for git while an agent writes, among ${MANY.toLocaleString('en')} files`, share, '%');
}
await busy.end();

const COMMITS = 100_000;
const BRANCHES = 2_000;
const history = await makeRepository('history', function* () {
  for (let at = 1; at <= COMMITS; at++) {
    // Every tenth commit joins a short branch that left the line a few commits before.
    const merge = at > 20 && at % 10 === 0 ? `merge :${at - 7}\n` : '';
    const from = at > 20 && at % 10 === 4 ? `from :${at - 3}\n` : at > 1 ? `from :${at - 1}\n` : '';
    yield `commit refs/heads/main\nmark :${at}\n${person(at)}${text(`Change ${at}`)}${from}${merge}M 100644 inline file\n${text(`${at}`)}`;
  }
  for (let at = 0; at < BRANCHES / 2; at++) {
    const tip = COMMITS - at * 50;
    yield `reset refs/heads/topic/${at}\nfrom :${tip}\n\nreset refs/remotes/origin/topic/${at}\nfrom :${Math.max(1, tip - 5)}\n\n`;
  }
});
const upstreams = Array.from(
  { length: BRANCHES / 2 },
  (_, at) => `[branch "topic/${at}"]\n\tremote = origin\n\tmerge = refs/heads/topic/${at}\n`,
);
const remote = '[remote "origin"]\n\turl = .\n\tfetch = +refs/heads/*:refs/remotes/origin/*\n';
appendFileSync(join(history, '.git/config'), remote + upstreams.join(''));

const long = await core.gitOpen(history);
const first = await timed(() => long.gitBranches());
report(`${BRANCHES.toLocaleString('en')} branches, the first time`, first, 'ms');
await beside(`${BRANCHES.toLocaleString('en')} branches`, () => long.gitBranches(), '-C', history, 'branch', '-avv');
await beside('200 commits of 100,000', () => long.gitLog(200), '-C', history, 'log', '-200');
await beside('500 of every branch', () => long.gitLogGraph(500), '-C', history, 'log', '-500', '--all', '--date-order');

/** From a click to the frame that shows what it is for. */
const shownAfter = (view, clicked, expected) =>
  view.evaluate(
    async ([button, result]) => {
      const started = performance.now();
      document.querySelector(button).click();
      while (!document.querySelector(result)) await new Promise(requestAnimationFrame);
      await new Promise(requestAnimationFrame);
      return performance.now() - started;
    },
    [clicked, expected],
  );
// Below the commits one more row says that these are the newest.
const rows = (commits) => `.log .virtual > [style*="height: ${24 * (commits + 1)}px"] .commit`;
git(history, 'reset', '-q', '--hard');
const log = await openProgram({ folder: history });
await log.page.locator('.branch-widget .widget').waitFor();
await loadedAll(log.page);
// The first look at 2,000 branches takes its time.
await log.page.evaluate(() => tarvik.git.branches());
report('200 rows of one branch, from the click', await shownAfter(log.page, '[title="Git"]', rows(200)), 'ms');
report('500 rows of every branch', await shownAfter(log.page, '[title="Show all branches"]', rows(500)), 'ms');
await log.page.locator('.log .virtual').evaluate((list) => list.scrollTo(0, list.scrollHeight));
await log.page.locator('.log .commit').last().click({ button: 'right' });
await log.page.locator('.menu .item', { hasText: 'Interactively Rebase' }).evaluate((item) => (item.id = 'rebase'));
const planned = await shownAfter(log.page, '#rebase', '.sheet.rebase .step');
report(`the plan: ${await log.page.locator('.sheet.rebase h2').textContent()}`, planned, 'ms');
await log.end();

const source = ts.transpileModule(readFileSync('src/renderer/git-log/graph-layout.ts', 'utf8'), {
  compilerOptions: { module: ts.ModuleKind.ESNext, target: ts.ScriptTarget.ES2022 },
});
const { layoutGraph } = await import(`data:text/javascript,${encodeURIComponent(source.outputText)}`);
const lanes = Array.from({ length: 500 }, (_, at) => ({ hash: `${at}`, parents: [`${at + 30}`] }));
report('the layout of 500 commits in 30 lanes', await median(() => layoutGraph(lanes)), 'ms');
