/** Programs that end with Tarvik, however that ends: a phone that does not answer would keep its adb waiting for ever. */
import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process';
import { guard } from './guard.ts';
import { signalGroup } from './process-group.ts';

const LONGEST_OUTPUT = 64 * 1024 * 1024;

/** Starts a program in a group of its own, which takes the helpers along that it starts. */
export function spawnGuarded<Child extends ChildProcess = ChildProcess>(
  program: string,
  args: readonly string[],
  options: SpawnOptions,
): Child {
  const child = spawn(program, [...args], { ...options, detached: true });
  const { pid } = child;
  if (pid) {
    guard.watch(pid);
    child.once('close', () => guard.release(pid));
  }
  return child as Child;
}

interface RunLimits {
  /** How long it may take (ms). */
  limit: number;
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** Ends it before its limit. */
  signal?: AbortSignal;
}

export interface Finished {
  /** Null: it did not end by itself. */
  code: number | null;
  stdout: Buffer;
  stderr: string;
  /** Why it has no code. */
  failure: 'could not be started' | 'did not answer' | 'was stopped' | null;
}

/** Runs a program to its end, or to its limit: then it is ended with all that it started. Never rejects. */
export function runToEnd(
  program: string,
  args: readonly string[],
  { limit, cwd, env, signal }: RunLimits,
): Promise<Finished> {
  return new Promise((resolve) => {
    const said = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
    let isOver = false;
    let timer: NodeJS.Timeout | undefined;
    const settle = (code: number | null, failure: Finished['failure']) => {
      if (isOver) return;
      isOver = true;
      clearTimeout(timer);
      signal?.removeEventListener('abort', stop);
      resolve({ code, stdout: Buffer.concat(said.stdout), stderr: String(Buffer.concat(said.stderr)), failure });
    };
    if (signal?.aborted) return resolve({ code: null, stdout: Buffer.alloc(0), stderr: '', failure: 'was stopped' });
    let child: ChildProcess;
    try {
      child = spawnGuarded(program, args, { cwd, env, stdio: ['ignore', 'pipe', 'pipe'] });
    } catch {
      return settle(null, 'could not be started');
    }
    const end = (failure: Finished['failure']) => {
      if (child.pid) signalGroup(child.pid, 'SIGKILL');
      // What it left behind may hold the pipes for ever.
      for (const pipe of [child.stdout, child.stderr]) pipe?.destroy();
      settle(null, failure);
    };
    const stop = () => end('was stopped');
    timer = setTimeout(() => end('did not answer'), limit);
    signal?.addEventListener('abort', stop);
    for (const name of ['stdout', 'stderr'] as const) {
      let size = 0;
      child[name]!.on('data', (chunk: Buffer) => {
        size += chunk.length;
        if (size <= LONGEST_OUTPUT) said[name].push(chunk);
      });
    }
    child.once('error', () => settle(null, 'could not be started'));
    child.once('close', (code) => settle(code, null));
  });
}
