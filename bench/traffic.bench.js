/** Whether the window stays quick beside an app that talks without a pause, and how soon a large answer can be read. */
import { mkdtempSync } from 'node:fs';
import http from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { report } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const RATE = 200;
const SECONDS = 30;

const rows = Array.from({ length: 30_000 }, (_, id) => ({
  id,
  name: `Boat ${id}`,
  berth: { pier: id % 9, free: id % 2 === 0 },
  tags: ['sail', 'harbour', 'guest'],
  note: 'A second line says what the first one left out, and goes on for a while.',
}));
const large = JSON.stringify(rows);
const server = http
  .createServer((request, response) => {
    response.setHeader('content-type', 'application/json');
    response.end(request.url === '/large' ? large : '{"on":true}');
  })
  .listen(0, '127.0.0.1');
await new Promise((resolve) => server.once('listening', resolve));
const base = `http://127.0.0.1:${server.address().port}`;

const { page, end } = await openProgram({ folder: mkdtempSync(join(tmpdir(), 'tarvik-bench-')) });
await loadedAll(page);
await page.locator('.stripe-button[title="Proxy (Beta)"]').click();
await page.locator('.proxy .start').click();
await page.locator('[data-proxy-empty="waiting"]').waitFor();

// The page itself asks for each request: what that costs it is in the figure too.
const tasks = await page.evaluate(
  async ([base, rate, seconds]) => {
    const tasks = [];
    const watch = new PerformanceObserver((list) => tasks.push(...list.getEntries().map(({ duration }) => duration)));
    watch.observe({ entryTypes: ['longtask'] });
    const began = performance.now();
    let sent = 0;
    while (sent < rate * seconds) {
      const due = ((performance.now() - began) / 1_000) * rate;
      for (; sent < due; sent++) {
        void tarvik.proxy.send({ method: 'GET', url: `${base}/boats/${sent}`, headers: [], body: null });
      }
      await new Promise((next) => setTimeout(next, 5));
    }
    await new Promise((next) => setTimeout(next, 1_000));
    watch.disconnect();
    return tasks;
  },
  [base, RATE, SECONDS],
);
report(`${RATE} requests a second for ${SECONDS} s, tasks of the page above 50 ms`, tasks.length, 'tasks');
if (tasks.length > 0) report('  the longest', Math.max(...tasks), 'ms');

await page.evaluate((url) => tarvik.proxy.send({ method: 'GET', url, headers: [], body: null }), `${base}/boats/last`);
await page.evaluate((url) => tarvik.proxy.send({ method: 'GET', url, headers: [], body: null }), `${base}/large`);
const row = (path) => page.locator('.flows .row', { has: page.getByText(path, { exact: true }) });
await row('/large').locator('.tone-ok').waitFor();
// The first text of all brings the editor along.
await row('/boats/last').click();
await page.locator('.side .view-line', { hasText: '"on"' }).waitFor();
const shown = await row('/large').evaluate(async (row) => {
  const began = performance.now();
  row.click();
  const isThere = () => document.querySelector('.side .view-lines')?.textContent.includes('Boat');
  while (!isThere()) await new Promise((next) => requestAnimationFrame(next));
  await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  return performance.now() - began;
});
const plain = await page.evaluate((text) => {
  const began = performance.now();
  JSON.stringify(JSON.parse(text), null, 2);
  return performance.now() - began;
}, large);
const size = (large.length / 1_000_000).toFixed(1);
report(`a JSON answer of ${size} MB, from the click to its text`, shown, 'ms', { tool: 'set alone', value: plain });

await end();
server.close();
