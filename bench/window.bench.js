/** The window: how soon it shows the page, what it costs while nobody uses it, and how it seeks in a large video. */
import { execFileSync, spawn } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { openBareBrowser } from './bare-browser.js';
import { percentile, report, timed } from './figures.js';
import { processorTime } from './processor-time.js';
import { openProgram } from './program.js';

const TOUR = [...readFileSync('src/renderer/tour/tour-steps.ts', 'utf8').matchAll(/id: '(.+?)'/g)].map(([, id]) => id);
const root = mkdtempSync(join(tmpdir(), 'tarvik-window-'));
process.on('exit', () => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));

/** Starts the program on a screen of its own. Its browser also opens a port, through which the page can be asked. */
async function openWindow(display) {
  const folder = join(root, 'project');
  mkdirSync(folder, { recursive: true });
  const programs = join(root, 'bin');
  const profile = join(root, 'profile');
  mkdirSync(programs, { recursive: true });
  writeFileSync(join(programs, 'chromium'), '#!/bin/sh\nexec /usr/bin/chromium --remote-debugging-port=0 "$@"\n');
  chmodSync(join(programs, 'chromium'), 0o755);
  const env = { ...process.env, DISPLAY: display, HOME: root, SHELL: '/bin/sh', TARVIK_USER_DATA: profile };
  const ports = join(profile, 'browser', 'DevToolsActivePort');
  rmSync(ports, { force: true });

  const started = Date.now();
  const program = spawn(process.execPath, ['out/main/main.js', folder], {
    env: { ...env, PATH: `${programs}:${env.PATH}` },
    stdio: 'inherit',
  });
  while (!existsSync(ports) || !readFileSync(ports, 'utf8').includes('\n')) await sleep(20);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${readFileSync(ports, 'utf8').split('\n')[0]}`);
  const page = browser.contexts()[0].pages()[0];
  const framed = await page.waitForFunction(() => {
    const [paint] = performance.getEntriesByName('first-contentful-paint');
    return paint && performance.timeOrigin + paint.startTime;
  });
  const painted = await page.waitForFunction(
    () => document.querySelector('.workbench') && performance.timeOrigin + performance.now(),
  );
  const prompt = await page.waitForFunction(() => {
    const shown = document.querySelector('.xterm-rows')?.textContent ?? '';
    return /[$#%>]/.test(shown) && performance.timeOrigin + performance.now();
  });
  const since = async (moment) => (await moment.jsonValue()) - started;
  const times = { framed: await since(framed), painted: await since(painted), prompt: await since(prompt) };
  return { program, browser, page, ...times };
}

async function end(program) {
  const ended = new Promise((resolve) => program.once('exit', resolve));
  program.kill('SIGTERM');
  await ended;
}

/** In percent of one core, once all is done that follows a start. */
async function idleUse(pid) {
  await sleep(60_000);
  const before = processorTime(pid);
  await sleep(20_000);
  return (processorTime(pid) - before) / 20e7;
}

const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1400x900x24'], {
  stdio: ['ignore', 'pipe', 'ignore'],
});
process.on('exit', () => screen.kill());
const display = `:${await new Promise((resolve) => screen.stdout.once('data', (text) => resolve(String(text).trim())))}`;

/** The first start of all is another matter, and the next writes down what the browser has compiled. */
const [FIRST, COUNTED] = [2, 11];
const starts = [];
const bare = [];
for (let count = 0; count < FIRST + COUNTED; count++) {
  const { program, browser, page, ...times } = await openWindow(display);
  starts.push(times);
  // Whoever has not seen the tour is shown it, and that moves.
  await page.evaluate((ids) => localStorage.setItem('tarvik.tour.seen', JSON.stringify(ids)), TOUR);
  const plain = await openBareBrowser(join(root, 'bare'), display);
  bare.push(plain.painted);
  // The page would have more to do for whoever watches it.
  await browser.close();
  if (count === FIRST + COUNTED - 1) {
    const [use, value] = await Promise.all([idleUse(program.pid), idleUse(plain.pid)]);
    report('processor use of an idle window with one shell', use, '% of one core', {
      tool: 'the browser alone',
      value,
    });
  }
  await plain.end();
  await end(program);
}
const middle = (times) => percentile(times.slice(FIRST), 0.5);
const alone = { tool: 'an empty window of the browser', value: middle(bare) };
report('first start to first painted page', starts[0].painted, 'ms');
// Each beside the empty window that was opened next: a machine has its moods.
for (const [what, of] of [
  ['the frame of the window', ({ framed }) => framed],
  ['a painted page', ({ painted }) => painted],
  ['a prompt', ({ prompt }) => prompt],
]) {
  report(`later starts to ${what}`, middle(starts.map(of)), 'ms', alone);
  report('  the middle of them', middle(starts.map((start, at) => of(start) / bare[at])), 'times an empty window');
}
// Without its last line, which starts the program.
const checks = readFileSync('start', 'utf8')
  .replace(/^exec .*/m, '')
  .replace('"${BASH_SOURCE[0]}"', './start');
const prepared = [];
for (let count = 0; count < 5; count++) prepared.push(await timed(() => execFileSync('bash', ['-c', checks])));
report('what "./start" looks at before it starts anything', percentile(prepared, 0.5), 'ms');
const shell = () => execFileSync('/bin/sh', ['-ilc', 'env -0'], { stdio: ['ignore', 'pipe', 'ignore'] });
report('the wait for the login shell, meanwhile', await timed(shell), 'ms');

const { page, root: home, pid, end: close } = await openProgram();
const video = join(home, 'film', 'long.mp4');
const MB = 2 ** 20;
mkdirSync(join(home, 'film'));
writeFileSync(video, '');
truncateSync(video, 2048 * MB);
const address = await page.evaluate(async (path) => {
  await tarvik.openFolder(path.replace(/\/[^/]*$/, ''));
  return (await tarvik.readFile(path)).media.url;
}, video);
const [{ name, value }] = await page.context().cookies(address);
const { host, port, pathname: path } = new URL(address);
const memory = () => Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))[1]) / 1024;

const ask = (start) =>
  new Promise((resolve) => {
    const asked = performance.now();
    const headers = { host, cookie: `${name}=${value}`, range: `bytes=${start}-${start + MB - 1}` };
    get({ host: '127.0.0.1', port, path, headers }, (answer) => {
      let firstByte = 0;
      answer.on('data', () => (firstByte ||= performance.now() - asked));
      answer.on('end', () => resolve(firstByte));
    });
  });
const places = Array.from({ length: 200 }, () => Math.floor(Math.random() * 2047 * MB));
for (const place of places) await ask(place);
const before = memory();
const times = [];
for (const place of places) times.push(await ask(place));
const grown = memory() - before;

const file = await open(video);
const plain = [];
for (const place of places) plain.push(await timed(() => file.read(Buffer.alloc(MB), 0, MB, place)));
await file.close();
report('first byte of 200 ranges of a 2 GB video, 95th percentile', percentile(times, 0.95), 'ms', {
  tool: 'reading the file',
  value: percentile(plain, 0.95),
});
report('memory grown meanwhile', grown, 'MB');
await close();
screen.kill();
