/** The find bar in a file of one long line, as bundlers and databases write them. */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report } from './figures.js';
import { openProgram } from './program.js';

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-bench-')));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
const path = join(folder, 'bundle.js');
const part = (at) => `function f${at}(e,t){return e.value===t?${at}:f${at + 1}(e,t)}`;
writeFileSync(path, Array.from({ length: 78_000 }, (_, at) => part(at)).join(''));

const { page, end } = await openProgram();
await page.locator('.welcome').waitFor();
await page.evaluate(
  ([folder, path]) => {
    const tree = { type: 'group', id: 'pane', items: [{ kind: 'file', id: path }], activeId: path };
    localStorage.setItem('tarvik.root.last', folder);
    localStorage.setItem('tarvik.layout', JSON.stringify({ sections: { [folder]: { tree, at: 1 } } }));
  },
  [folder, path],
);
await page.reload();
await page.locator('.view-line', { hasText: 'function' }).first().click();
await page.keyboard.press('Control+f');
const field = page.locator('.find-bar .find-field').locator('input, textarea').first();
await field.waitFor();

/** How long the window stands still at most, from a query until its matches are counted and drawn. */
const searched = async (query) => {
  const held = page.evaluate(async () => {
    const summary = () => document.querySelector('.find-bar .count')?.textContent;
    const before = summary();
    let longest = 0;
    for (let last = performance.now(), after = 0; after < 3;) {
      await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
      if (summary() !== before) after++;
    }
    return longest;
  });
  await field.fill(query);
  return held;
};
const times = [];
for (const query of ['value', 'e', 'return', 'f7', 't']) times.push(await searched(query));
report('a query in one line of 4 MB holds the window for, median', percentile(times, 0.5), 'ms');
report('a query in one line of 4 MB holds the window for, at most', Math.max(...times), 'ms');
await end();
process.exit();
