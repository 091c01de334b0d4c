import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { closeSync, openSync, unlinkSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { rgPath } from '@vscode/ripgrep';

/** Hidden files are searched like others, git's own are not, and what git ignores is left out by default. */
const ALWAYS = ['--no-config', '--no-messages', '--hidden', '--glob=!.git'];

export type Search = ChildProcessByStdio<null, Readable, Readable>;

const running = new Set<Search>();
process.on('exit', () => running.forEach((search) => search.kill('SIGKILL')));

export function ripgrep(folder: string, args: string[], input?: string): Search {
  const from = input === undefined ? 'ignore' : fileOf(input);
  const search = spawn(rgPath, [...args, ...ALWAYS, './'], { cwd: folder, stdio: [from, 'pipe', 'pipe'] }) as Search;
  if (typeof from === 'number') closeSync(from);
  running.add(search);
  search.once('close', () => running.delete(search));
  search.once('error', () => running.delete(search));
  return search;
}

/** An open file without a name: ripgrep opens its input as a file, which a pipe of ours is not. */
function fileOf(text: string): number {
  const path = join(tmpdir(), `tarvik-${randomUUID()}`);
  const file = openSync(path, 'wx+', 0o600);
  unlinkSync(path);
  writeSync(file, text);
  return file;
}
