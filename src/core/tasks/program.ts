import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { accessSync, closeSync, constants, existsSync, openSync, readSync, statSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { GRACE_MS, type Guard, RESTORE_MS } from './guard.ts';
import { groupEnd, signalGroup } from './process-group.ts';

/** How long a program's end waits for a pipe that something it left behind still holds. */
const LEFTOVER_MS = 500;

interface Launch {
  command: string;
  args: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** Its input never ends, though nothing comes: watchers take the end of their input for their own. */
  openInput?: boolean;
  /**
   * It is stopped as with Ctrl+C in a terminal, and has time for what it does then: hooks of a commit move changes
   * aside, put them back on that signal, and die of any other.
   */
  interrupts?: boolean;
}

interface Listener {
  output(stream: 'stdout' | 'stderr', chunk: string): void;
  /** Comes once, after the last output. */
  ended(code: number | null, cancelled: boolean): void;
}

/** A running program with everything it starts: they form a process group of their own. */
export class Program {
  #pipes: Readable[];
  #input: Writable | null;
  #closed: Promise<unknown>;
  #isClosed = false;
  #paused = false;
  /** Output may still wait in a pipe that was paused a moment ago. */
  #wasPaused = false;
  #cancelled = false;
  #over = false;
  #kill: NodeJS.Timeout | undefined;

  private constructor(
    private child: ChildProcess,
    private group: number,
    private guard: Guard,
    private listener: Listener,
    private interrupts: boolean,
  ) {
    this.#pipes = [child.stdout!, child.stderr!];
    guard.watch(group, interrupts ? 'INT' : 'TERM');
    for (const name of ['stdout', 'stderr'] as const) {
      child[name]!.setEncoding('utf8').on('data', (chunk: string) => {
        if (!this.#over) listener.output(name, chunk);
      });
    }
    this.#input = child.stdin;
    // Nothing is ever written there, but a program that closes its input is no error either.
    this.#input?.on('error', () => {});
    // Node.js would end it with the group's first program, while the others still shut down.
    child.stdin = null;
    this.#closed = new Promise((resolve) => child.once('close', resolve)).then(() => {
      this.#isClosed = true;
      // What closed our pipes and lives on is a daemon that means to stay; after a Stop nothing may.
      if (!this.#cancelled || !signalGroup(group, 0)) this.#release();
    });
    child.once('exit', () => void this.#conclude());
  }

  /** Starts a program, or answers in one sentence why it cannot run. */
  static start(launch: Launch, guard: Guard, listener: Listener): Program | string {
    const { command, args, cwd, env, openInput, interrupts = false } = launch;
    // "env" would start, and complain of a program that nobody named.
    if (command.includes('/') && interpreterOf(resolve(cwd, command))?.windows) return whyNot(launch);
    let child: ChildProcess;
    try {
      child = spawn(command, args, {
        cwd,
        env,
        detached: true,
        stdio: [openInput ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      });
    } catch (error) {
      return `${command} could not be started: ${(error as Error).message}.`;
    }
    // The reason for a refused start comes only later, as an event; the answer is due now.
    child.on('error', () => {});
    return child.pid === undefined ? whyNot(launch) : new Program(child, child.pid, guard, listener, interrupts);
  }

  get isCancelled(): boolean {
    return this.#cancelled;
  }

  /** Asks it to end, and all that it started; what does not is killed after a while. */
  cancel(): void {
    if (this.#over || this.#cancelled) return;
    this.#cancelled = true;
    if (!this.interrupts) return this.#terminate();
    signalGroup(this.group, 'SIGINT');
    this.guard.watch(this.group, 'told');
    this.#later(RESTORE_MS, () => this.#terminate());
  }

  /** For whoever does not want to wait; what puts changes back takes its time all the same. */
  hurry(): void {
    if (!this.interrupts) this.#killAll();
  }

  #terminate(): void {
    signalGroup(this.group, 'SIGTERM');
    this.#later(GRACE_MS, () => this.#killAll());
  }

  /** Should Tarvik quit before, the guard does it. */
  #later(ms: number, act: () => void): void {
    this.#kill = setTimeout(act, ms).unref();
  }

  #killAll(): void {
    if (!this.#over) signalGroup(this.group, 'SIGKILL');
    this.#release();
  }

  pause(): void {
    this.#paused = this.#wasPaused = true;
    if (!this.#over) for (const pipe of this.#pipes) pipe.pause();
  }

  resume(): void {
    this.#paused = false;
    for (const pipe of this.#pipes) pipe.resume();
  }

  /** Tells the end once everything is said. */
  async #conclude(): Promise<void> {
    let stopped;
    do {
      stopped = this.#cancelled;
      // What was stopped has ended when all that it started has: only then is its port free again.
      if (stopped) await groupEnd(this.group, (this.interrupts ? RESTORE_MS : 0) + GRACE_MS + LEFTOVER_MS);
      await this.#lastWords();
    } while (stopped !== this.#cancelled);
    this.#over = true;
    this.#input?.destroy();
    if (stopped) this.#release();
    // Something left behind may go on writing; a full or closed pipe would stop it.
    for (const pipe of this.#pipes) pipe.resume();
    this.listener.ended(this.child.exitCode, stopped);
  }

  async #lastWords(): Promise<void> {
    do {
      this.#wasPaused = this.#paused;
      await Promise.race([this.#closed, sleep(LEFTOVER_MS)]);
      // A busy moment may have held up reading as well: what has arrived is read before this goes on.
      await nextTurn();
    } while (this.#wasPaused && !this.#isClosed);
  }

  #release(): void {
    clearTimeout(this.#kill);
    this.guard.release(this.group);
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
  const interpreter = interpreterOf(file);
  if (interpreter?.windows) {
    return `${file} has Windows line ends (CRLF), with which no script runs here. Save it with LF line ends.`;
  }
  if (interpreter && !existsSync(interpreter.path)) {
    return `${file} is a script for ${interpreter.path}, which does not exist.`;
  }
  return `${file} could not be started.`;
}

/** The program that a script names in its first line, and whether that line ends as on Windows. */
function interpreterOf(file: string): { path: string; windows: boolean } | null {
  let opened: number | undefined;
  try {
    opened = openSync(file, 'r');
    const bytes = Buffer.alloc(256);
    const [, path, windows] =
      /^#!\s*(\S+)[^\n]*?(\r?)\n/.exec(bytes.toString('utf8', 0, readSync(opened, bytes))) ?? [];
    return path ? { path, windows: windows !== '' } : null;
  } catch {
    return null;
  } finally {
    if (opened !== undefined) closeSync(opened);
  }
}
