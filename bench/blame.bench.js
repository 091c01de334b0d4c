/** Typing in a file of 20,000 lines beside its blame column, which follows each save. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { report } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const SAVES = 10;
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'blame-')));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
const git = (...args) =>
  execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=a@b.c', ...args], { cwd: folder });
writeFileSync(
  join(folder, 'long.ts'),
  Array.from({ length: 20_000 }, (_, at) => `export const a${at} = ${at};\n`).join(''),
);
git('init', '-q');
git('add', '.');
git('commit', '-qm', 'Begin');

const { page, end } = await openProgram({ folder });
await page.locator('.tab').first().waitFor();
await page.keyboard.press('Control+Shift+N');
await page.keyboard.type('long.ts');
await page.getByRole('option', { name: 'long.ts' }).first().waitFor();
await page.keyboard.press('Enter');
await page.locator('.view-line', { hasText: 'a0' }).first().click({ button: 'right' });
await page.getByRole('menuitem', { name: 'Annotate with Git Blame' }).click();
await page.locator('.tarvik-blame', { hasText: 'Ada' }).first().waitFor();
await loadedAll(page);

/** Writes a line, and waits until the column says that it is not committed. */
async function write(lines) {
  await page.keyboard.press('End');
  await page.keyboard.type('\nword');
  await page.waitForFunction(
    (lines) =>
      [...document.querySelectorAll('.tarvik-blame')].filter(({ textContent }) => textContent.includes('Uncommitted'))
        .length === lines,
    lines,
  );
}
// With the first one the whole column grows wider.
await write(1);
await page.evaluate(() => {
  globalThis.longest = 0;
  const take = (list) => (longest = Math.max(longest, ...list.getEntries().map(({ duration }) => duration)));
  new PerformanceObserver(take).observe({ entryTypes: ['longtask'] });
});
for (let at = 0; at < SAVES; at++) await write(at + 2);
report(
  `${SAVES} saves beside the blame of 20,000 lines: the longest that one waits`,
  await page.evaluate(() => longest),
  'ms',
);
await end();
