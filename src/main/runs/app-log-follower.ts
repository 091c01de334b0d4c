import type { AndroidAppState } from '../../core/runs/contract.ts';

/** One Android app whose log is wanted. */
export interface LoggedApp {
  adb: string;
  serial: string;
  /** What the developer calls the device. */
  device: string;
  applicationId: string;
  cwd: string;
}

/** What following needs: a reader of the log runs as a step, and the console says what happens. */
export interface LogHost {
  /** Settles with the program's exit code once it has ended. */
  stream(stepId: string, command: string, args: string[], cwd: string): Promise<number | null>;
  cancel(stepId: string): void;
  say(text: string): void;
  stateOf(app: LoggedApp): Promise<AndroidAppState>;
}

export interface FollowOptions {
  /** A process already found. */
  firstPid?: string | null;
  /** A process that was followed already, or null for none: the log begins with the app's next one, in silence. */
  passOver?: string | null;
  pollMs?: number;
}

const PID_POLL_MS = 1_500;
/** A reader that ends this soon was refused. */
const REFUSED_WITHIN_MS = 2_000;
/** The log from now on, instead of all that the device still has. */
const FROM_NOW = ['-T', '1'];

/** Shows an app's log for as long as it is wanted, across the app's restarts. */
export class AppLogFollower {
  /** Settles when following has ended and its last reader is gone. */
  readonly done: Promise<void>;
  #stopped = false;
  #step: string | null = null;
  #steps = 0;
  #wake: (() => void) | null = null;
  #shown: string | null = null;

  /** @param console names the steps; `before` is whoever read a log there until now */
  constructor(
    private app: LoggedApp,
    private host: LogHost,
    private console: string,
    private options: FollowOptions = {},
    before: Promise<void> = Promise.resolve(),
  ) {
    this.done = before.then(() => this.#follow());
  }

  get isStopped(): boolean {
    return this.#stopped;
  }

  /** The process whose log was shown last. */
  get process(): string | null {
    return this.#shown;
  }

  stop(): void {
    if (this.#stopped) return;
    this.#stopped = true;
    if (this.#step !== null) this.host.cancel(this.#step);
    this.#wake?.();
  }

  async #follow(): Promise<void> {
    const { app, host, options } = this;
    const { applicationId } = app;
    let known = options.passOver ?? null;
    let pid = options.firstPid ?? null;
    let waiting = options.passOver !== undefined;
    let connected = true;
    while (!this.#stopped) {
      if (pid === null) {
        const now: AndroidAppState = await host.stateOf(app);
        if (this.#stopped) return;
        // One that begins in silence has nobody waiting for this device yet.
        if (now.connected !== connected && (this.#shown !== null || options.passOver === undefined)) {
          host.say(
            now.connected ? `${app.device} is back.\n` : `\n${app.device} is gone. Waiting for it to come back.\n`,
          );
        }
        ({ connected, pid } = now);
        if (!connected) {
          await this.#sleep();
          continue;
        }
      }
      if (known !== null && pid === known) {
        pid = null;
        await this.#sleep();
        continue;
      }
      known = null;
      if (pid === null) {
        if (!waiting) {
          host.say(
            this.#shown === null
              ? `Waiting for ${applicationId} to start.\n`
              : `\n${applicationId} stopped. Waiting for it to start again.\n`,
          );
        }
        waiting = true;
        await this.#sleep();
        continue;
      }
      waiting = false;
      if (pid !== this.#shown) host.say(`\n▸ Log for ${applicationId}, process ${pid}\n`);
      this.#shown = pid;
      const start = performance.now();
      const { next, code } = await this.#watch(pid);
      if (this.#stopped) return;
      if (next !== pid) {
        pid = next;
        continue;
      }
      if (code !== 0 && performance.now() - start < REFUSED_WITHIN_MS) {
        host.say("\nThis device's logcat cannot filter by process; showing everything.\n");
        await this.#read(FROM_NOW);
        return this.stop();
      }
      pid = null;
      await this.#sleep();
    }
  }

  /** Reads one process's log until it ends or the app has another process: answers which one it has then. */
  async #watch(pid: string): Promise<{ next: string | null; code: number | null }> {
    let ended = false;
    const reading = this.#read(['--pid', pid, ...FROM_NOW]).then((code) => {
      ended = true;
      this.#wake?.();
      return code;
    });
    let next: string | null = pid;
    while (!this.#stopped && next === pid) {
      if (!ended) await this.#sleep();
      if (this.#stopped) break;
      next = (await this.host.stateOf(this.app)).pid;
      if (ended) break;
    }
    if (!ended && this.#step !== null) this.host.cancel(this.#step);
    return { next, code: await reading };
  }

  async #read(options: string[]): Promise<number | null> {
    const { adb, serial, cwd } = this.app;
    const step = `${this.console}#log${(this.#steps += 1)}`;
    this.#step = step;
    try {
      return await this.host.stream(step, adb, ['-s', serial, 'logcat', ...options], cwd);
    } catch (error) {
      this.host.say(`\nThe log could not be started: ${(error as Error).message}\n`);
      this.stop();
      return null;
    } finally {
      this.#step = null;
    }
  }

  #sleep(): Promise<void> {
    if (this.#stopped) return Promise.resolve();
    return new Promise((resolve) => {
      const wake = () => {
        clearTimeout(timer);
        this.#wake = null;
        resolve();
      };
      const timer = setTimeout(wake, this.options.pollMs ?? PID_POLL_MS);
      this.#wake = wake;
    });
  }
}
