/** What it costs that something pulses, where no graphics card helps: the sign of a proxy that waits, and an agent's mark. */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { report } from './figures.js';
import { openOwnWindow } from './own-window.js';
import { processorTime } from './processor-time.js';

const SECONDS = 10;
const ROUNDS = 3;
/** An agent at work whose screen stands still. */
const AGENT = "#!/bin/sh\nprintf '\\n✻ Working… (1s · esc to interrupt)\\n'\nread -r line\n";

const root = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-pulse-')));
process.on('exit', () => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
const [folder, programs] = [join(root, 'project'), join(root, 'bin')];
mkdirSync(programs);
writeFileSync(join(programs, 'claude'), AGENT);
chmodSync(join(programs, 'claude'), 0o755);
execFileSync('git', ['init', '--quiet', folder]);

const { ask, program, end } = await openOwnWindow(root, { folder });
const there = async (selector) => {
  while (!(await ask((selector) => document.querySelector(selector) !== null, selector))) await sleep(100);
};
const press = async (selector) => {
  await there(selector);
  await ask((selector) => document.querySelector(selector).click(), selector);
};

/** In percent of a core, beside the same drawn at each frame. */
async function costs(what, selector) {
  await there(selector);
  const used = { asItIs: 0, smooth: 0, without: 0 };
  const styles = { asItIs: '', smooth: 'animation: smooth 1.6s infinite', without: 'display: none' };
  // In turn: a machine has its moods.
  for (let round = 0; round < ROUNDS; round++) {
    for (const [name, style] of Object.entries(styles)) {
      await ask((rules) => {
        const sheet = new CSSStyleSheet();
        sheet.replaceSync(rules);
        document.adoptedStyleSheets = [sheet];
      }, `@keyframes smooth { 50% { opacity: 0.4 } } ${selector} { ${style} }`);
      await sleep(1_000);
      const before = processorTime(program.pid);
      await sleep(SECONDS * 1_000);
      used[name] += (processorTime(program.pid) - before) / (SECONDS * ROUNDS * 1e7);
    }
  }
  const value = used.smooth - used.without;
  report(what, used.asItIs - used.without, '% of a core', { tool: 'drawn at each frame', value });
}

await press('.stripe-button[title="Proxy (Beta)"]');
await press('.proxy .start');
// What follows a start is through by then.
await sleep(20_000);
await costs('the sign of a proxy that waits', '[data-proxy-empty="waiting"] > span');
await press('.stripe-button[title="Proxy (Beta)"]');

await ask(
  async (agent) => {
    const [{ id }] = await tarvik.terminal.list();
    tarvik.terminal.write(id, `${agent}\r`);
  },
  join(programs, 'claude'),
);
await costs('the mark of an agent at work', '.worktree .agent-mark');
await end();
process.exit();
