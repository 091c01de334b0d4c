/** For how long the window takes no key when others write the lines again in which one has typed, in a large file. */
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { percentile, report } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-bench-')));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
const path = join(folder, 'large.txt');
const line = (at) => `12:00:${at % 60} [worker-${at % 8}] request ${at} was answered with 200`;
writeFileSync(path, Array.from({ length: 90_000 }, (_, at) => line(at)).join('\n'));

const { page, end } = await openProgram();
await page.locator('.welcome').waitFor();
await page.evaluate(
  ([folder, path]) => {
    const tree = { type: 'group', id: 'one', items: [{ kind: 'file', id: path }], activeId: path };
    localStorage.setItem('tarvik.root.last', folder);
    localStorage.setItem('tarvik.layout', JSON.stringify({ sections: { [folder]: { tree, at: 1 } } }));
  },
  [folder, path],
);
await page.reload();
await page.locator('.view-line', { hasText: /request\s3\s/ }).click();
await loadedAll(page);
const isThere = async (text) => {
  while (!readFileSync(path, 'utf8').includes(text)) await sleep(50);
};
const write = (change) => writeFileSync(path, change(readFileSync(path, 'utf8')));

const longest = [];
for (let round = 0; round < 8; round++) {
  await page.keyboard.press('End');
  await page.keyboard.type(` typed${round}`);
  await isThere(`typed${round}`);
  await page.evaluate(() => {
    let last = performance.now();
    globalThis.longest = 0;
    setInterval(() => {
      const now = performance.now();
      globalThis.longest = Math.max(globalThis.longest, now - last);
      last = now;
    }, 5);
  });
  // The last one leaves the text as long as it was.
  for (const word of ['once', 'again', 'twice']) {
    write((text) => text.replace(/request 3 .*/, `request 3 ${word} ${round}`));
    await page.locator('.view-line', { hasText: `request 3 ${word} ${round}` }).waitFor();
    await sleep(500);
  }
  longest.push(await page.evaluate(() => globalThis.longest));
}
report('longest without a key while others write the same lines of 5 MB again', percentile(longest, 0.5), 'ms');
await end();
process.exit();
