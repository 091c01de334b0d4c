/** The panel with a hundred worktrees and the dialog with a thousand branches. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report } from './figures.js';
import { openProgram } from './program.js';

const WORKTREES = 100;
const BRANCHES = 1_000;
const UNCHANGED_SECONDS = 30;

const base = realpathSync(mkdtempSync(join(tmpdir(), 'panel-')));
process.on('exit', () => rmSync(base, { recursive: true, force: true, maxRetries: 5 }));
const project = join(base, 'harbor');
mkdirSync(project);
const git = (...args) =>
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], { cwd: project, encoding: 'utf8' });
git('init', '-q', '-b', 'main');
git('commit', '-q', '--allow-empty', '-m', 'first');
const folderOf = (name) => join(base, 'harbor-worktrees', name);
const names = Array.from({ length: WORKTREES }, (_, at) => `part-${at}`);
for (const name of names) git('worktree', 'add', '-q', '-b', name, folderOf(name));
const head = git('rev-parse', 'HEAD');
for (let at = 0; at < BRANCHES; at++) writeFileSync(join(project, '.git/refs/heads', `branch-${at}`), head);

const { page, end } = await openProgram({ folder: project });
await page.locator('.branch-widget .widget').waitFor();
if ((await page.locator('.workspaces').count()) === 0) await page.click('.stripe-button[title="Workspaces"]');
await page.locator('.worktree').nth(WORKTREES).waitFor({ timeout: 120_000 });

/** How often the panel's page changes within so many seconds. */
const changes = (seconds) =>
  page.evaluate(async (seconds) => {
    let count = 0;
    const watch = new MutationObserver((list) => (count += list.length));
    const all = { subtree: true, childList: true, attributes: true, characterData: true };
    watch.observe(document.querySelector('.workspaces'), all);
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
    return count;
  }, seconds);

// Until all of them have been read and are watched.
while ((await changes(5)) > 0);
report(`changes of the page in ${UNCHANGED_SECONDS} s in which nothing happens`, await changes(UNCHANGED_SECONDS), '');
const changing = changes(6);
writeFileSync(join(folderOf(names[50]), 'new.txt'), 'new');
report('changes of the page when one worktree gets a file', await changing, '');

const moves = await page.evaluate(async () => {
  const row = document.querySelectorAll('.worktree')[3];
  const { left, top } = row.getBoundingClientRect();
  const at = { clientX: left + 40, pointerId: 9, isPrimary: true, buttons: 1, bubbles: true, cancelable: true };
  const times = [];
  row.dispatchEvent(new PointerEvent('pointerdown', { ...at, clientY: top + 8 }));
  for (let move = 0; move < 100; move++) {
    const started = performance.now();
    dispatchEvent(new PointerEvent('pointermove', { ...at, clientY: top + (move % 2) * 300 }));
    void document.body.offsetHeight;
    times.push(performance.now() - started);
    await new Promise(requestAnimationFrame);
  }
  dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  dispatchEvent(new PointerEvent('pointerup', at));
  return times;
});
report(`a pointer move of a drag among ${WORKTREES} cards, median`, percentile(moves, 0.5), 'ms');

const switched = [];
for (let count = 0; count < 10; count++) {
  const time = await page.evaluate(
    async (name) => {
      const shown = () => document.querySelector('[data-pane-group]')?.dataset.paneGroup;
      const before = shown();
      const card = [...document.querySelectorAll('.worktree')].find((one) => one.textContent.includes(name));
      const started = performance.now();
      card.querySelector('.open').click();
      while (shown() === before) await new Promise((resolve) => setTimeout(resolve));
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      return performance.now() - started;
    },
    names[10 + (count % 2)],
  );
  // The first time each of them gets a shell.
  if (count > 1) switched.push(time);
  await page.waitForTimeout(2_000);
}
report('from a click on another worktree to its section, median', percentile(switched, 0.5), 'ms');

await page.click('.new-worktree');
await page.click('.mode[data-mode="existing"]');
await page.locator('.match').first().waitFor();
const type = (selector) =>
  page.evaluate(async (selector) => {
    const field = document.querySelector(selector);
    const times = [];
    for (const text of ['b', 'br', 'bra', 'branch-1', 'branch-12', 'branch-', 'part', '', '9', '99']) {
      const started = performance.now();
      field.value = text;
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      times.push(performance.now() - started);
    }
    return times.sort((a, b) => a - b)[times.length / 2];
  }, selector);
const plain = { tool: 'in a field that changes nothing else', value: await type('#worktree-label') };
report(
  `a key in the search among ${BRANCHES} branches, until drawn, median`,
  await type('#worktree-search'),
  'ms',
  plain,
);
await end();
