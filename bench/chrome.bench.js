/** A folder of 10,000 files unfolded and scrolled in the tree, and a menu of 200 build variants opened. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report, timed } from './figures.js';
import { openProgram } from './program.js';

const FILES = 10_000;
const folder = mkdtempSync(join(tmpdir(), 'tarvik-chrome-'));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
const many = join(folder, 'a-many');
mkdirSync(many);
for (let count = 0; count < FILES; count++) writeFileSync(join(many, `file-${count}.ts`), '');
mkdirSync(join(folder, 'app'));
writeFileSync(join(folder, 'settings.gradle'), "include ':app'\n");
const flavours = Array.from({ length: 100 }, (_, at) => `flavour${at} { dimension 'tier' }`).join('\n');
writeFileSync(
  join(folder, 'app/build.gradle'),
  `plugins { id 'com.android.application' }\nandroid { flavorDimensions 'tier'\nproductFlavors {\n${flavours}\n} }\n`,
);

const { page, end } = await openProgram({ folder });
await page.locator('.variant-menu .widget').waitFor();
await page.keyboard.press('Alt+1');
await page.locator('.tree-root .row').first().waitFor();

/** From a click on an element until another one is on screen, in the page's own time. */
const untilSeen = (click, seen) =>
  page.evaluate(
    ([click, seen]) =>
      new Promise((resolve) => {
        const started = performance.now();
        const button = document.querySelector(click);
        // As with a person's click; else Escape would be for the shell.
        button.focus();
        button.click();
        const look = () =>
          requestAnimationFrame(() => {
            if (!document.querySelector(seen)) return look();
            // The frame that shows it ends when the next task runs.
            const { port1, port2 } = new MessageChannel();
            port1.onmessage = () => resolve(performance.now() - started);
            port2.postMessage(null);
          });
        look();
      }),
    [click, seen],
  );

async function several(times, click, seen, close) {
  const all = [];
  for (let time = 0; time < times; time++) {
    all.push(await untilSeen(click, seen));
    await close();
    await page.waitForFunction((seen) => !document.querySelector(seen), seen);
  }
  return percentile(all, 0.5);
}

const first = '.tree-root .row';
const unfolded = await several(5, first, '.tree-root [aria-level="2"]', () => page.locator(first).first().click());
const listed = await timed(() => execFileSync('ls', ['-l', many]));
report(`a folder of ${FILES.toLocaleString('en')} files unfolds`, unfolded, 'ms', { tool: 'ls -l', value: listed });

await untilSeen(first, '.tree-root [aria-level="2"]');
const frames = await page.evaluate(async () => {
  const list = document.querySelector('.tree-root .rows');
  const lengths = [];
  let before = await new Promise(requestAnimationFrame);
  for (let frame = 0; frame < 300; frame++) {
    list.scrollTop += 400;
    const now = await new Promise(requestAnimationFrame);
    lengths.push(now - before);
    before = now;
  }
  return lengths;
});
report('scrolled through, between frames, 95th percentile', percentile(frames, 0.95), 'ms');
report('scrolled through, the longest time between frames', percentile(frames, 1), 'ms');

const menu = await several(20, '.variant-menu .widget', '.variant-menu .row', () => page.keyboard.press('Escape'));
report('the menu of 200 variants opens', menu, 'ms');
const panes = await several(20, '.layout-menu .icon-button', '.layout-menu .choice', () =>
  page.keyboard.press('Escape'),
);
report('the layout menu opens', panes, 'ms');
await end();
