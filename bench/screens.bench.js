/**
 * How fresh a device's screen is in the window, and what it costs to watch one. With a number of minutes in
 * TARVIK_BENCH_MINUTES it watches for so long, and tells how much memory has come together meanwhile.
 */
import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { WebSocketServer } from 'ws';
import { makePhone } from '../scripts/selftest/phone.js';
import { percentile, report } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const WATCHED = 10_000;
const tools = mkdtempSync(join(tmpdir(), 'tarvik-bench-tools-'));
const state = join(tools, 'state');
const folder = join(tools, 'app');
mkdirSync(folder);
writeFileSync(join(folder, 'settings.gradle'), '');
writeFileSync(join(folder, 'build.gradle'), "plugins { id 'com.android.application' }\n");
Object.assign(process.env, makePhone(tools), { XDG_RUNTIME_DIR: join(state, 'run') });
writeFileSync(join(state, 'screen'), 'moving');
writeFileSync(join(state, 'sent-R5CT10'), '');
const emulator = spawn(process.execPath, [
  'src/core/workspace/fake-tools/emulator.js',
  state,
  'emulator-5554',
  '2080x2496',
]);
process.on('exit', () => emulator.kill());

const { page, pid, end } = await openProgram({ folder });
await loadedAll(page);
const shown = (name) => page.locator('.screen-card', { hasText: name });
const show = async (name) => {
  if (!(await page.locator('.device-section').count())) await page.locator('[data-device-toggle]').click();
  const card = shown(name);
  await sleep(1_000);
  if (!(await card.count())) {
    await page.locator('[data-device-add]').click();
    await page.locator('[data-pick]', { hasText: name }).getByRole('button').click();
  }
  await card.locator('.screen:visible').waitFor();
  const others = page.locator('.screen-card', { hasNotText: name });
  while (await others.count()) await others.first().locator('[data-device-close]').click();
};

/** Every picture as it is drawn: when, how large, and the number that the phone paints into it. */
const watch = (ms) =>
  page.evaluate(async (ms) => {
    const stage = document.querySelector('.stage');
    const drawn = [];
    const look = () => {
      const at = performance.timeOrigin + performance.now();
      const canvas = document.querySelector('.screen:not([hidden])');
      const lag = Number(stage.dataset.lag);
      const context = lag ? null : canvas.getContext('2d');
      const marks = context?.getImageData(0, 9, 360, 1).data;
      const number = marks && [0, 1, 2, 3, 4, 5].reduce((sum, bit) => sum * 2 + (marks[(115 + bit * 26) * 4] < 120), 0);
      drawn.push({ at, number, lag, width: canvas.width, height: canvas.height });
    };
    const observer = new MutationObserver(look);
    observer.observe(stage, { attributeFilter: ['data-frames'] });
    await new Promise((done) => setTimeout(done, ms));
    observer.disconnect();
    return drawn;
  }, ms);

/** How often a second a page can be sent so many bytes, when each waits for the answer to the one before. */
async function bareSocket(size) {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1', perMessageDeflate: false });
  const bytes = Buffer.alloc(size, 1);
  let heard = 0;
  server.on('connection', (socket) => {
    socket.send(bytes);
    socket.on('message', () => (heard++, socket.send(bytes)));
  });
  const empty = await page.context().newPage();
  await empty.evaluate((port) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}`);
    socket.binaryType = 'arraybuffer';
    socket.onmessage = () => socket.send('');
  }, server.address().port);
  await sleep(1_000);
  heard = 0;
  await sleep(3_000);
  await empty.close();
  server.close();
  return heard / 3;
}

await show('Pixel 9');
await sleep(2_000);
const drawn = await watch(WATCHED);
const sent = readFileSync(join(state, 'sent-R5CT10'), 'utf8')
  .trim()
  .split('\n')
  .map((line) => line.split(' ').map(Number));
const lags = drawn.flatMap(({ at, number }) => {
  const written = sent.findLast(([each, when]) => each === number && when <= at);
  return written ? [at - written[1]] : [];
});
report('Phone, pictures drawn', drawn.length / (WATCHED / 1000), 'a second');
report('Phone, from adb to the canvas, 95th percentile', percentile(lags, 0.95), 'ms');
report('Phone, from adb to the canvas, median', percentile(lags, 0.5), 'ms');

// As many pixels as are ever asked for.
const session = await page.context().newCDPSession(page);
const metrics = { width: 1700, height: 960, deviceScaleFactor: 2, mobile: false };
await session.send('Emulation.setDeviceMetricsOverride', metrics);
await show('Tablet');
await sleep(2_000);
const frames = await watch(WATCHED);
const { width, height } = frames.at(-1);
report(`Emulator, pictures of ${width} x ${height}`, frames.length / (WATCHED / 1000), 'a second', {
  tool: 'the same bytes on a bare socket, one after the other',
  value: await bareSocket(width * height * 3),
});
const late = frames.map(({ lag }) => lag);
report('Emulator, from its screen to the page, 95th percentile', percentile(late, 0.95), 'ms');

const minutes = Number(process.env.TARVIK_BENCH_MINUTES ?? 0);
if (minutes > 0) {
  await page.locator('[data-device-add]').click();
  await page.locator('[data-pick]', { hasText: 'Pixel 9' }).getByRole('button').click();
  const browser = await page.context().browser().newBrowserCDPSession();
  const rows = () =>
    execFileSync('ps', ['-eo', 'pid=,ppid=,rss=,args='], { encoding: 'utf8' })
      .split('\n')
      .map((line) => /(\d+)\s+(\d+)\s+(\d+)\s+(.*)/.exec(line)?.slice(1) ?? []);
  const megabytes = async () => {
    const all = rows();
    const host = all.find(([, parent, , args]) => Number(parent) === pid && args.includes('emulator-host'));
    const main = all.find(([id]) => Number(id) === pid);
    await session.send('HeapProfiler.collectGarbage');
    const { usedSize } = await session.send('Runtime.getHeapUsage');
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
    // What a page draws may be kept in its own process or in that of the graphics card.
    const largest = (kind) =>
      Math.max(
        ...processInfo.filter(({ type }) => type === kind).map(({ id }) => all.find(([pid]) => Number(pid) === id)[2]),
      );
    return {
      main: main[2] / 1024,
      host: host[2] / 1024,
      'page, its objects': usedSize / 2 ** 20,
      'page, its process': largest('renderer') / 1024,
      'page, the graphics process': largest('GPU') / 1024,
    };
  };
  await sleep(60_000);
  const before = await megabytes();
  for (let minute = 0; minute < minutes; minute++) {
    await sleep(60_000);
    if (minute % 5 === 4) console.log(`after ${minute + 1} minutes:`, JSON.stringify(await megabytes()));
  }
  const after = await megabytes();
  for (const part of Object.keys(after)) {
    report(`Grown in ${minutes} minutes, ${part}`, after[part] - before[part], 'MB');
    report(`Held then, ${part}`, after[part], 'MB');
  }
}
await end();
emulator.kill();
rmSync(tools, { recursive: true, force: true, maxRetries: 5 });
process.exit();
