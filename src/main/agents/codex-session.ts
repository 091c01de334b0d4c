import { execFile } from 'node:child_process';
import { readdir, readlink, stat } from 'node:fs/promises';
import { processesUnder, processTree } from '../../hosts/terminal/process-table.ts';
import { readRange } from './agent-files.ts';

const ROLLOUT = /\/rollout-[^/]*([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.jsonl$/i;

/** It stands in the first line of a file, before the long instructions. */
const SUBAGENT = /"source":\s*\{\s*"subagent"/;
const HEAD_BYTES = 4 * 1024;

/** All that were started by hand share it, and nobody tells which of them is in what it has open. */
const SHARED = / app-server\b/;

/** The conversation that Codex is in; null until something was said. */
export const codexSessionOf = async (agent: number): Promise<string | null> =>
  (await heldRollout(agent))?.match(ROLLOUT)?.[1] ?? null;

/** Where that is written down. Codex keeps no record of who is in one, but holds its file open. */
export async function heldRollout(agent: number): Promise<string | null> {
  const below = processesUnder((await processTree([agent])) ?? [], agent).filter(
    ({ command }) => !SHARED.test(command),
  );
  // The program that is called only starts another. Nearest first: an agent may itself run agents.
  for (const pid of [agent, ...below.map((row) => row.pid)]) {
    const rollouts = (await openFiles(pid)).filter((file) => ROLLOUT.test(file));
    if (rollouts.length > 0) return writtenLast(rollouts);
  }
  return null;
}

/** One that was left for another stays open for a while; those of its subagents are open, too. */
async function writtenLast(files: readonly string[]): Promise<string | null> {
  const found = await Promise.all(
    files.map(async (file) => {
      const [head, written] = await Promise.all([readRange(file, 0, HEAD_BYTES), stat(file).catch(() => null)]);
      return head === null || SUBAGENT.test(head) ? [] : [{ file, at: written?.mtimeMs ?? 0 }];
    }),
  );
  return found.flat().sort((one, other) => other.at - one.at)[0]?.file ?? null;
}

async function openFiles(pid: number): Promise<string[]> {
  if (process.platform !== 'linux') {
    const args = ['-a', '-p', `${pid}`, '-nP', '-Fn'];
    return new Promise((resolve) => execFile('lsof', args, { timeout: 2_000 }, (_, text) => resolve(text.split('\n'))));
  }
  const folder = `/proc/${pid}/fd`;
  const names = await readdir(folder).catch(() => []);
  return Promise.all(names.map((name) => readlink(`${folder}/${name}`).catch(() => '')));
}
