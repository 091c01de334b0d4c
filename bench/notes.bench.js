/** A thousand notes of 10 KB: how soon they are listed, and how long saving one keeps the main process from all else. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { node } from '../scripts/targets.js';
import { percentile, report, timed } from './figures.js';

const root = mkdtempSync(join(tmpdir(), 'tarvik-bench-'));
process.on('exit', () => rmSync(root, { recursive: true, force: true }));
await node(join(root, 'built'), 'es', { notes: resolve('src/main/notes/notes-service.ts') });
const { NotesService } = await import(pathToFileURL(join(root, 'built', 'notes.js')).href);
const open = () => new NotesService(join(root, 'notes'), async () => Buffer.alloc(32, 1));

const line = 'A line of a note, “with” signs of all kinds – and a few more words.\n';
const first = open();
let waiting = [];
for (let at = 0; at < 1_000; at++) waiting.push(first.create(`# Note ${at}\n${line.repeat(10_000 / line.length)}`));
await Promise.all(waiting);

const lists = [];
for (let round = 0; round < 7; round++) lists.push(await timed(() => open().list()));
report('1,000 notes of 10 KB listed after a start, median', percentile(lists, 0.5), 'ms');

const notes = open();
const [{ id }] = await notes.list();
const { body } = await notes.read(id);
const held = [];
const whole = [];
for (let round = 0; round < 15; round++) {
  const loop = monitorEventLoopDelay({ resolution: 1 });
  loop.enable();
  await sleep(20);
  whole.push(await timed(() => notes.save(id, `${body}${round}`)));
  await sleep(20);
  loop.disable();
  held.push(loop.max / 1e6);
}
report('saving one of them, median', percentile(whole, 0.5), 'ms');
report('the longest that it holds the main process, median', percentile(held, 0.5), 'ms');
report('the longest that it holds the main process, worst', Math.max(...held), 'ms');
