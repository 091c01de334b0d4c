/** Typing in files of 4 MB of every kind, with pauses: what the editor does in a pause holds up the next key. */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { report } from './figures.js';
import { openProgram, typedKeys } from './program.js';

const SIZE = 4_000_000;
const KINDS = {
  'data.json': (at) => `  "key${at}": { "name": "berth ${at}", "free": [${at}, null, true] },`,
  'style.css': (at) => `.berth${at} > a:hover { color: #12${at % 10}456; margin: ${at}px; }`,
  'page.html': (at) => `<section id="s${at}"><p class="berth">Berth ${at}</p></section>`,
  'words.md': (at) => `- **Berth ${at}** is free, see [the list](list.md#${at}).`,
  'code.ts': (at) => `export const berth${at} = (value: number) => value * ${at}; // free`,
  'code.kt': (at) => `fun berth${at}(value: Int): Int = value * ${at} // free`,
  'main.py': (at) => `def berth${at}(value): return value * ${at}  # free`,
  'page.xml': (at) => `<berth id="${at}"><free>true</free></berth>`,
  'one-line.json': (at) => `"key${at}": { "name": "berth ${at}" },`,
};

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-bench-')));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
for (const [name, line] of Object.entries(KINDS)) {
  const lines = [];
  for (let size = 0, at = 0; size < SIZE; at++) size += lines.push(line(at)) && lines.at(-1).length + 1;
  const text = lines.join(name.startsWith('one-line') ? ' ' : '\n');
  writeFileSync(join(folder, name), name.endsWith('.json') ? `{\n${text}\n"end": 0 }` : text);
}

const { page, end } = await openProgram({ folder });
// One also writes into the Markdown file.
await page.evaluate(() => localStorage.setItem('tarvik.markdownFileMode', 'edit'));
await page.reload();
await page.locator('.stripe-button[title="Project"]').click();
for (const name of Object.keys(KINDS)) {
  await page.locator('.tree-root .row', { hasText: name }).click();
  await page.locator('.tab.active', { hasText: name }).waitFor();
  await page.locator('.slot:not(.hidden) .view-line').first().click();
  await page.evaluate(() => {
    globalThis.longest = 0;
    globalThis.tasks?.disconnect();
    globalThis.tasks = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) globalThis.longest = Math.max(globalThis.longest, duration);
    });
    globalThis.tasks.observe({ type: 'longtask' });
  });
  const keys = await typedKeys(page, 'berths ', 900);
  report(`${name}: a key to its letter drawn, at most`, Math.max(...keys), 'ms');
  report(`${name}: the page stands still for`, await page.evaluate(() => globalThis.longest), 'ms');
}
await end();
