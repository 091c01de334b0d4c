/** Chats that are long, and agents that write faster than anybody reads. */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { makePrograms } from '../scripts/selftest/fixture.js';
import { percentile, report } from './figures.js';
import { processorTime } from './processor-time.js';
import { openProgram } from './program.js';

const MB = 1_000_000;
const SECONDS = 10;

const { page, root, end } = await openProgram({
  folder: import.meta.dirname,
  prepare(home) {
    const programs = join(home, 'programs');
    mkdirSync(programs);
    makePrograms(programs, home);
    return { PATH: programs + delimiter + process.env.PATH, CLAUDE_CONFIG_DIR: join(home, '.claude') };
  },
});

const say = async (text) => {
  const field = page.locator('.composer textarea');
  await field.fill(text);
  await field.press('Enter');
};
const rests = () => page.locator('.chats-section .composer .send').waitFor({ timeout: 120_000 });

await page.locator('.stripe-button[title="Chats"]').click();
await page.locator('.conversation').waitFor();

// Each has something written in it: otherwise one is taken for the next.
const CHATS = 20;
for (let chat = 1; chat <= CHATS; chat++) {
  await page.locator('.composer textarea').fill(`Chat ${chat}`);
  if (chat < CHATS) await page.getByText('New chat').click();
  await page.waitForFunction(
    (count) => JSON.parse(localStorage['tarvik.chats']).length === count,
    chat + 1 - (chat === CHATS),
  );
}
await page.locator('[title="MCP servers"]', { hasText: '0' }).waitFor();
const starts = readFileSync(join(root, '.claude', 'heard.jsonl'), 'utf8').match(/"args":/g);
report(`${CHATS} chats opened in a row: Claude Code is started to be asked`, starts.length, 'times');
const menu = await page.evaluate(async () => {
  const times = [];
  for (let time = 0; time < 20; time++) {
    const began = performance.now();
    document.querySelector('.under .model').click();
    while (!document.querySelector('.model-menu .item')) await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
    times.push(performance.now() - began);
    document.querySelector('.under .model').click();
    while (document.querySelector('.model-menu')) await new Promise(requestAnimationFrame);
  }
  return times;
});
report('the menu of models, from the click until it is drawn, 95th percentile', percentile(menu, 0.95), 'ms');

await say('steps 100\n'.repeat(5).trim());
await page.locator('.chats-section .composer .stop').waitFor();
await rests();

await page.evaluate(() => {
  globalThis.seen = { messages: 0, frames: [], on: true };
  tarvik.chatAgent.onEvents(() => seen.messages++);
  let last = performance.now();
  const frame = (now) => {
    seen.frames.push(now - last);
    last = now;
    if (seen.on) requestAnimationFrame(frame);
  };
  requestAnimationFrame(frame);
});
const began = performance.now();
await say(`stream ${SECONDS * 2_000}`);
await page.locator('.chats-section .composer .stop').waitFor();
await rests();
const took = (performance.now() - began) / 1_000;
const { messages, frames } = await page.evaluate(() => ((seen.on = false), seen));
report(`2,000 pieces a second into a chat of 500 steps: messages to the page`, messages / took, 'a second');
report('  frames drawn meanwhile', frames.length / took, 'a second');
report('  time from one frame to the next, 95th percentile', percentile(frames, 0.95), 'ms');

// A conversation of many months, as its agent wrote it down.
const { id, session } = await page.evaluate(() => JSON.parse(localStorage['tarvik.chats']).at(-1));
const folder = join(root, '.claude', 'projects', 'long');
mkdirSync(folder, { recursive: true });
const lines = [];
for (let size = 0; size < 6 * MB; size += lines.at(-1).length) {
  const content = [{ type: 'text', text: `Answer ${lines.length}: ${'some **words** and `code`, '.repeat(30)}` }];
  const said = { type: 'user', message: { role: 'user', content: `Question ${lines.length}` } };
  const answer = { type: 'assistant', message: { id: randomUUID(), role: 'assistant', content } };
  lines.push(`${JSON.stringify(said)}\n${JSON.stringify(answer)}\n`);
}
writeFileSync(join(folder, `${session}.jsonl`), lines.join(''));
await page.evaluate((id) => tarvik.chatAgent.stop(id), id);
await page.reload();
await page.locator('.stripe-button[title="Chats"]').waitFor();
await page.waitForTimeout(2_000);
const shown = await page.evaluate(
  async (last) => {
    const began = performance.now();
    document.querySelector('.stripe-button[title="Chats"]').click();
    const isThere = () => [...document.querySelectorAll('.reply')].at(-1)?.textContent.includes(last);
    while (!isThere()) await new Promise(requestAnimationFrame);
    return performance.now() - began;
  },
  `Answer ${lines.length - 1}:`,
);
report('a conversation of 6 MB, from the click until its end is there', shown, 'ms');

await page.getByRole('button', { name: 'New chat', exact: true }).click({ button: 'right' });
await page.getByRole('menuitem', { name: 'Codex' }).click();
await say('say Done');
await page.getByText('Done', { exact: true }).waitFor();
await rests();
const heard = () =>
  readFileSync(join(root, '.codex/heard.jsonl'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
// Until then a new process is busy with itself.
await page.waitForTimeout(15_000);
const before = heard();
const codex = before.find(({ args }) => args?.[0] === 'app-server').pid;
const used = processorTime(codex);
await page.waitForTimeout(SECONDS * 1_000);
report("Codex's server while nobody talks to it", (processorTime(codex) - used) / (SECONDS * 1e7), '% of a core');
report('  messages that it got meanwhile', heard().length - before.length, '');
await end();
