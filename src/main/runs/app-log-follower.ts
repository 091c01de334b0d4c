import type { AndroidAppStart, AndroidAppState } from '../../core/runs/contract.ts';
import { PROCESS_BEGINS } from '../tasks/logcat.ts';
import { FROM_NOW, ShownLog } from './shown-log.ts';

/** One Android app whose log is wanted. */
export interface LoggedApp {
  adb: string;
  /** Where its device was last. */
  serial: string;
  /** Of an emulator, whose serial goes to the next one that starts. */
  avdName?: string;
  /** What the developer calls the device. */
  device: string;
  applicationId: string;
  cwd: string;
}

/** What following needs: a reader of the log runs as a step, and the console says what happens. */
interface LogHost {
  /** Settles once the program has ended. `pick` answers what of its output is shown. */
  stream(
    stepId: string,
    command: string,
    args: string[],
    cwd: string,
    pick?: (output: string) => string,
  ): Promise<{ code: number | null }>;
  cancel(stepId: string): void;
  say(text: string): void;
  /** The serial of its device now; null while that is away. */
  find(app: LoggedApp): Promise<string | null>;
  stateOf(app: LoggedApp): Promise<AndroidAppState>;
  /** The starts of the app that its device remembers, the oldest first. */
  startsOf(app: LoggedApp): Promise<AndroidAppStart[]>;
}

export interface FollowOptions {
  /** The app was just started; its process, if it still has one. */
  launched?: { pid: string | null };
  /** Whoever followed the app before: what it read is not shown again, and what came since is. */
  after?: AppLogFollower;
  /** The same where nobody wanted to see it any more: what came since is not shown. */
  dropped?: AppLogFollower;
  /** Others have spoken there since: the log says anew whose it is. */
  afresh?: boolean;
  /** Whose app it is, where another checkout has put its own on the device: true of what started after `since`. */
  others?: { words: string; since: AndroidAppStart | undefined };
  /** Hears whether the app runs, whenever that changes. */
  onRuns?(runs: boolean): void;
  pollMs?: number;
}

const PID_POLL_MS = 1_500;
/** A reader that ends this soon was refused. */
const REFUSED_WITHIN_MS = 2_000;
/** Its process has ended, but its last words, which tell why, may still be on their way. */
const LAST_WORDS_MS = 300;

/** By their place in the device's list: the times have no year. One that is no longer there is older than all that are. */
const startsAfter = (starts: AndroidAppStart[], last: AndroidAppStart | undefined): AndroidAppStart[] =>
  starts.slice(starts.findLastIndex(({ pid, at }) => pid === last?.pid && at === last.at) + 1);

/**
 * Shows an app's log for as long as it is wanted, across the app's restarts. A process that began meanwhile is read
 * from its first line, also when it has ended before anyone saw it: an app that dies at its start says why only there.
 */
export class AppLogFollower {
  /** Settles when following has ended and its last reader is gone. */
  readonly done: Promise<void>;
  #stopped = false;
  #step: string | null = null;
  #steps = 0;
  #wake: (() => void) | null = null;
  /** The process whose log was shown last. */
  #shown: string | null = null;
  /** The same while nobody else has spoken since. */
  #headed: string | null = null;
  #read: ShownLog | null = null;
  /** What was shown before nobody wanted it any more. */
  #dropped: ShownLog | null = null;
  /** The newest start that has been seen to. */
  #since: AndroidAppStart | undefined;
  #sinceKnown: Promise<unknown> = Promise.resolve();
  #runs: boolean | null = null;
  /** It has said that it waits for the app. */
  #waiting = false;
  /** Somebody has stopped the run: the process that it left says nothing more here, and the next one does. */
  #silent = false;
  /** Its device went away while it was read, or whoever read it. */
  #lostSight = false;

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

  /** Whoever goes on from here begins with the app's next process. */
  silence(): void {
    this.#silent = this.#waiting = true;
  }

