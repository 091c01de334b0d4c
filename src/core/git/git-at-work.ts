import { execFile } from 'node:child_process';
import { readlink } from 'node:fs/promises';
import type { Repository } from './repository.ts';

/** Commands that make commits out of others, behind what may stand before a command. */
const REPLAYS = /^(?: -[cC] \S+| -\S+)* (?:rebase|merge|cherry-pick|revert|pull|am)(?: |$)/;

/**
 * The process of a git that merges, rebases or the like in this checkout, and that none of its changes waits for: it was
 * started in a shell, or by Tarvik before it was last closed. Ask in the checkout's turn.
 */
export async function gitAtWork({ root }: Repository): Promise<number | undefined> {
  const limits = { maxBuffer: 32 * 1024 * 1024 };
  const table = await answerOf('ps', ['-axo', 'pid=,command='], limits);
  const pids = [...table.matchAll(/^\s*(\d+) +(?:\S*\/)?git( .*)$/gm)]
    .filter(([, , words]) => REPLAYS.test(words!))
    .map(([, pid]) => Number(pid));
  const folders = await Promise.all(pids.map(folderOf));
  // Git itself goes to the top folder first.
  return pids.find((_, at) => folders[at] === root);
}

async function folderOf(pid: number): Promise<string | undefined> {
  if (process.platform === 'linux') return readlink(`/proc/${pid}/cwd`).catch(() => undefined);
  return /^n(.*)$/m.exec(await answerOf('lsof', ['-a', '-d', 'cwd', '-Fn', '-p', String(pid)]))?.[1];
}

const answerOf = (program: string, args: string[], limits = {}): Promise<string> =>
  new Promise((resolve) => execFile(program, args, { timeout: 5_000, ...limits }, (_, text) => resolve(text)));
