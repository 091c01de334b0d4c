/** What a rule's script adds to a request, and how soon the form tells which of 3,000 requests a pattern meets. */
import { mkdtempSync } from 'node:fs';
import http from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { percentile, report } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const REQUESTS = 200;
const RECORDED = 3_000;
const TEN_STARS = '*a*b*c*d*e*f*g*h*/boats/*';

const server = http.createServer((_, response) => response.end('{"on":true}')).listen(0, '127.0.0.1');
await new Promise((resolve) => server.once('listening', resolve));
const base = `http://127.0.0.1:${server.address().port}`;
const folder = mkdtempSync(join(tmpdir(), 'tarvik-bench-'));
const { page, end } = await openProgram({ folder });
await loadedAll(page);
await page.locator('.stripe-button[title="Proxy (Beta)"]').click();
await page.locator('.proxy .start').click();
await page.locator('[data-proxy-empty="waiting"]').waitFor();

await page.evaluate(
  async ([folder, url]) => {
    const code = 'function onRequest(context, url, request) { request.headers["X-Trace"] = "1"; }';
    const rule = {
      id: 's',
      name: 'Trace',
      enabled: true,
      method: null,
      url,
      regex: false,
      action: { type: 'script', code },
    };
    await tarvik.at(folder).proxy.saveSettings({ decryptAll: true, hosts: [], rules: [rule] });
  },
  [folder, '*/scripted'],
);

/** As the engine itself measured them, one after the other. */
const durations = (path) =>
  page.evaluate(
    async ([url, count]) => {
      const times = [];
      for (let sent = 0; sent < count; sent++) {
        const { id } = await tarvik.proxy.send({ method: 'GET', url, headers: [], body: null });
        let row;
        do row = (await tarvik.proxy.detail(id)).summary;
        while (row.state === 'pending');
        times.push(row.durationMs);
      }
      return times.sort((a, b) => a - b);
    },
    [base + path, REQUESTS],
  );
await durations('/scripted');
const [plain, scripted] = [await durations('/plain'), await durations('/scripted')];
report('a request with a script on it, half of them', percentile(scripted, 0.5), 'ms', {
  tool: 'without',
  value: percentile(plain, 0.5),
});

await page.evaluate(
  async ([url, count]) => {
    for (let sent = 0; sent < count; sent++)
      await tarvik.proxy.send({ method: 'GET', url: `${url}/abcdefgh/boats/${sent}`, headers: [], body: null });
  },
  [base, RECORDED],
);
await page.getByRole('button', { name: 'Rules', exact: true }).click();
await page.locator('.rule').click();
const field = page.getByRole('textbox', { name: 'URL' });
await field.fill(`${TEN_STARS}1`);
await page.getByText(/^Matches \d+ recorded/).waitFor();
const shown = await field.evaluate(async (field, pattern) => {
  const times = [];
  for (let key = 0; key < 50; key++) {
    const text = () => document.querySelector('.matches')?.textContent;
    const before = text();
    const began = performance.now();
    field.value = pattern + (key % 9);
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    while (text() === before) await new Promise((next) => setTimeout(next));
    times.push(performance.now() - began);
  }
  return times.sort((a, b) => a - b);
}, TEN_STARS);
report(`a key in a pattern with ten "*" over ${RECORDED} requests, 19 of 20`, percentile(shown, 0.95), 'ms');

await end();
server.close();