  stop(): void {
    if (this.#stopped) return;
    this.#stopped = true;
    if (this.#step !== null) this.host.cancel(this.#step);
    this.#wake?.();
  }

  async #follow(): Promise<void> {
    const { app, host, options } = this;
    const { launched } = options;
    const goesOn = options.after !== undefined;
    // Whoever launched it has told so.
    this.#runs = launched ? true : null;
    if (options.after) await this.#takeOver(options.after);
    else {
      if (options.dropped) this.#dropped = options.dropped.#read;
      this.#dropped?.leaveGap();
      // Else it would keep all that ever followed there.
      delete options.dropped;
      // The newest start is the launch itself, whether or not the app has survived it.
      this.#sinceKnown = host.startsOf(app).then((starts) => (this.#since = starts.at(launched ? -2 : -1)));
    }
    let pid = launched?.pid ?? null;
    let connected = true;
    for (let first = true; !this.#stopped; first = false) {
      if (pid === null) {
        const now = await this.#state();
        if (this.#stopped) return;
        // In silence nobody waits for this device yet.
        if (now.connected !== connected && !this.#silent) {
          host.say(
            now.connected ? `${app.device} is back.\n` : `\n${app.device} is gone. Waiting for it to come back.\n`,
          );
        }
        ({ connected, pid } = now);
        if (!connected) {
          this.#lostSight = true;
          await this.#sleep();
          continue;
        }
      }
      if (this.#silent && pid !== null && pid === this.#shown) {
        pid = null;
        await this.#sleep();
        continue;
      }
      let began = launched !== undefined;
      // Whoever looks at an app that runs need not wait for its past.
      if (!first || pid === null || goesOn) {
        await this.#sinceKnown;
        const shown = this.#shown;
        began = await this.#catchUp(pid);
        // The start that was found may have come after the look at what runs.
        if (pid === null && shown !== this.#shown && !this.#stopped) ({ pid } = await this.#state());
      }
      if (this.#stopped) return;
      this.#silent = false;
      this.#tellRuns(pid !== null);
      if (pid === null) {
        if (!this.#waiting) {
          host.say(
            this.#shown === null
              ? `Waiting for ${app.applicationId} to start.\n`
              : `\n${app.applicationId} stopped. Waiting for it to start again.\n`,
          );
        }
        this.#waiting = true;
        await this.#sleep();
        continue;
      }
      this.#waiting = false;
      this.#announce(pid);
      const start = performance.now();
      const { next, code } = await this.#watch(pid, began);
      if (this.#stopped) return;
      if (next !== pid) {
        pid = next;
        continue;
      }
      if (code !== 0 && performance.now() - start < REFUSED_WITHIN_MS) {
        host.say("\nThis device's logcat cannot filter by process; showing everything.\n");
        await this.#run(FROM_NOW);
        return this.stop();
      }
      pid = null;
      await this.#sleep();
    }
  }

  /** To a log, one that stops reading it is what an unplugged device is. */
  async #takeOver(after: AppLogFollower): Promise<void> {
    await after.#sinceKnown;
    this.#shown = after.#shown;
    this.#read = after.#read;
    this.#since = after.#since;
    this.#silent = after.#silent;
    this.#lostSight = true;
    const isAfresh = this.options.afresh && !this.#silent;
    this.#headed = isAfresh ? null : after.#headed;
    this.#waiting = !isAfresh && after.#waiting;
    // Else it would keep all that ever followed there.
    delete this.options.after;
  }

  /** @param reads its log comes in, so its device is where it was */
  async #state(reads = false): Promise<AndroidAppState> {
    const serial = reads ? this.app.serial : await this.host.find(this.app);
    if (serial === null) return { connected: false, pid: null };
    this.app = { ...this.app, serial };
    return this.host.stateOf(this.app);
  }

  /** @param isOthers what runs now is whose app was put there last */
  #announce(pid: string, isOthers = true): void {
    const { others } = this.options;
    if (pid !== this.#headed) {
      const whose = others && isOthers ? `\n${others.words}` : '';
      this.host.say(`${whose}\n${PROCESS_BEGINS}${this.app.applicationId}, process ${pid}\n`);
    }
    this.#shown = this.#headed = pid;
  }

  #tellRuns(runs: boolean): void {
    if (runs === this.#runs) return;
    this.#runs = runs;
    this.options.onRuns?.(runs);
  }

  /** Fetches what processes have left that are gone by now; answers whether the one that runs began meanwhile. */
  async #catchUp(pid: string | null): Promise<boolean> {
    const starts = await this.host.startsOf(this.app);
    const begun = startsAfter(starts, this.#since);
    this.#since = begun.at(-1) ?? this.#since;
    const cutOff = this.#lostSight && !this.#silent && this.#shown !== null ? [this.#shown] : [];
    this.#lostSight = false;
    const unseen = begun.map((start) => start.pid).filter((one) => one !== this.#shown);
    const ofOthers = startsAfter(starts, this.options.others?.since).map((start) => start.pid);
    for (const gone of [...cutOff, ...unseen]) {
      if (gone === pid || this.#stopped) continue;
      this.#announce(gone, ofOthers.includes(gone));
      await this.#readLog(gone, [], ['-d']);
    }
    return begun.some((start) => start.pid === pid);
  }

  /** Reads one process's log until it ends or the app has another process: answers which one it has then. */
  async #watch(pid: string, began: boolean): Promise<{ next: string | null; code: number | null }> {
    let ended = false;
    // One that is not the process it knew is a newer one.
    const isNewer = this.#read !== null && this.#read.pid !== pid;
    const reading = this.#readLog(pid, began || isNewer ? [] : FROM_NOW).then((code) => {
      ended = true;
      this.#wake?.();
      return code;
    });
    let next: string | null = pid;
    while (!this.#stopped && next === pid) {
      if (!ended) await this.#sleep();
      if (this.#stopped) break;
      next = (await this.#state(!ended)).pid;
      if (ended) break;
    }
    if (next !== pid && !ended) await this.#sleep(LAST_WORDS_MS);
    if (!ended && this.#step !== null) this.host.cancel(this.#step);
    return { next, code: await reading };
  }

  /** Goes on where it was left, else as told. */
  async #readLog(pid: string, first: string[], options: string[] = []): Promise<number | null> {
    if (this.#read?.pid !== pid) this.#read = this.#dropped?.pid === pid ? this.#dropped : new ShownLog(pid);
    const { from, pick } = this.#read.goOn(first);
    const { code } = await this.#run([...options, '--pid', pid, ...from], pick);
    return code;
  }

  async #run(options: string[], pick?: (output: string) => string): Promise<{ code: number | null }> {
    const { adb, serial, cwd } = this.app;
    const step = `${this.console}#log${(this.#steps += 1)}`;
    this.#step = step;
    try {
      return await this.host.stream(step, adb, ['-s', serial, 'logcat', ...options], cwd, pick);
    } catch (error) {
      this.host.say(`\nThe log could not be started: ${(error as Error).message}\n`);
      this.stop();
      return { code: null };
    } finally {
      this.#step = null;
    }
  }

  #sleep(ms = this.options.pollMs ?? PID_POLL_MS): Promise<void> {
    if (this.#stopped) return Promise.resolve();
    return new Promise((resolve) => {
      const wake = () => {
        clearTimeout(timer);
        this.#wake = null;
        resolve();
      };
      const timer = setTimeout(wake, ms);
      this.#wake = wake;
    });
  }
}
