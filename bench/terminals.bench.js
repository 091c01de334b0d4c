/** How fast shells are on screen and off it, beside a bare pseudo-terminal that nobody draws, and xterm. */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { randomBytes } from 'node:crypto';
import { mkdtempSync, openSync, readFileSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import pty from '@lydell/node-pty';
import { percentile, report, timed } from './figures.js';
import { openProgram } from './program.js';

const FIFTY_MB = 50_000_000;
const UNSEEN = 12;
const folder = mkdtempSync(join(tmpdir(), 'tarvik-bench-'));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));

/** A file of so many lines as it takes. */
function fileOf(name, size, line) {
  const path = join(folder, name);
  const lines = Buffer.from(Array.from({ length: 10_000 }, (_, at) => line(at)).join(''));
  const file = openSync(path, 'w');
  for (let left = size; left > 0; left -= lines.length) writeSync(file, lines.subarray(0, left));
  return path;
}
const plainLog = fileOf(
  'plain.txt',
  FIFTY_MB,
  (at) => `${String(at).padStart(9, '0')} a line of a build's output that is as long as most of them are, or so\n`,
);
const colored = fileOf(
  'colored.txt',
  FIFTY_MB,
  (at) =>
    `\x1b[90m12:00:0${at % 10}\x1b[0m \x1b[32mINFO\x1b[0m \x1b[1mshop.${at % 7}\x1b[0m GET \x1b[36m/api/${at}\x1b[0m in \x1b[33m${at % 100} ms\x1b[0m\n`,
);
const binary = join(folder, 'binary');
writeFileSync(binary, randomBytes(FIFTY_MB / 5));

/** A program on a pseudo-terminal, and nothing else. */
function bare(program, args, received = () => {}) {
  const shell = pty.spawn(program, args, { cols: 120, rows: 36, cwd: folder, env: process.env });
  shell.onData((text) => received(text));
  return shell;
}

async function bareKeys() {
  let answered = () => {};
  const shell = bare('/bin/bash', ['--norc'], () => answered());
  await pause(500);
  const times = [];
  for (let count = 0; count < 100; count++) {
    times.push(
      await timed(() => {
        const answer = new Promise((resolve) => (answered = resolve));
        shell.write('x');
        return answer;
      }),
    );
    await pause(10);
  }
  shell.kill();
  return percentile(times, 0.95);
}

async function bareFile(file) {
  const time = await timed(() => new Promise((resolve) => bare('/bin/cat', [file]).onExit(resolve)));
  return { tool: 'bare pseudo-terminal', value: time / 1000 };
}

/** What xterm needs for the same file on a display of its own; null where it is not installed. */
async function xtermFile(file) {
  if (spawnSync('which', ['xterm', 'Xvfb']).status !== 0) return null;
  const display = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1280x900x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const [number] = await once(display.stdio[3], 'data');
  const times = join(folder, 'times');
  const script = `date +%s%N > ${times}; cat ${file}; date +%s%N >> ${times}`;
  const env = { ...process.env, DISPLAY: `:${String(number).trim()}` };
  await once(spawn('xterm', ['-geometry', '120x36', '-e', 'sh', '-c', script], { env }), 'exit');
  display.kill();
  const [start, end] = readFileSync(times, 'utf8').trim().split('\n').map(Number);
  return { tool: 'xterm', value: (end - start) / 1e9 };
}

/** What so many shells print together in a second, in MB. */
async function bareFlood(count) {
  let printed = 0;
  const shells = Array.from({ length: count }, () => bare('/usr/bin/yes', [], (text) => (printed += text.length)));
  await pause(3000);
  const speed = printed / 3_000_000;
  for (const shell of shells) shell.kill();
  return speed;
}

