/** How the page bears a full window: 16 panes with 160 shells on screen, 23 more sections, shells that flood unseen. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { percentile, report } from './figures.js';
import { openProgram } from './program.js';

const { page, root, end } = await openProgram();
const folder = join(root, 'work');
mkdirSync(folder);

await page.evaluate((folder) => {
  const shells = {};
  const group = (id, count) => {
    const items = Array.from({ length: count }, (_, at) => ({ kind: 'terminal', id: `${id}-${at}` }));
    for (const item of items) shells[item.id] = { cwd: folder, title: 'sh' };
    return { type: 'group', id, items, activeId: items[0].id };
  };
  const four = (make) => Array.from({ length: 4 }, (_, at) => make(at));
  const split = (id, direction, make) => ({ type: 'split', id, direction, children: four(make), sizes: [1, 1, 1, 1] });
  const tree = split('s90', 'column', (row) => split(`s9${row}`, 'row', (column) => group(`g${row * 4 + column}`, 10)));
  const sections = { [folder]: { tree, at: 100 } };
  for (let at = 1; at < 24; at++) sections[`/elsewhere/${at}`] = { tree: group(`g${100 + at}`, at > 17 ? 1 : 2), at };
  localStorage.setItem('tarvik.layout', JSON.stringify({ sections }));
  localStorage.setItem('tarvik.shells.restore', JSON.stringify(shells));
  localStorage.setItem('tarvik.root.last', folder);
}, folder);
await page.reload();
// Stored under their new names once all of them have started.
const started = () => localStorage.getItem('tarvik.shells.restore').match(/"term-/g)?.length === 160;
await page.waitForFunction(started, null, { timeout: 60_000 });
await page.waitForFunction(() => document.querySelectorAll('.xterm-rows').length === 16);
await page.waitForTimeout(1_000);

await page.evaluate(() => {
  globalThis.frames = [];
  globalThis.writes = [];
  const { setItem } = Storage.prototype;
  Storage.prototype.setItem = function (...args) {
    const started = performance.now();
    setItem.apply(this, args);
    writes.push(performance.now() - started);
  };
  let last = performance.now();
  requestAnimationFrame(function next(now) {
    frames.push(now - last);
    last = now;
    requestAnimationFrame(next);
  });
});

/** What the page's main thread has worked so far, in milliseconds, not counting what other programs took from it. */
const devtools = await page.context().newCDPSession(page);
await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
async function worked() {
  const { metrics } = await devtools.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === 'TaskDuration').value * 1000;
}

/** Moves the pointer to and fro, with or without the seam in its hand. */
async function move(seam, pressed) {
  const [x, y] = [seam.x + 2, seam.y + 30];
  await page.mouse.move(x, y);
  if (pressed) await page.mouse.down();
  await page.evaluate(() => (frames.length = writes.length = 0));
  const before = await worked();
  for (let step = 0; step < 240; step++) await page.mouse.move(x + 50 * Math.sin(step / 12), y);
  const work = (await worked()) - before;
  const { times, during } = await page.evaluate(() => ({ times: [...frames], during: writes.length }));
  if (pressed) await page.mouse.up();
  const written = await page.evaluate(() => writes.length);
  return { times, work: work / times.length, during, after: written - during };
}
const seam = await page.locator('.editor-slot .splitter.x').first().boundingBox();
const still = await move(seam, false);
const moved = await move(seam, true);
const beside = (value) => ({ tool: 'the pointer alone', value });
report('work for a frame while a seam moves, 16 panes and 160 tabs', moved.work, 'ms', beside(still.work));
for (const [what, share] of Object.entries({ '95th percentile': 0.95, longest: 1 })) {
  report(
    `time between such frames, ${what}`,
    percentile(moved.times, share),
    'ms',
    beside(percentile(still.times, share)),
  );
}
report('storage writes while it moves', moved.during, '');
report('storage writes when it is let go', moved.after, '');

const stored = await page.evaluate(() => {
  const reset = document.querySelector('.canvas > .splitter');
  const times = Array.from({ length: 50 }, () => {
    const started = performance.now();
    reset.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
    return performance.now() - started;
  });
  return { times, plain: writes.slice(-50) };
});
report('storing a layout of 24 sections and 200 shells, 95th percentile', percentile(stored.times, 0.95), 'ms', {
  tool: 'the write alone',
  value: percentile(stored.plain, 0.95),
});

/** The share of a core that the page's main thread uses. */
async function busy() {
  const [before, started] = [await worked(), performance.now()];
  await page.waitForTimeout(5_000);
  return (((await worked()) - before) / (performance.now() - started)) * 100;
}
const idle = await busy();
await page.evaluate(async () => {
  const program = `perl -e '$|=1; while (1) { print "x\\n"; select undef, undef, undef, 0.002 }'\r`;
  for (let at = 0; at < 20; at++) {
    const { session } = await tarvik.terminal.create('/');
    tarvik.terminal.write(session.id, program);
  }
});
await page.waitForTimeout(1_000);
report('the page while 20 unseen shells print 10,000 times a second', await busy(), '% of a core', {
  tool: 'idle',
  value: idle,
});
await end();
