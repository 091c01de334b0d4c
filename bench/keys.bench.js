/** From a key to what it opens, and how the page bears a search that finds as much as there is. */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report } from './figures.js';
import { openProgram } from './program.js';

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'many-matches-')));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
for (let file = 0; file < 50; file++) {
  const lines = Array.from({ length: 500 }, (_, line) => `const widescan${line} = wide(${file});`);
  writeFileSync(join(folder, `wide${file}.js`), lines.join('\n'));
}

const { page, end } = await openProgram({ folder });
await page.locator('.tab').waitFor();

/** Presses a key again and again; answers how long the page took each time until `there` stands in it. */
const pressed = (key, there) =>
  page.evaluate(
    async ([key, there]) => {
      const frame = () => new Promise(requestAnimationFrame);
      const send = (key) =>
        document.dispatchEvent(new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true }));
      const times = [];
      for (let round = 0; round < 60; round++) {
        await frame();
        const started = performance.now();
        send(key);
        while (!document.querySelector(there)) await Promise.resolve();
        // Reading a size makes the browser lay out what the next frame shows.
        document.querySelector(there).getBoundingClientRect();
        times.push(performance.now() - started);
        send({ code: 'Escape', key: 'Escape' });
        while (document.querySelector('.dialog')) await frame();
      }
      return times.slice(10);
    },
    [key, there],
  );
const aFrame = { tool: 'one frame', value: 1000 / 60 };
const held = { ctrlKey: true, shiftKey: true };
const simple = await pressed({ code: 'ArrowLeft', key: 'ArrowLeft', altKey: true, ...held }, 'body');
const palette = await pressed({ code: 'KeyA', key: 'A', ...held }, '.dialog .result');
for (const [what, share] of Object.entries({ median: 0.5, '95th percentile': 0.95 })) {
  report(`key press to its action done, ${what}`, percentile(simple, share), 'ms', aFrame);
  report(`key press to the list of actions laid out, ${what}`, percentile(palette, share), 'ms', aFrame);
}

await page.evaluate(() => {
  globalThis.frames = [];
  let last = performance.now();
  requestAnimationFrame(function next(now) {
    frames.push(now - last);
    last = now;
    requestAnimationFrame(next);
  });
});
const gaps = () => page.evaluate(() => frames.splice(0));

// The tool window, with the search as it is: every letter asks for more than the search ever answers.
await page.keyboard.press('Control+Shift+F');
await page.keyboard.press('Control+Enter');
const summary = page.locator('.find .summary');
await page.locator('.find input').first().focus();
await gaps();
await page.keyboard.type('widescan', { delay: 120 });
await summary.filter({ hasText: 'limited' }).waitFor();
report('longest gap between frames while a word is typed that stands everywhere', Math.max(...(await gaps())), 'ms');
await page.locator('.find .toggle').first().click();
await summary.filter({ hasText: 'limited' }).waitFor();
await page.waitForTimeout(500);
report('longest gap while another search replaces 20,000 matches', Math.max(...(await gaps())), 'ms');

// More than the search answers today: what the list alone can bear.
await page.evaluate(() => {
  const text = '  const widescan = wide(1); // and what else may stand on such a line';
  const match = (line) => ({ line: line + 1, column: 9, length: 8, text, start: 8 });
  const matches = Array.from({ length: 1000 }, (_, line) => match(line));
  const results = Array.from({ length: 50 }, (_, at) => {
    const name = `wide${at}.js`;
    return { path: `/wide/${name}`, relative: name, name, matches };
  });
  const counts = { fileCount: 50, matchCount: 50_000, filesScanned: 50, truncated: false, elapsedMs: 1 };
  const answer = JSON.stringify({ results, ...counts });
  tarvik.searchText = async () => answer;
});
await page.locator('.find input').first().fill('widescan = wide');
await summary.filter({ hasText: '50000' }).waitFor();

/** Scrolls through the list, or only turns the wheel over a place where nothing scrolls. */
async function scroll(moves) {
  await page.waitForTimeout(300);
  await gaps();
  const rows = await page.evaluate(async (moves) => {
    const list = document.querySelector('.find .results');
    const started = performance.now();
    let most = 0;
    while (performance.now() - started < 5_000) {
      if (moves) list.scrollTop += 180;
      await new Promise(requestAnimationFrame);
      most = Math.max(most, list.querySelectorAll('.match, .file').length);
    }
    return most;
  }, moves);
  const times = await gaps();
  return { rows, dropped: times.reduce((sum, gap) => sum + Math.max(0, Math.round(gap / (1000 / 60)) - 1), 0) };
}
const still = await scroll(false);
const moved = await scroll(true);
report('frames dropped while the page rests for 5 s', still.dropped, 'frames');
report('frames dropped while 50,000 matches scroll for 5 s', moved.dropped, 'frames');
report('rows in the page meanwhile, at most', moved.rows, 'rows');
await end();
