/** How soon the figures of a month with 300 conversations are there, and whether reading them holds up the program. */
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { report } from './figures.js';
import { loadedAll, loopDelay, openProgram, WATCH_LOOP } from './program.js';

const { page, root, pid, end } = await openProgram({ preload: WATCH_LOOP });
const folder = join(root, '.claude/projects/-shop');
mkdirSync(folder, { recursive: true });
const said = 'x'.repeat(4_000);
const answer = (id) =>
  JSON.stringify({
    type: 'assistant',
    timestamp: new Date().toISOString(),
    message: { id, model: 'claude-opus-5', usage: { input_tokens: 9, output_tokens: 9 }, content: said },
  });
const other = JSON.stringify({ type: 'user', message: said });
for (let at = 0; at < 300; at++) {
  const lines = Array.from({ length: 205 }, (_, line) => `${answer(`${at}-${line}`)}\n${other}\n`);
  writeFileSync(join(folder, `${at}.jsonl`), lines.join(''));
}
await loadedAll(page);
const read = (expected) =>
  page.evaluate(async (expected) => {
    const started = performance.now();
    const { periods } = await tarvik.agents.usage();
    if (periods[0].totals.output !== expected) throw new Error(`Counted ${periods[0].totals.output}.`);
    return performance.now() - started;
  }, expected);
await loopDelay(pid);
report('usage of 300 conversations, 500 MB, first read', await read(9 * 300 * 205), 'ms');
report('  longest hold of the main loop meanwhile', (await loopDelay(pid)).max, 'ms');
appendFileSync(join(folder, '1.jsonl'), `${answer('new')}\n`);
report('the next read, with one answer more', await read(9 * 300 * 205 + 9), 'ms');
await end();
