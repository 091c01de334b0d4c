/** How fast the page and the main process talk, beside a bare WebSocket that sends back the same. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { WebSocketServer } from 'ws';
import { percentile, report } from './figures.js';
import { openProgram } from './program.js';

const FIVE_MB = 'x'.repeat(5_000_000);

const { page, root, end } = await openProgram();
const file = join(root, 'large.txt');
writeFileSync(file, FIVE_MB);

const echo = new WebSocketServer({ port: 0, host: '127.0.0.1' });
echo.on('connection', (socket) =>
  socket.on('message', (message) => socket.send(String(message) === 'large' ? FIVE_MB : String(message))),
);
const bare = await page.context().newPage();
await bare.evaluate(async (port) => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}`);
  await new Promise((resolve) => (socket.onopen = resolve));
  const waiting = [];
  socket.onmessage = ({ data }) => waiting.shift()(data);
  const ask = (what) => {
    socket.send(what);
    return new Promise((resolve) => waiting.push(resolve));
  };
  globalThis.small = () => ask('small');
  globalThis.large = () => ask('large');
}, echo.address().port);
await page.evaluate((file) => {
  globalThis.small = () => tarvik.tourAllowed();
  globalThis.large = async () => (await tarvik.readFile(file, true)).content;
}, file);

/** Runs on the page that is in front: others get less of the processor. */
async function both(measure) {
  const times = [];
  for (const subject of [page, bare]) {
    await subject.bringToFront();
    times.push(await subject.evaluate(measure));
  }
  return times;
}

const oneByOne = await both(async () => {
  const times = [];
  for (let count = 0; count < 10_000; count++) {
    const started = performance.now();
    await small();
    times.push(performance.now() - started);
  }
  return times;
});
const [ours, theirs] = oneByOne.map((times) => percentile(times, 0.95));
report('a small request, 95th percentile of 10,000', ours, 'ms', { tool: 'bare socket', value: theirs });

const atOnce = await both(async () => {
  const started = performance.now();
  await Promise.all(Array.from({ length: 1_000 }, () => small()));
  return performance.now() - started;
});
report('1,000 requests at once', atOnce[0], 'ms', { tool: 'bare socket', value: atOnce[1] });

const large = await both(async () => {
  const times = [];
  for (let round = 0; round < 9; round++) {
    const started = performance.now();
    if ((await large()).length !== 5_000_000) throw new Error('The answer is not whole.');
    times.push(performance.now() - started);
  }
  return times.sort((a, b) => a - b)[4];
});
report('an answer of 5 MB, read from a file', large[0], 'ms', { tool: 'bare socket', value: large[1] });

echo.close();
await end();
