/** Dragging with 16 panes and 160 shells on screen: what the page works for one frame, in time of its processor. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { percentile, report } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const { page, root, end } = await openProgram();
const project = join(root, 'harbor');
mkdirSync(project);

const loaded = page.waitForEvent('load');
await page.evaluate(async (project) => {
  const ids = [];
  for (let count = 0; count < 160; count++) ids.push((await tarvik.terminal.create(project, `sh ${count}`)).session.id);
  const four = (make) => [0, 1, 2, 3].map(make);
  const row = (at) => ({ type: 'split', direction: 'row', children: four((column) => pane(at * 4 + column)) });
  const pane = (at) => ({
    type: 'group',
    items: ids.slice(at * 10, at * 10 + 10).map((id) => ({ kind: 'terminal', id })),
  });
  const tree = { type: 'split', direction: 'column', children: four(row) };
  localStorage.setItem('tarvik.layout', JSON.stringify({ sections: { [project]: { tree, at: Date.now() } } }));
  localStorage.setItem('tarvik.root.last', project);
  location.reload();
}, project);
await loaded;
await page.waitForFunction(() => document.querySelectorAll('.xterm-screen').length === 16);
if ((await page.locator('.tab').count()) !== 160) throw new Error('Not every shell has its tab.');
await loadedAll(page);

const browser = page.context().browser();

/** The work of the page's own thread, task by task, while `job` runs; a frame is one of them. */
async function tasksOf(job) {
  await browser.startTracing(page, { categories: ['toplevel', 'devtools.timeline'] });
  await job();
  const { traceEvents } = JSON.parse(await browser.stopTracing());
  const input = traceEvents.find(({ name, args }) => name === 'EventDispatch' && args.data?.type === 'pointermove');
  const own = traceEvents.filter(({ pid, tid, ph }) => pid === input.pid && tid === input.tid && ph === 'X');
  const frames = own.filter(({ name }) => name.endsWith('RunTask') && name.startsWith('ThreadController'));
  return frames.map(({ tdur }) => tdur / 1000).filter((length) => length > 1);
}

async function measure(what, selector, path) {
  const box = await page.locator(selector).first().boundingBox();
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  await page.mouse.move(x, y);
  const frames = await tasksOf(async () => {
    await page.mouse.down();
    for (let step = 0; step < 200; step++) await page.mouse.move(...path(step, x, y));
  });
  await page.mouse.up();
  report(`${what}, a frame, 95th percentile`, percentile(frames, 0.95), 'ms');
  report(`${what}, the longest frame`, percentile(frames, 1), 'ms');
}

await measure('a seam dragged', '.editor-slot .splitter.x', (step, x, y) => [x + 60 * Math.sin(step / 10), y]);
await measure('a tab dragged', '.tab.active .select', (step) => [300 + ((step * 7) % 900), 60 + ((step * 13) % 700)]);
await end();
