/** Typing in one file while a log that is open too grows: behind another tab, and in a pane beside it. */
import { spawn } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report } from './figures.js';
import { loadedAll, openProgram, typedKeys } from './program.js';

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-bench-')));
const [text, log] = ['typed.txt', 'large.log'].map((name) => join(folder, name));
writeFileSync(text, 'first\n');
const line = (at) => `12:00:${at % 60} [worker-${at % 8}] request ${at} was answered with 200\n`;
writeFileSync(log, Array.from({ length: 450_000 }, (_, at) => line(at)).join(''));
const script = `
  const { appendFileSync } = require('node:fs');
  setInterval(() => appendFileSync(process.argv[1], ('and so on '.repeat(8) + '\\n').repeat(20)), 100);`;
const writer = spawn(process.execPath, ['-e', script, log]);
process.on('exit', () => {
  writer.kill();
  rmSync(folder, { recursive: true, force: true });
});

const { page, end } = await openProgram();
await page.locator('.welcome').waitFor();
const pane = (id, ...files) => ({
  type: 'group',
  id,
  items: files.map((id) => ({ kind: 'file', id })),
  activeId: files[0],
});
const places = {
  'behind another tab': pane('one', text, log),
  'in a pane beside it': {
    type: 'split',
    id: 'both',
    direction: 'row',
    sizes: [1, 1],
    children: [pane('one', text), pane('two', log)],
  },
};
for (const [where, tree] of Object.entries(places)) {
  await page.evaluate(
    ([folder, tree]) => {
      localStorage.setItem('tarvik.root.last', folder);
      localStorage.setItem('tarvik.layout', JSON.stringify({ sections: { [folder]: { tree, at: 1 } } }));
    },
    [folder, tree],
  );
  await page.reload();
  const typed = page.locator('.slot:not(.hidden) .view-line', { hasText: 'first' });
  await typed.waitFor();
  await loadedAll(page);
  await typed.click();
  const keys = await typedKeys(page, 'one word after the other '.repeat(8), 50);
  const what = `a key to its letter drawn while a log of 25 MB grows ${where}`;
  report(`${what}, median`, percentile(keys, 0.5), 'ms');
  report(`${what}, 95th percentile`, percentile(keys, 0.95), 'ms');
}
await end();
process.exit();
