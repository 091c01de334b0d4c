/** The built program on a home and a profile of its own, and a browser page that shows it. */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { endsWithUs } from './ends-with-us.js';

const TOUR = [...readFileSync('src/renderer/tour/tour-steps.ts', 'utf8').matchAll(/id: '(.+?)'/g)].map(([, id]) => id);

/** Puts settings into a profile. The tour of the window would lie over what is measured, and counts as seen. */
export function writeSettings(profile, settings = {}) {
  mkdirSync(profile, { recursive: true });
  const all = { 'tarvik.tour.seen': JSON.stringify(TOUR), ...settings };
  writeFileSync(join(profile, 'settings.json'), JSON.stringify(all));
}

/**
 * @param {{ folder?: string, shell?: string, preload?: string }} [options] a folder to open, what runs in terminals,
 * a script that runs in the main process before its own, and what puts files into the home and answers more environment
 * @returns the page, the program's process id, and `end`, which leaves nothing behind
 */
export async function openProgram({ folder, shell = '/bin/sh', preload, prepare = () => ({}) } = {}) {
  const root = mkdtempSync(join(tmpdir(), 'tarvik-bench-'));
  const { DISPLAY, WAYLAND_DISPLAY, ...inherited } = process.env;
  const profile = join(root, 'profile');
  writeSettings(profile);
  const env = { ...inherited, HOME: root, SHELL: shell, TARVIK_USER_DATA: profile, ...prepare(root) };
  const before = preload ? ['--import', preload] : [];
  const program = spawn(process.execPath, [...before, 'out/main/main.js', ...(folder ? [folder] : [])], {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  endsWithUs(program);
  const address = await new Promise((resolve, reject) => {
    let printed = '';
    program.stdout.on('data', (chunk) => {
      printed += chunk;
      const found = /http:\S+key=\S+/.exec(printed);
      if (found) resolve(found[0]);
    });
    program.on('exit', () => reject(new Error(`The program ended:\n${printed}`)));
  });
  // The second as in the program's own window, where keys must not wait for a frame.
  const args = ['--no-sandbox', '--disable-features=DeferRendererTasksAfterInput'];
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args });
  const context = await browser.newContext({ viewport: { width: 1280, height: 820 } });
  // On a busy machine a figure is bad, but it comes.
  context.setDefaultTimeout(300_000);
  const page = await context.newPage();
  await page.goto(address);
  await page.waitForFunction(() => globalThis.tarvik !== undefined);
  return {
    root,
    page,
    pid: program.pid,
    async end() {
      await browser.close();
      const ended = new Promise((resolve) => program.once('exit', resolve));
      program.kill('SIGTERM');
      await ended;
      rmSync(root, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Given as `preload`, for `loopDelay`. */
export const WATCH_LOOP = resolve('bench/loop-delay.js');

/** How late the program's event loop was since the last call, in milliseconds. */
export async function loopDelay(pid) {
  const file = `/tmp/tarvik-loop-${pid}.json`;
  process.kill(pid, 'SIGUSR2');
  while (!existsSync(file) || !readFileSync(file, 'utf8')) await sleep(5);
  const delay = JSON.parse(readFileSync(file, 'utf8'));
  rmSync(file);
  return delay;
}

/** Waits until the page has loaded what it leaves for a quiet moment: else that would count as part of what is measured. */
export const loadedAll = (page) =>
  page.evaluate(async () => {
    const isThere = () => performance.getEntriesByType('resource').some(({ name }) => name.includes('/CodeEditor'));
    while (!isThere()) await new Promise((next) => setTimeout(next, 100));
    await new Promise((next) => setTimeout(next, 1_000));
    await new Promise(requestIdleCallback);
  });

/** How long each key that is typed into an editor takes until its letter is drawn, in milliseconds. */
export async function typedKeys(page, text, delay) {
  await page.evaluate(() => {
    globalThis.drawn = [];
    let pressed = 0;
    // When it was pressed, however late the page hears of it.
    addEventListener('keydown', ({ timeStamp }) => (pressed ||= timeStamp), true);
    new MutationObserver(() => {
      if (pressed) drawn.push(performance.now() - pressed);
      pressed = 0;
    }).observe(document.querySelector('.slot:not(.hidden) .view-lines'), {
      childList: true,
      subtree: true,
      characterData: true,
    });
  });
  await page.keyboard.type(text, { delay });
  return page.evaluate(() => drawn);
}
