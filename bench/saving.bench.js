/** For how long the window takes no key while a text is saved, by itself and by the save key. */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { percentile, report } from './figures.js';
import { leaveOpen, openOwnWindow } from './own-window.js';
import { writeSettings } from './program.js';

const ROUNDS = 5;
const LINES = { '20 MB': 370_000, '4 MB': 74_000, '200 KB': 3_700 };

const root = realpathSync(mkdtempSync(join(tmpdir(), 'saving-')));
process.on('exit', () => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
const folder = join(root, 'project');
mkdirSync(folder);
const line = (at) => `12:00:${at % 60} [worker-${at % 8}] request ${at} was answered with 200`;

/** Runs in the page: types a letter, and answers for how long it took no other, again and again until it is saved. */
async function heldWhileSaving(byKey) {
  const pause = (time) => new Promise((resolve) => setTimeout(resolve, time));
  document.querySelector('.slot:not(.hidden) .monaco-editor textarea').focus();
  const held = [];
  let last = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    held.push(now - last);
    last = now;
  }, 5);
  if (!document.execCommand('insertText', false, 'x')) throw new Error('Nothing was typed.');
  const isUnsaved = () => document.querySelector('.tab .unsaved') !== null;
  while (!isUnsaved()) await pause(5);
  if (byKey) {
    const key = { key: 's', code: 'KeyS', keyCode: 83, ctrlKey: true, bubbles: true, cancelable: true };
    document.activeElement.dispatchEvent(new KeyboardEvent('keydown', key));
  }
  while (isUnsaved()) await pause(20);
  // What follows a save counts as well.
  await pause(2_000);
  clearInterval(timer);
  return held;
}

for (const [size, count] of Object.entries(LINES)) {
  const path = join(folder, `${count}.txt`);
  writeFileSync(path, Array.from({ length: count }, (_, at) => line(at)).join('\n'));
  writeSettings(join(root, 'profile'));
  await leaveOpen(root, folder, path);
  for (const autosave of ['on', 'off']) {
    writeSettings(join(root, 'profile'), { 'tarvik.autosave': autosave });
    const { ask, end } = await openOwnWindow(root);
    while (!(await ask(() => document.querySelector('.monaco-editor .view-line') !== null))) await sleep(200);
    await sleep(3_000);
    const [longest, inAll] = [[], []];
    for (let round = 0; round < ROUNDS; round++) {
      const held = await ask(heldWhileSaving, autosave === 'off');
      longest.push(Math.max(...held));
      // A shorter wait than this nobody feels.
      inAll.push(held.filter((time) => time > 50).reduce((sum, time) => sum + time, 0));
    }
    const what = `${size}, saved by ${autosave === 'on' ? 'itself' : 'key'}`;
    report(`${what}: longest without a key`, percentile(longest, 0.5), 'ms');
    report(`${what}: all that one feels`, percentile(inAll, 0.5), 'ms');
    await end();
  }
}
process.exit();
