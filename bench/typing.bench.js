/** Typing in a text of 20 MB without a pause: what is typed is kept meanwhile, and nobody is to feel it. */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report } from './figures.js';
import { openProgram } from './program.js';

const LETTERS = 150;

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'typing-')));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
const line = (at) => `12:00:${at % 60} [worker-${at % 8}] request ${at} was answered with 200`;
writeFileSync(join(folder, 'long.txt'), Array.from({ length: 370_000 }, (_, at) => line(at)).join('\n'));

const { page, end } = await openProgram({ folder });
page.setDefaultTimeout(120_000);
await page.locator('.tab').first().waitFor();
await page.keyboard.press('Control+Shift+N');
await page.keyboard.type('long.txt');
await page.getByRole('option', { name: 'long.txt' }).first().waitFor();
await page.keyboard.press('Enter');
await page.locator('.monaco-editor .view-line').first().click();
const held = await page.evaluate(async (letters) => {
  const times = [];
  for (let letter = 0; letter < letters; letter++) {
    const started = performance.now();
    document.execCommand('insertText', false, 'x');
    // Whatever else the page does before it can take the next one counts as well.
    await new Promise((resolve) => setTimeout(resolve));
    times.push(performance.now() - started);
    await new Promise((resolve) => setTimeout(resolve, 60));
  }
  return times;
}, LETTERS);
report('a letter in 20 MB, median', percentile(held, 0.5), 'ms');
report('a letter in 20 MB, 95th percentile', percentile(held, 0.95), 'ms');
report('a letter in 20 MB, longest', Math.max(...held), 'ms');
await end();
process.exit();
