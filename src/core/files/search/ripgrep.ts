import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { closeSync, readFileSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { rgPath } from '@vscode/ripgrep';
import { fileWithoutName } from '../private-folder.ts';

/** Hidden files are searched like others, git's own are not, and what git ignores is left out by default. */
const ALWAYS = ['--no-config', '--no-messages', '--hidden', '--glob=!.git'];

export type Search = ChildProcessByStdio<null, Readable, Readable>;

const running = new Set<Search>();
process.on('exit', () => running.forEach((search) => search.kill('SIGKILL')));

/** No search needs as much memory (bytes), and how often that is looked at (ms). */
const MOST_MEMORY = 2 * 2 ** 30;
const LOOK = 1_000;

export function ripgrep(folder: string, args: string[], input?: string, most = MOST_MEMORY): Search {
  // It opens its input as a file, which a pipe of ours is not.
  const from = input === undefined ? 'ignore' : fileWithoutName(input);
  const search = spawn(rgPath, [...args, ...ALWAYS, './'], { cwd: folder, stdio: [from, 'pipe', 'pipe'] }) as Search;
  if (typeof from === 'number') closeSync(from);
  running.add(search);
  search.once('close', () => running.delete(search));
  search.once('error', () => running.delete(search));
  endGreedy(search, most);
  return search;
}

/** In a project from a stranger an ignore file can be a link to a device: it is read until no memory is left. */
function endGreedy(search: Search, most: number): void {
  const timer = setInterval(() => memoryOf(search.pid) > most && search.kill('SIGKILL'), LOOK).unref();
  search.once('close', () => clearInterval(timer));
  search.once('error', () => clearInterval(timer));
}

/** 0 where the system does not tell. */
function memoryOf(pid: number | undefined): number {
  try {
    return Number(/^VmRSS:\s+(\d+) kB/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0) * 1024;
  } catch {
    return 0;
  }
}