const { page, pid, end } = await openProgram({ folder, shell: '/bin/bash' });
const session = (at) => page.locator('[data-session]').nth(at);
const prompt = async (at) => {
  await session(at).waitFor();
  await page.waitForFunction((at) => /[$#]/.test(document.querySelectorAll('.xterm-rows')[at]?.textContent), at);
};

/** Types into the first shell; from each key to the frame that shows it, the 95th percentile in milliseconds. */
async function keys() {
  await session(0).click();
  await page.evaluate(() => {
    let pressed = 0;
    globalThis.drawn = [];
    globalThis.stop?.();
    const onkey = () => (pressed = performance.now());
    const observer = new MutationObserver(() => {
      if (pressed) drawn.push(performance.now() - pressed);
      pressed = 0;
    });
    addEventListener('keydown', onkey, true);
    observer.observe(document.querySelector('.xterm-rows'), { childList: true, subtree: true, characterData: true });
    globalThis.stop = () => {
      removeEventListener('keydown', onkey, true);
      observer.disconnect();
    };
  });
  for (let count = 0; count < 100; count++) {
    await page.keyboard.press('x');
    await page.waitForFunction((count) => drawn.length > count, count);
    await pause(20 + (count % 17));
  }
  await page.keyboard.press('Control+u');
  return percentile(await page.evaluate(() => drawn), 0.95);
}

/** Types a line into a shell and waits for a text on its screen, in milliseconds. */
const run = (at, typed, awaited) =>
  page.evaluate(
    async ([at, typed, awaited]) => {
      const started = performance.now();
      tarvik.terminal.write(document.querySelectorAll('[data-session]')[at].dataset.session, typed);
      const rows = document.querySelectorAll('.xterm-rows')[at];
      while (!new RegExp(awaited).test(rows.textContent.trimEnd())) await new Promise((next) => setTimeout(next, 4));
      return performance.now() - started;
    },
    [at, typed, awaited],
  );

const hostOf = (program) =>
  Number(
    /^ *(\d+) .*terminal-host/m.exec(
      execFileSync('ps', ['-o', 'pid=,command=', '--ppid', String(program)], { encoding: 'utf8' }),
    )[1],
  );
/** Processor time used so far, in milliseconds. */
function processor(process) {
  const fields = readFileSync(`/proc/${process}/stat`, 'utf8').split(') ')[1].split(' ');
  return (Number(fields[11]) + Number(fields[12])) * 10;
}
const memory = (process) => Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${process}/status`, 'utf8'))[1]) / 1024;

await prompt(0);
const plainKey = { tool: 'bare pseudo-terminal', value: await bareKeys() };
report('from a key to its letter on screen, 95th percentile', await keys(), 'ms', plainKey);

await page.getByTitle('Split Right').first().click();
await page.getByText('New Terminal', { exact: true }).click();
await prompt(1);
await run(1, 'yes\r', 'y$');
report('the same while the shell beside it runs "yes"', await keys(), 'ms', plainKey);
report('from Control+C during "yes" to the prompt', await run(1, '\x03', '[$#]$'), 'ms');

let files = 0;
/** Erases the line first: what was no text may have asked the terminal much, and the answers stand there. */
const printed = (file) => run(1, `\x15clear; cat ${file}; echo do$((${++files}))ne\r`, `do${files}ne`);

const output = { '10 MB that are no text': binary, '50 MB of a coloured log': colored, '50 MB of text': plainLog };
for (const [what, file] of Object.entries(output)) {
  const before = processor(pid);
  const shown = await printed(file);
  const main = processor(pid) - before;
  report(`${what} in a shell on screen`, shown / 1000, 's', await bareFile(file), await xtermFile(file));
  report("the main process's processor time for it", main, 'ms');
}
await session(1).click();
report('50 MB of text in the shell that has the keyboard, which is read aloud', (await printed(plainLog)) / 1000, 's');
report("the terminal host's memory after it", memory(hostOf(pid)), 'MB');
report("the page's memory after it", (await page.evaluate(() => performance.memory.usedJSHeapSize)) / 1e6, 'MB');

await page.reload({ waitUntil: 'commit' });
const restored = await page.evaluate(async () => {
  const last = () => document.querySelectorAll('.xterm-rows')[1]?.textContent;
  while (!last()?.includes('do4ne')) await new Promise((next) => setTimeout(next, 4));
  return performance.now();
});
report('from a reload to the screen of a shell with 5,000 full lines', restored, 'ms');

await run(1, 'yes\r', 'y$');
await page.reload({ waitUntil: 'commit' });
await page.waitForFunction(() => /y$/.test(document.querySelectorAll('.xterm-rows')[1]?.textContent.trimEnd()));
report('from Control+C during "yes" just after a reload to the prompt', await run(1, '\x03', '[$#]$'), 'ms');

await prompt(0);
const flood = await page.evaluate(async (count) => {
  let printed = 0;
  tarvik.terminal.onQuiet((_, characters) => (printed += characters));
  for (let at = 0; at < count; at++) {
    const { session } = await tarvik.terminal.create('/');
    tarvik.terminal.write(session.id, 'yes\r');
  }
  await new Promise((next) => setTimeout(next, 1000));
  printed = 0;
  await new Promise((next) => setTimeout(next, 3000));
  return printed / 3_000_000;
}, UNSEEN);
report(`a key while ${UNSEEN} shells nobody looks at run "yes"`, await keys(), 'ms', plainKey);
await end();
report('what those print together', flood, 'MB/s', { tool: 'bare pseudo-terminals', value: await bareFlood(UNSEEN) });
process.exit();
