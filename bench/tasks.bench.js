/** What a task that prints as fast as it can costs the window, and how fast its log is searched. */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { percentile, report, timed } from './figures.js';
import { loadedAll, loopDelay, openProgram, WATCH_LOOP } from './program.js';

const LINES = 1_000_000;
const LINE = 'one line of a flood: eighty characters with its end, which is what people print';
const flood = (lines) => `seq -f '${LINE.slice(0, 70)} %08.0f' ${lines}`;

const folder = mkdtempSync(join(tmpdir(), 'tarvik-flood-'));
const scripts = { flood: flood(LINES), endless: flood(1e9), some: flood(20_000) };
writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts }));
const { page, pid, end } = await openProgram({ folder, preload: WATCH_LOOP });

/** What the main process and the pages hold, in MB. */
function memory() {
  const pages = readdirSync('/proc').filter((pid) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('--type=renderer') && isOurs(Number(pid));
    } catch {
      return false;
    }
  });
  const resident = (pid) => Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))[1]) / 1024;
  return resident(pid) + pages.reduce((sum, pid) => sum + resident(pid), 0);
}

function isOurs(pid) {
  for (let at = pid; at > 1;) {
    if (at === process.pid) return true;
    at = Number(/^PPid:\s+(\d+)/m.exec(readFileSync(`/proc/${at}/status`, 'utf8'))[1]);
  }
  return false;
}

await page.click('[title="Ledgra"]');
await page.evaluate(() => {
  globalThis.batches = 0;
  globalThis.ended = () => {};
  tarvik.onTaskBatch(({ exits }) => {
    batches += 1;
    if (exits.length > 0) setTimeout(() => ended(performance.now()));
  });
  globalThis.run = async (name) => {
    const task = (await tarvik.getTasks()).find((task) => task.name === name);
    const ending = new Promise((resolve) => (ended = resolve));
    await tarvik.runTask(task.id);
    return { id: task.id, ending };
  };
  globalThis.frames = [];
  const frame = (at) => {
    if (frames.last) frames.push(at - frames.last);
    frames.last = at;
    requestAnimationFrame(frame);
  };
  requestAnimationFrame(frame);
});
await loadedAll(page);

const before = memory();
let most = before;
const watching = setInterval(() => (most = Math.max(most, memory())), 100);
await loopDelay(pid);
const plain = await timed(async () => spawnSync('sh', ['-c', `${flood(LINES)} | cat > /dev/null`]));
const { took, rate, gaps } = await page.evaluate(async () => {
  frames.length = 0;
  batches = 0;
  const started = performance.now();
  await (
    await run('flood')
  ).ending;
  const took = performance.now() - started;
  return { took, rate: (batches / took) * 1000, gaps: [...frames] };
});
report('a task prints 1,000,000 lines', took, 'ms', { tool: 'into cat', value: plain });
report('main process late meanwhile, 99th percentile', (await loopDelay(pid)).p99, 'ms');
report('time between frames meanwhile, 95th percentile', percentile(gaps, 0.95), 'ms');
report('batches a second', rate, '');
clearInterval(watching);
report('more memory at most', most - before, 'MB');

const stopping = await page.evaluate(async () => {
  const { id, ending } = await run('endless');
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  const asked = performance.now();
  await tarvik.cancelTask(id);
  return (await ending) - asked;
});
report('from Stop to the end of a flood', stopping, 'ms');

/** From a key to the frame in which the log shows what it asked for. */
async function typed(title, key, isShown) {
  await page.click(`[title^="${title}"]`);
  await page.evaluate(
    ([key, isShown]) => {
      const done = new Function('rows', 'bar', `return ${isShown}`);
      globalThis.shown = new Promise((resolve) => {
        const start = (event) => {
          if (event.key !== key) return;
          removeEventListener('keydown', start, true);
          const pressed = performance.now();
          const look = () => {
            const rows = [...document.querySelectorAll('.console .xterm-rows > div')].map((row) => row.textContent);
            if (done(rows, document.querySelector('.log-bar').textContent)) resolve(performance.now() - pressed);
            else requestAnimationFrame(look);
          };
          requestAnimationFrame(look);
        };
        addEventListener('keydown', start, true);
      });
    },
    [key, isShown],
  );
  await page.keyboard.press(key);
  const took = await page.evaluate(() => shown);
  await page.click('.log-bar [title^="Close"]');
  return took;
}

await page.click('[title="Clear console"]');
await page.evaluate(async () => (await run('some')).ending);
await sleep(500);
report(
  'a filter over 20,000 lines',
  await typed('Show only', '9', "rows.some((row) => row.includes('9')) && /of 2/.test(bar)"),
  'ms',
);
report('a search over 20,000 lines', await typed('Find in output', '7', '/of|Many/.test(bar)'), 'ms');
rmSync(folder, { recursive: true });
await end();
