/** What it costs to watch coding agents, and how soon they are back after a start. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { node } from '../scripts/targets.js';
import { makePrograms } from '../scripts/selftest/fixture.js';
import { percentile, report, timed } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const AGENTS = 20;
const TRANSCRIPTS = 500;

/** The reader alone, on a screen full of text with a question at its end. */
async function readScreens() {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-bench-'));
  await node(folder, 'es', { screen: 'src/shared/agent-screen.ts' });
  const { readAgentScreen } = await import(pathToFileURL(join(folder, 'screen.js')));
  rmSync(folder, { recursive: true, force: true });
  const text = Array.from({ length: 50 }, (_, at) => `  ${at} ${'some words of an answer '.repeat(8)}`.slice(0, 200));
  const menu = ['─'.repeat(200), ' Run this command?', '', ' ❯ 1. Yes', '   2. Yes, always', '   3. No', '', ' Esc'];
  const screen = ['⏺ I looked at it', '', ...text, ...menu];
  const times = [];
  for (let round = 0; round < 5_000; round++) times.push(await timed(() => readAgentScreen(200, screen)));
  if (!readAgentScreen(200, screen).question) throw new Error('The question was not read.');
  return percentile(times.slice(1_000), 0.95);
}
report('reading a screen of 200 x 60, 95th percentile', await readScreens(), 'ms');

const { page, root, end } = await openProgram();
makePrograms(join(root, 'bin'), root);
const folders = Array.from({ length: 4 }, (_, at) => join(root, `checkout-${at}`));
for (const folder of folders) mkdirSync(folder);

const session = (at) => `00000000-0000-4000-8000-${String(at).padStart(12, '0')}`;
const transcripts = join(root, '.claude/projects', folders[0].replace(/[^a-z0-9]/gi, '-'));
mkdirSync(transcripts, { recursive: true });
const answer = JSON.stringify({ type: 'assistant', message: { content: 'x'.repeat(2_000) } });
for (let at = 0; at < TRANSCRIPTS; at++) {
  const prompt = JSON.stringify({ type: 'user', cwd: folders[0], message: { content: `Prompt ${at}` } });
  writeFileSync(join(transcripts, `${session(at)}.jsonl`), `${prompt}\n${`${answer}\n`.repeat(100)}`);
}
const listing = await page.evaluate(async (folder) => {
  const started = performance.now();
  const sessions = await tarvik.agents.claudeSessions(folder);
  return { ms: performance.now() - started, count: sessions.length };
}, folders[0]);
report(`the newest ${listing.count} of ${TRANSCRIPTS} conversations of 200 kB`, listing.ms, 'ms');

/** Brings back so many shells in each checkout, as the last launch left them; how soon the one in front is usable. */
async function restart(checkouts, count) {
  await page.evaluate(
    ([folders, count]) => {
      const shells = {};
      const sections = {};
      for (const [place, folder] of folders.entries()) {
        const items = Array.from({ length: count }, (_, at) => ({ kind: 'terminal', id: `old-${place}-${at}` }));
        for (const { id } of items) shells[id] = { cwd: folder, title: 'sh', agent: 'claude' };
        sections[folder] = { tree: { type: 'group', id: `g${place}`, items, activeId: items[0].id }, at: 9 - place };
      }
      localStorage.setItem('tarvik.layout', JSON.stringify({ sections }));
      localStorage.setItem('tarvik.shells.restore', JSON.stringify(shells));
      localStorage.setItem('tarvik.root.last', folders[0]);
    },
    [checkouts, count],
  );
  await page.reload({ waitUntil: 'commit' });
  const usable = await page.evaluate(async () => {
    while (!/[#$]/.test(document.querySelector('.xterm-rows')?.textContent ?? '')) {
      await new Promise((next) => setTimeout(next, 5));
    }
    return performance.now();
  });
  await loadedAll(page);
  for (const { id } of await page.evaluate(() => tarvik.terminal.list())) {
    await page.evaluate((id) => tarvik.terminal.kill(id), id);
  }
  return usable;
}
await restart(folders.slice(0, 1), 1);
const alone = { tool: 'with no other', value: await restart(folders.slice(0, 1), 1) };
report('from the page to the prompt in front, with 20 shells to come back', await restart(folders, 5), 'ms', alone);

const devtools = await page.context().newCDPSession(page);
// The processor's time, whatever else keeps the machine busy.
await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
/** The share of one processor core that the page takes for ten seconds. */
async function load() {
  const busy = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration').value;
  };
  const before = await busy();
  await page.waitForTimeout(10_000);
  return ((await busy()) - before) * 10;
}
const idle = await load();
await page.evaluate(
  async ([count, program, folder]) => {
    for (let at = 0; at < count; at++) {
      const { session } = await tarvik.terminal.create(folder);
      tarvik.terminal.write(session.id, `${program}\r`);
    }
  },
  [AGENTS, join(root, 'bin/claude'), folders[0]],
);
await page.reload();
await page.waitForFunction(
  async (count) => (await tarvik.terminal.activity()).filter(({ agent }) => agent).length === count,
  AGENTS,
  { timeout: 60_000 },
);
await loadedAll(page);
report(`the page's share of a core while it watches ${AGENTS} agents`, await load(), '%', {
  tool: 'without agents',
  value: Math.max(idle, 0.01),
});
await end();
process.exit();
