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
import { percentile, report, timed } from './figures.js';
import { openProgram } from './program.js';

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
  const painted = await page.waitForFunction(() => {
    const [paint] = performance.getEntriesByName('first-contentful-paint');
    return paint && performance.timeOrigin + paint.startTime;
  });
  return { program, browser, page, painted: (await painted.jsonValue()) - started };
}

async function end(program) {
  const ended = new Promise((resolve) => program.once('exit', resolve));
  program.kill('SIGTERM');
  await ended;
}

/** Seconds of processor time that a process and all it started have used. */
function processorTime(pid) {
  const rows = execFileSync('ps', ['-eo', 'pid=,ppid=,cputimes='], { encoding: 'utf8' }).trim().split('\n');
  const all = rows.map((row) => row.trim().split(/\s+/).map(Number));
  const ticks = (process) => {
    const fields = readFileSync(`/proc/${process}/stat`, 'utf8').split(') ')[1].split(' ');
    return Number(fields[11]) + Number(fields[12]);
  };
  const below = (parent) => all.filter((row) => row[1] === parent).flatMap((row) => [row[0], ...below(row[0])]);
  return (
    [pid, ...below(pid)].reduce((sum, process) => sum + (existsSync(`/proc/${process}`) ? ticks(process) : 0), 0) / 100
  );
}

const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1400x900x24'], {
  stdio: ['ignore', 'pipe', 'ignore'],
});
process.on('exit', () => screen.kill());
const display = `:${await new Promise((resolve) => screen.stdout.once('data', (text) => resolve(String(text).trim())))}`;

const starts = [];
for (let count = 0; count < 5; count++) {
  const { program, browser, page, painted } = await openWindow(display);
  starts.push(painted);
  if (count === 4) {
    await page.waitForSelector('.xterm-rows');
    // The page would have more to do for whoever watches it.
    await browser.close();
    // A browser has work of its own after it has started.
    await sleep(45_000);
    const before = processorTime(program.pid);
    await sleep(20_000);
    report(
      'processor use of an idle window with one shell',
      (processorTime(program.pid) - before) * 5,
      '% of one core',
    );
  }
  await browser.close().catch(() => {});
  await end(program);
}
const [first, ...later] = starts;
report('first start to first painted page', first, 'ms');
report('later starts', percentile(later, 0.5), 'ms');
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
