import { fork, type ChildProcess } from 'node:child_process';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';

interface HostEvents {
  /** A message that the host sent. */
  message?(message: any): void;
  /** The host has ended, or never started. */
  exit?(code: number | null): void;
}

interface HostOptions {
  args?: string[];
  env?: NodeJS.ProcessEnv;
  /** How long (ms) it may take to end what it started. */
  patience?: number;
}

/** A program of our own that works beside the main process and ends with it. */
export class Host {
  static #running = new Set<Host>();
  #child: ChildProcess;
  #ended: Promise<void>;
  #patience: number;

  /** @param script the built entry script; its other side is `serveMain` */
  constructor(
    script: string,
    events: HostEvents = {},
    { args = [], env = process.env, patience = 1_000 }: HostOptions = {},
  ) {
    this.#patience = patience;
    // Own process group: an interrupt typed in the terminal that started us is for the main process alone.
    // What it prints goes through us: at its end it would fall over a terminal that was closed.
    const stdio = ['ignore', 'pipe', 'pipe', 'ipc'] as const;
    this.#child = fork(script, args, { env, serialization: 'advanced', detached: true, stdio: [...stdio] });
    this.#child.stdout!.on('data', (text) => process.stdout.write(text));
    this.#child.stderr!.on('data', (text) => process.stderr.write(text));
    Host.#running.add(this);
    let end = (_code: number | null) => {};
    this.#ended = new Promise<number | null>((resolve) => (end = resolve)).then((code) => {
      Host.#running.delete(this);
      events.exit?.(code);
    });
    this.#child.on('message', (message) => events.message?.(message));
    this.#child.on('exit', end);
    this.#child.on('error', (error) => {
      // A message to a host that has just died is no failure of its own: its end is reported.
      if (this.#child.pid === undefined) {
        console.error(`The host ${script} could not be started:`, error);
        end(null);
      }
    });
  }

  /** Ends every host that still runs, and settles when they have gone. */
  static async endAll(): Promise<void> {
    await Promise.all([...Host.#running].map((host) => host.end()));
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  post(message: unknown): void {
    if (this.#child.connected) this.#child.send({ message });
  }

  /** Hands over a page's socket before it is completed: what it carries never comes through this process. */
  take(request: IncomingMessage, socket: Socket, head: Buffer, channel: string, payload: unknown[]): void {
    if (this.#child.connected) this.#child.send({ headers: request.headers, head, channel, payload }, socket);
    else socket.destroy();
  }

  kill(): void {
    this.#child.kill('SIGKILL');
  }

  /** Lets the host end what it started; one that takes too long is killed. */
  async end(): Promise<void> {
    if (this.#child.connected) this.#child.disconnect();
    const timer = setTimeout(() => this.kill(), this.#patience);
    await this.#ended;
    clearTimeout(timer);
  }
}
