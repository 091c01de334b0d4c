/** How long a click takes to lead a phone to the proxy, and how long it takes to quit beside an adb that is silent. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { makePhone } from '../scripts/selftest/phone.js';
import { percentile, report, timed } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const CLICKS = 15;
const tools = mkdtempSync(join(tmpdir(), 'tarvik-bench-tools-'));
const state = join(tools, 'state');
Object.assign(process.env, makePhone(tools));

const { page, end } = await openProgram({ folder: tools });
await page.locator('.stripe-button[title="Proxy (Beta)"]').click();
const chip = page.locator('.chip', { hasText: 'Pixel 9' });
await chip.waitFor();
await loadedAll(page);
// Without a device: the clicks are what is measured.
await page.evaluate(() => globalThis.tarvik.proxy.start([]));
await page.locator('.chip.on').first().waitFor({ state: 'detached' });

/** From the press to the status that says that it is led here; the calls to adb between them. */
const click = () =>
  page.evaluate(async () => {
    const button = [...document.querySelectorAll('.chip')].find((one) => one.textContent.includes('Pixel 9'));
    const changed = new Promise((resolve) => globalThis.tarvik.proxy.onStatus(resolve));
    const started = performance.now();
    button.querySelector('.device').click();
    await changed;
    return performance.now() - started;
  });
const isCallOfClick = (line) => /-s R5CT10 (shell settings|reverse tcp|shell su)/.test(line);

const clicks = [];
const plain = [];
for (let count = 0; count < CLICKS; count++) {
  writeFileSync(join(state, 'calls'), '');
  clicks.push(await click());
  const calls = readFileSync(join(state, 'calls'), 'utf8').trim().split('\n').filter(isCallOfClick);
  const adb = join(tools, 'platform-tools/adb');
  plain.push(
    await timed(() => {
      for (const call of calls) {
        try {
          execFileSync(adb, call.split(' ').slice(1), { stdio: 'ignore' });
        } catch {
          // Most phones let nobody be root.
        }
      }
    }),
  );
  await page.locator('.chip.on').waitFor();
  await click();
  await page.locator('.chip.on').waitFor({ state: 'detached' });
}
const middle = (times) => percentile(times, 0.5);
report('a click leads a phone here', middle(clicks), 'ms', { tool: 'the same calls of adb', value: middle(plain) });

await click();
writeFileSync(join(state, 'adb.hangs'), '');
report('quitting beside a silent adb', (await timed(end)) / 1_000, 's');
rmSync(tools, { recursive: true, force: true, maxRetries: 5 });
