/** The editor on a large file, on many files, and behind a checkout that changes thousands. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report, timed } from './figures.js';
import { openProgram, typedKeys } from './program.js';

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-bench-')));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
const git = (...args) =>
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', '-c', 'gc.auto=0', ...args], { cwd: folder });
const source = (mark, lines) =>
  Array.from(
    { length: lines },
    (_, at) => `export const ${mark}${at} = (value: number) => value * ${at}; // ${mark}\n`,
  );

writeFileSync(join(folder, 'large.ts'), source('large', 75_000).join(''));
const open = Array.from({ length: 50 }, (_, at) => join(folder, `open${at}.ts`));
open.forEach((file, at) => writeFileSync(file, source(`file${at}x`, 400).join('')));
git('init', '-q', '-b', 'one');
git('add', '.');
git('commit', '-qm', 'one');

// Half of the open files change on the other branch, among thousands that nobody looks at.
const MANY = 5_000;
const moved = open.filter((_, at) => at % 2 === 0);
mkdirSync(join(folder, 'many'));
const writeMany = (mark) => {
  for (let at = 0; at < MANY - moved.length; at++) writeFileSync(join(folder, 'many', `${at}.txt`), `${mark}${at}\n`);
};
writeMany('a');
git('add', '.');
git('commit', '-qm', 'many');
git('checkout', '-q', '-b', 'two');
writeMany('b');
moved.forEach((file, at) => writeFileSync(file, source(`moved${at * 2}x`, 400).join('')));
git('commit', '-qam', 'two');
git('checkout', '-q', 'one');

const { page, end } = await openProgram();
await page.locator('.welcome').waitFor();
const items = open.map((id) => ({ kind: 'file', id }));
const tree = { type: 'group', id: 'pane', items, activeId: open[0] };
await page.evaluate(
  ([folder, tree]) => {
    localStorage.setItem('tarvik.root.last', folder);
    localStorage.setItem('tarvik.layout', JSON.stringify({ sections: { [folder]: { tree, at: 1 } } }));
  },
  [folder, tree],
);
await page.reload();
await page.locator('.view-line', { hasText: 'file0x0' }).waitFor();
await page.locator('.stripe-button[title="Project"]').click();
await page.locator('.tree-root .row', { hasText: 'large.ts' }).waitFor();
await page.evaluate(() => {
  // Until after a frame, when all that it draws is there.
  const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  /** Clicks, and answers how long it took until a text stood in the editor. */
  globalThis.clickUntil = async (element, text) => {
    await frame();
    const started = performance.now();
    element.click();
    while (!document.querySelector('.slot:not(.hidden) .view-lines')?.textContent.includes(text)) await frame();
    return performance.now() - started;
  };
});

const largeFile = await page.evaluate(() => {
  const row = [...document.querySelectorAll('.tree-root .row')].find((row) => row.textContent.includes('large.ts'));
  return clickUntil(row, 'large0');
});
report('a source file of 5 MB, from click to text', largeFile, 'ms');

await page.locator('.slot:not(.hidden) .view-line').first().click();
const keys = await typedKeys(page, 'const typed = 12345; '.repeat(10), 30);
const aFrame = { tool: 'one frame', value: 1000 / 60 };
report('a key to its letter drawn there, median', percentile(keys, 0.5), 'ms', aFrame);
report('a key to its letter drawn there, 95th percentile', percentile(keys, 0.95), 'ms', aFrame);

const switches = await page.evaluate(async () => {
  const times = [];
  for (let round = 0; round < 3; round++) {
    for (let at = 0; at < 20; at++) {
      const tab = document.querySelectorAll('.tab .select')[at];
      const time = await clickUntil(tab, `file${at}x`);
      // The first time a file is shown its text is made.
      if (round > 0) times.push(time);
    }
  }
  return times;
});
report('from one of 20 open files to the next, median', percentile(switches, 0.5), 'ms', aFrame);
report('from one of 20 open files to the next, 95th percentile', percentile(switches, 0.95), 'ms', aFrame);

await page.locator('.tab .select').first().click();
const followed = [];
for (let round = 0; round < 10; round++) {
  const shown = page.evaluate(
    (text) =>
      new Promise((resolve) => {
        const look = () =>
          document.querySelector('.slot:not(.hidden) .view-lines').textContent.includes(text)
            ? resolve(Date.now())
            : requestAnimationFrame(look);
        look();
      }),
    `outside${round}`,
  );
  await page.evaluate(() => 0);
  const written = Date.now();
  writeFileSync(open[0], `// outside${round}\n${source('file0x', 400).join('')}`);
  followed.push((await shown) - written);
}
report('from a write outside until it shows, median', percentile(followed, 0.5), 'ms');
git('checkout', '-q', '--', '.');
await page.waitForTimeout(1_000);

await page.evaluate(() => {
  globalThis.reads = 0;
  const { readFile } = tarvik;
  tarvik.readFile = (...args) => {
    reads += 1;
    return readFile(...args);
  };
});
const shown = page.locator('.view-line', { hasText: 'moved0x0' }).first();
const checkout = await timed(() => git('checkout', '-q', 'two'));
const text = checkout + (await timed(() => shown.waitFor()));
report('a checkout that changes 5,000 files, until the open one shows it', text, 'ms', {
  tool: 'git',
  value: checkout,
});
await page.waitForTimeout(2_000);
report(`open files read again, of 50 with ${moved.length} changed`, await page.evaluate(() => reads), 'files');
await end();
