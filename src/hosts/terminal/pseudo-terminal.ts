import { spawnSync } from 'node:child_process';
import { accessSync, constants, readSync, statSync, writeSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Socket } from 'node:net';
import pty from '@lydell/node-pty';

/** A program on a pseudo-terminal of its own. */
export interface PseudoTerminal {
  readonly pid: number;
  /** The name of the process in the foreground; throws when it cannot be read. */
  foreground(): string;
  write(text: string): void;
  resize(cols: number, rows: number): void;
  pause(): void;
  resume(): void;
  /** Some programs ignore that. */
  hangUp(): void;
}

export type Launch = {
  program: string;
  args: string[];
  cwd: string;
  env: Record<string, string | undefined>;
  cols: number;
  rows: number;
  output: (text: string) => void;
  exit: (code: number) => void;
};

/** What the library keeps to itself of a terminal. */
type Inside = { fd: number; _socket: Socket };

const RETRY_MS = 4;

/** Starts the program, or throws an error whose message carries the system's reason. */
export function startPseudoTerminal(launch: Launch): PseudoTerminal {
  // The library would start a process that prints the reason and ends, which looks like a shell that left at once.
  checkProgram(launch.program, launch.env.PATH);
  if (!statSync(launch.cwd, { throwIfNoEntry: false })?.isDirectory())
    throw new Error(`there is no folder ${launch.cwd}.`);

  checkRoom();

  const { program, args, cwd, env, cols, rows } = launch;
  const terminal = pty.spawn(program, args, { name: 'xterm-256color', cols, rows, cwd, env });
  const { fd, _socket: socket } = terminal as unknown as Inside;
  const input = new Input(fd);
  // After its program has ended the library reads on for a moment only, and not at all from a paused one.
  const destroy = socket.destroy.bind(socket);
  socket.destroy = (error) => {
    const rest = socket.destroyed ? '' : unread(socket, fd);
    if (rest) launch.output(rest);
    return destroy(error);
  };
  terminal.onData(launch.output);
  terminal.onExit(({ exitCode }) => launch.exit(exitCode));
  // Once closed, the descriptor's number may already belong to another shell.
  (terminal as unknown as { on(event: 'close', done: () => void): void }).on('close', () => input.end());

  return {
    pid: terminal.pid,
    foreground: () => terminal.process,
    write: (text) => input.write(text),
    resize: (cols, rows) => terminal.resize(cols, rows),
    pause: () => terminal.pause(),
    resume: () => terminal.resume(),
    hangUp: () => terminal.kill(),
  };
}

/** What a program printed last and nobody has read; a program that it left running may print for ever. */
function unread(socket: Socket, descriptor: number): string {
  const rest: Buffer[] = [];
  const chunk = Buffer.alloc(64 * 1024);
  try {
    for (let reads = 0; reads < 64; reads++) {
      const length = readSync(descriptor, chunk);
      if (!length) break;
      rest.push(Buffer.from(chunk.subarray(0, length)));
    }
  } catch {
    // Nothing is left, or the terminal is closed on the other side.
  }
  return (socket.read() ?? '') + Buffer.concat(rest).toString();
}

/**
 * Where the machine has no room for another process, the library does not fail: it ends this whole process, and
 * every shell in it.
 */
function checkRoom(): void {
  // Each waits for the next, so that all are there at once.
  const { error, status } = spawnSync('/bin/sh', ['-c', '( ( (:); :); :); :']);
  const reason = (error as NodeJS.ErrnoException | undefined)?.code ?? 'EAGAIN';
  if (error || status) throw new Error(`posix_spawn failed (${reason})`);
}

function checkProgram(program: string, path = ''): void {
  const places = program.includes('/') ? [program] : path.split(delimiter).map((folder) => join(folder, program));
  let reason: unknown;
  for (const place of places) {
    try {
      return accessSync(place, constants.X_OK);
    } catch (error) {
      reason ??= error;
    }
  }
  throw reason ?? new Error(`ENOENT: ${program} is in no folder of the search path`);
}

/**
 * What goes to a program that may not be reading. The library's own write would hold up every shell of the
 * process until this one reads on, for instance when a long text is pasted into a program that sleeps.
 */
class Input {
  #waiting: Buffer[] = [];
  #retry: NodeJS.Timeout | undefined;
  #ended = false;

  constructor(private descriptor: number) {}

  write(text: string): void {
    if (this.#ended || !text) return;
    this.#waiting.push(Buffer.from(text));
    if (!this.#retry) this.#flush();
  }

  end(): void {
    this.#ended = true;
    this.#waiting = [];
    clearTimeout(this.#retry);
  }

  #flush(): void {
    this.#retry = undefined;
    while (this.#waiting.length) {
      const next = this.#waiting[0]!;
      let written = 0;
      try {
        written = writeSync(this.descriptor, next);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') return this.end();
      }
      if (written === next.length) this.#waiting.shift();
      else if (written) this.#waiting[0] = next.subarray(written);
      else {
        this.#retry = setTimeout(() => this.#flush(), RETRY_MS);
        return;
      }
    }
  }
}
