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
await page.locator('.tab').first().waitFor();
for (const autosave of ['on', 'off']) {
  await page.evaluate((autosave) => localStorage.setItem('tarvik.autosave', autosave), autosave);
  await page.reload();
  await page.locator('.tab').first().waitFor();
  await page.keyboard.press('Control+Shift+N');
  await page.keyboard.type('long.txt');
  await page.getByRole('option', { name: 'long.txt' }).first().waitFor();
  await page.keyboard.press('Enter');
  await page.locator('.view-line', { hasText: 'request 0' }).first().click();
  const held = await page.evaluate(async (letters) => {
    const times = [];
    for (let letter = 0; letter < letters; letter++) {
      const started = performance.now();
      document.execCommand('insertText', false, 'x');
      // Whatever else the page does before it can take the next one counts as well.
      await new Promise((resolve) => setTimeout(resolve));
      times.push(performance.now() - started);
      // Now and then one stops to think: then the text is read, kept and saved.
      await new Promise((resolve) => setTimeout(resolve, letter % 50 === 49 ? 2_500 : 60));
    }
    return times;
  }, LETTERS);
  report(`a letter in 20 MB, autosave ${autosave}, median`, percentile(held, 0.5), 'ms');
  report(`a letter in 20 MB, autosave ${autosave}, longest`, Math.max(...held), 'ms');
  const gaps = await page.evaluate(async () => {
    const gaps = [];
    let last = performance.now();
    const until = last + 8_000;
    for (let at = 0; last < until; at++) {
      if (at % 30 === 0) document.execCommand('insertText', false, 'y');
      await new Promise((resolve) => setTimeout(resolve, 10));
      gaps.push(performance.now() - last - 10);
      last = performance.now();
    }
    return gaps;
  });
  report(`the page held up while one types there, autosave ${autosave}, longest`, Math.max(...gaps), 'ms');
}
await end();
process.exit();
