import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';
import type { Readable } from 'node:stream';
import type { Guard } from './guard.ts';

/** How long a program may take to end politely before its whole group is killed. */
const GRACE_MS = 3_000;
/** How long a program's end waits for a pipe that something it left behind still holds. */
const LEFTOVER_MS = 500;

export interface Launch {
  command: string;
  args: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
}

export interface Listener {
  output(stream: 'stdout' | 'stderr', chunk: string): void;
  /** Comes once, after the last output. */
  ended(code: number | null, cancelled: boolean): void;
}

/** A running program with everything it starts: they form a process group of their own. */
export class Program {
  #pipes: Readable[];
  #paused = false;
  #cancelled = false;
  #over = false;
  #leftover: NodeJS.Timeout | undefined;
  #kill: NodeJS.Timeout | undefined;

  private constructor(
    private child: ChildProcess,
    private group: number,
    private guard: Guard,
    private listener: Listener,
  ) {
    this.#pipes = [child.stdout!, child.stderr!];
    guard.watch(group);
    for (const name of ['stdout', 'stderr'] as const) {
      child[name]!.setEncoding('utf8').on('data', (chunk: string) => {
        if (!this.#over) listener.output(name, chunk);
      });
    }
    child.on('exit', () => this.#awaitPipes());
    child.on('close', () => {
      this.#end();
      // What closed our pipes and lives on is a daemon that means to stay; after a Stop nothing may.
      if (!this.#cancelled || !this.#signal(0)) this.#release();
    });
  }

  /** Starts a program, or answers in one sentence why it cannot run. */
  static start(launch: Launch, guard: Guard, listener: Listener): Program | string {
    const { command, args, cwd, env } = launch;
    let child: ChildProcess;
    try {
      child = spawn(command, args, { cwd, env, detached: true, stdio: ['ignore', 'pipe', 'pipe'] });
    } catch (error) {
      return `${command} could not be started: ${(error as Error).message}.`;
    }
    // The reason for a refused start comes only later, as an event; the answer is due now.
    child.on('error', () => {});
    return child.pid === undefined ? whyNot(launch) : new Program(child, child.pid, guard, listener);
  }

  cancel(): void {
    if (this.#over || this.#cancelled) return;
    this.#cancelled = true;
    this.#signal('SIGTERM');
    this.#kill = setTimeout(() => {
      this.#signal('SIGKILL');
      this.#release();
    }, GRACE_MS);
    // Should Tarvik quit before, the guard does it.
    this.#kill.unref();
  }

  pause(): void {
    this.#paused = true;
    if (!this.#over) for (const pipe of this.#pipes) pipe.pause();
  }

  resume(): void {
    if (!this.#paused) return;
    this.#paused = false;
    for (const pipe of this.#pipes) pipe.resume();
    if (this.#leftover) this.#awaitPipes();
  }

  #awaitPipes(): void {
    clearTimeout(this.#leftover);
    this.#leftover = setTimeout(() => {
      // Unread output is still in a paused pipe; resuming starts the wait again.
      if (this.#paused) return;
      // A busy moment may have held up reading as well: what has arrived is read before this runs.
      setImmediate(() => this.#end());
    }, LEFTOVER_MS);
  }

  #end(): void {
    clearTimeout(this.#leftover);
    if (this.#over) return;
    this.#over = true;
    // Something left behind may go on writing; a full or closed pipe would stop it.
    for (const pipe of this.#pipes) pipe.resume();
    this.listener.ended(this.child.exitCode, this.#cancelled);
  }

  #release(): void {
    clearTimeout(this.#kill);
    this.guard.release(this.group);
  }

  #signal(signal: NodeJS.Signals | 0): boolean {
    try {
      return process.kill(-this.group, signal);
    } catch {
      return false;
    }
  }
}

function whyNot({ command, cwd, env }: Launch): string {
  if (!statSync(cwd, { throwIfNoEntry: false })?.isDirectory()) return `The folder ${cwd} does not exist.`;
  const places = command.includes('/')
    ? [resolve(cwd, command)]
    : (env.PATH ?? '').split(delimiter).map((folder) => join(folder || '.', command));
  const file = places.find((place) => statSync(place, { throwIfNoEntry: false })?.isFile());
  if (!file)
    return command.includes('/') ? `${command} does not exist.` : `${command} is not installed, or not on the PATH.`;
  try {
    accessSync(file, constants.X_OK);
  } catch {
    return `${file} is not executable.`;
  }
  return `${file} could not be started.`;
}
