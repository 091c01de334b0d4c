/** The commit window on a bad day: hundreds of changes, thousands of new files, one file changed everywhere. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report, timed } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const root = realpathSync(mkdtempSync(join(tmpdir(), 'many-changes-')));
process.on('exit', () => rmSync(root, { recursive: true, force: true }));
const git = (...args) =>
  execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.test', ...args], { cwd: root });
const write = (name, text) => writeFileSync(join(root, name), text);

const CHANGED = 500;
const NEW = 10_000;
const lines = Array.from({ length: 10_000 }, (_, at) => `const value${at} = ${at};`);
git('init', '-q', '-b', 'main');
for (const folder of ['changed', 'new']) mkdirSync(join(root, folder));
for (let at = 0; at < CHANGED; at++) write(`changed/file${at}.txt`, 'before\n');
write('long.ts', lines.join('\n'));
git('add', '--all');
git('commit', '-q', '-m', 'Before');
for (let at = 0; at < CHANGED; at++) write(`changed/file${at}.txt`, 'after\n');
write('long.ts', lines.map((line, at) => (at % 20 === 0 ? `${line} // changed` : line)).join('\n'));

const { page, end } = await openProgram({ folder: root });
await page.getByTitle('Commit', { exact: true }).click();
await page.locator('.change .open[title="long.ts"]').waitFor();
await loadedAll(page);

/**
 * Milliseconds from a click until the frame that shows its result. Both functions run in the page, for the test's
 * driver looks only every now and then.
 */
const clicked = (find, isDone) =>
  page.evaluate(`(async () => {
    const frame = () => new Promise(requestAnimationFrame);
    const started = performance.now();
    (${find})().click();
    while (!(${isDone})()) await frame();
    await frame();
    return performance.now() - started;
  })()`);

const ticks = [];
for (let at = 0; at < 10; at++) {
  await page.evaluate((count) => (globalThis.count = count), at + 1);
  ticks.push(
    await clicked(
      () => document.querySelector('.changes [type=checkbox]:not(:checked)'),
      () => document.querySelector('.changes h3').textContent.includes(`(${globalThis.count})`),
    ),
  );
}
report(`a ticked box among ${CHANGED} changes, 95th percentile`, percentile(ticks, 0.95), 'ms');

const opening = await clicked(
  () => document.querySelector('.change .open[title="long.ts"]'),
  () => document.querySelector('.diff .tarvik-diff-arrow'),
);
report('a diff of 10,000 lines with 500 changes opens', opening, 'ms');

const steps = [];
for (let at = 0; at < 20; at++) {
  await page.evaluate(() => (globalThis.count = document.querySelector('.diff .counter').textContent));
  steps.push(
    await clicked(
      () => document.querySelector('.diff [title^="Next Change"]'),
      () => document.querySelector('.diff .counter').textContent !== globalThis.count,
    ),
  );
}
report('from one of its changes to the next, 95th percentile', percentile(steps, 0.95), 'ms');

const memory = () => page.evaluate(() => performance.memory.usedJSHeapSize / 2 ** 20);
const before = await memory();
for (let at = 0; at < NEW; at++) write(`new/file${at}.txt`, 'new\n');
const shown = await timed(async () => {
  await page.getByTitle('Refresh status').click();
  await page.locator('.changes h3', { hasText: `(${NEW})` }).waitFor();
});
report(`${NEW.toLocaleString('en')} unversioned files show`, shown, 'ms');
report('and take', (await memory()) - before, 'MB');
await end();
