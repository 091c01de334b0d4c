import type { ChildProcess } from 'node:child_process';
import { type Finished, runToEnd, spawnGuarded } from '../../core/tasks/guarded.ts';
import type { MirrorEvent } from '../../shared/devices.ts';
import type { AndroidTarget } from '../devices/device-targets.ts';
import { pictureIn } from '../devices/device-inspector.ts';
import { type AndroidInput, inputLine, TEXT_LIMIT } from './android-input.ts';
import { onDisplay, RecorderRun } from './recorder-run.ts';

/** What a mirror tells whoever looks at it. */
export type Told<Event = MirrorEvent> = Event extends MirrorEvent ? Omit<Event, 'mirrorId'> : never;
export type Tell = (event: Told) => void;

/** A recording's time limit (s) on a device that has one. */
export const TIME_LIMIT = 180;
/** The longest that video waits to be sent (ms), and how much of it goes at once. */
const FLUSH_MS = 8;
const FLUSH_BYTES = 256 * 1024;
/** After this silence (ms) a picture is whole. */
const QUIET_MS = 4;
const RESTART_MS = 120;
/** Recordings that a device may refuse before it is asked for stills instead. */
const FIRST_TRIES = 2;
const QUIET_FAILURES = 2;
/** The same of one that could record before: another program may need its encoder for good. */
const LATER_REFUSALS = 5;
const HEARTBEAT_MISSES = 2;
const HEARTBEAT_LIMIT = 2_500;
const REFRESH_FLOOR = 1_500;
const STILL_MS = 220;
const STILL_LIMIT = 10_000;
const EMPTY_STILLS = 10;
/** The longest that letters wait (ms): a shell may not say that it has typed those before. */
const TYPING_MS = 2_000;

type Timer = 'restart' | 'flush' | 'quiet' | 'handover' | 'heartbeat' | 'typing';

/** In ms; a test is in a hurry. */
export interface MirrorTimes {
  /** The first pause after a recording that sent nothing, and the longest. */
  retry: number;
  retryCap: number;
  heartbeat: number;
  /** The longest that a recording may take to begin. */
  silence: number;
  /** How long before the limit the next recording begins. */
  overlap: number;
}

/**
 * The live screen of one Android device: recordings that follow each other without a gap, for as long as somebody
 * looks, whatever happens to the cable; stills where a device cannot record; and the way back for fingers and keys.
 */
export class AndroidMirror {
  ended = false;
  /** The device could not record. */
  stillsOnly = false;
  #limit = TIME_LIMIT;
  /** Where the device was when it was last looked for. */
  #target: AndroidTarget | null = null;
  #current: RecorderRun | null = null;
  /** Started early, to take over before the current one reaches its limit. */
  #next: RecorderRun | null = null;
  #shell: ChildProcess | null = null;
  #opening = false;
  /** They wait for the shell. */
  #lines: string[] = [];
  /** Still to be typed. */
  #letters = '';
  #still: ChildProcess | null = null;
  #timers: Partial<Record<Timer, NodeJS.Timeout>> = {};
  #pending: Buffer[] = [];
  #pendingBytes = 0;
  /** Counts what arrived, to tell whether anything did. */
  #received = 0;
  #streamed = false;
  #failures = 0;
  /** The page has been told that the device is away. */
  #away = false;
  #misses = 0;
  #asking = false;
  /** As "1080x2400": the other way round once it is turned. */
  #display: string | null = null;
  #refreshedAt = -Infinity;
  #stillShown = false;
  #emptyStills = 0;

  constructor(
    private name: string,
    /** Where the device is now; null while it is away. An emulator's port goes to the next one that starts. */
    private find: () => Promise<AndroidTarget | null>,
    /** Null while nobody looks. */
    private tell: Tell | null,
    private times: MirrorTimes,
    limitOf: (target: AndroidTarget) => Promise<number>,
  ) {
    void this.#look().then(async (target) => {
      if (target) this.#limit = await limitOf(target);
      await this.#record();
    });
    this.#timers.heartbeat = setInterval(() => void this.#listen(), times.heartbeat);
  }

  /** Before each connection: no picture and no key of it may be another device's. */
  async #look(): Promise<AndroidTarget | null> {
    // A phone keeps its serial, and one that is away refuses the connection.
    if (this.#target && !this.#target.serial.startsWith('emulator-')) return this.#target;
    const target = await this.find().catch(() => null);
    this.#target = target ?? this.#target;
    return target;
  }

  /** Nobody looks for now; it goes on, so that the next page finds it running. */
  mute(): void {
    this.tell = null;
  }

  showTo(tell: Tell): void {
    this.tell = tell;
    if (this.#away) tell({ kind: 'waiting' });
    if (this.stillsOnly) tell({ kind: 'reset', transport: 'images' });
    else {
      // The new page can begin with a whole picture only, and a recording begins with one. What is left of this one it
      // could not read, and between two of them nothing else would tell it to begin.
      this.#pending = [];
      this.#pendingBytes = 0;
      tell({ kind: 'reset', transport: 'video' });
      this.refresh(true);
    }
  }

  /** Starts the recording anew, for the whole picture at its beginning. */
  refresh(force = false): void {
    if (this.ended || this.stillsOnly || !this.#current || this.#current.mode === 'deciding') return;
    const now = performance.now();
    if (!force && now - this.#refreshedAt < REFRESH_FLOOR) return;
    this.#refreshedAt = now;
    this.#endRecordings();
  }

  /**
   * Letters wait until those before them are typed, and are then typed together: on an old phone each command takes up
   * to a second.
   */
  input(given: AndroidInput): void {
    if (this.ended) return;
    if (given.kind !== 'text') {
      this.#type();
      return void this.#tellShell(inputLine(this.#onDisplay(given)));
    }
    if (this.#letters.length + given.text.length > TEXT_LIMIT) this.#type();
    this.#letters += given.text;
    if (!this.#timers.typing) this.#type();
  }

  #type(): void {
    clearTimeout(this.#timers.typing);
    delete this.#timers.typing;
    const line = inputLine({ kind: 'text', text: this.#letters });
    this.#letters = '';
    if (line === null) return;
    this.#after('typing', TYPING_MS, () => this.#type());
    void this.#tellShell(`${line}\necho`);
  }

  /** One shell for all that is typed and touched: a program for each would come too late. */
  async #tellShell(line: string | null): Promise<void> {
    if (line === null) return;
    this.#lines.push(line);
    if (this.#opening) return;
    if (!this.#shell || this.#shell.exitCode !== null || this.#shell.signalCode !== null) {
      this.#opening = true;
      const target = await this.#look();
      this.#opening = false;
      if (this.ended) return;
      if (!target) return this.#forgetInput();
      this.#shell = this.#openShell(target);
    }
    for (const each of this.#lines.splice(0)) this.#shell.stdin!.write(`${each}\n`);
  }

  /** Whoever typed it has seen the device go, and it may come back as somebody else looks. */
  #forgetInput(): void {
    this.#lines = [];
    this.#letters = '';
    clearTimeout(this.#timers.typing);
    delete this.#timers.typing;
  }

  /** The picture may be smaller than the display, and have bars where the shapes differ. */
  #onDisplay(given: AndroidInput): AndroidInput {
    const shrunk = this.#current?.shrunk;
    if (!shrunk) return given;
    const place = (x: number, y: number) => onDisplay([x, y], shrunk);
    if (given.kind === 'tap') {
      const [x, y] = place(given.x, given.y);
      return { ...given, x, y };
    }
    return given.kind === 'swipe' ? { ...given, from: place(...given.from), to: place(...given.to) } : given;
  }

  stop(): void {
    if (this.ended) return;
    this.ended = true;
    for (const timer of Object.values(this.#timers)) clearTimeout(timer);
    this.#pending = [];
    this.#endRecordings();
    this.#still?.kill('SIGKILL');
    this.#shell?.stdin!.end();
    this.#shell?.kill();
  }

  // Recordings

  async #record(): Promise<void> {
    const target = await this.#look();
    if (this.ended || this.stillsOnly) return;
    if (!target) {
      if (this.#streamed) return this.#fail(false);
      // Who does not answer has refused nothing: stills would come no sooner, and stay.
      this.#goAway();
      return this.#after('restart', this.times.retryCap, () => this.#record());
    }
    this.#current = this.#startRecording(target);
    this.#planHandover(this.#current);
  }

  #startRecording(target: AndroidTarget): RecorderRun {
    return new RecorderRun(target, this.#limit, this.times.silence, {
      video: (run, bytes) => this.#receive(run, bytes),
      end: (run) => this.#finish(run),
    });
  }

  #endRecordings(): void {
    this.#next?.kill();
    this.#current?.kill();
  }

  #planHandover(run: RecorderRun): void {
    clearTimeout(this.#timers.handover);
    if (this.#limit === 0) return;
    const due = run.startedAt + this.#limit * 1000 - this.times.overlap - performance.now();
    this.#after('handover', due, async () => {
      const target = await this.#look();
      if (target && !this.ended && this.#current === run) this.#next ??= this.#startRecording(target);
    });
  }

  #receive(run: RecorderRun, bytes: Buffer): void {
    if (this.ended) return;
    if (run === this.#next) this.#takeOver(run);
    if (run !== this.#current) return;
    this.#streamed = true;
    this.#failures = 0;
    this.#away = false;
    this.#received++;
    this.#pending.push(bytes);
    this.#pendingBytes += bytes.length;
    this.#waitForQuiet();
    if (this.#pendingBytes >= FLUSH_BYTES) this.#flush();
    else if (!this.#timers.flush) this.#after('flush', FLUSH_MS, () => this.#flush());
  }

  /** A timer that is due runs before what has arrived is read: after a busy moment there may be more of the picture. */
  #waitForQuiet(): void {
    clearTimeout(this.#timers.quiet);
    this.#after('quiet', QUIET_MS, () => {
      const before = this.#received;
      setImmediate(() => {
        if (!this.ended && this.#received === before) this.#flush(true);
      });
    });
  }

  /** The page keeps the last picture until the new stream has brought its first: nothing shows of the change. */
  #takeOver(run: RecorderRun): void {
    const old = this.#current;
    this.#flush();
    this.tell?.({ kind: 'reset', transport: 'video' });
    this.#current = run;
    this.#next = null;
    old?.kill();
    this.#planHandover(run);
  }

  #finish(run: RecorderRun): void {
    if (run === this.#next) this.#next = null;
    if (run !== this.#current) return;
    this.#current = null;
    clearTimeout(this.#timers.handover);
    if (this.ended) return;
    this.#flush();
    if (run.mode !== 'video') return this.#fail(run.mode === 'text');
    this.tell?.({ kind: 'reset', transport: 'video' });
    this.#after('restart', RESTART_MS, () => this.#record());
  }

  /**
   * A recording ended before it sent any picture.
   * @param refused the device is there, and said why it cannot
   */
  #fail(refused: boolean): void {
    const { retry, retryCap } = this.times;
    const again = (pause: number) => this.#after('restart', pause, () => this.#record());
    if (!this.#streamed && this.#limit === 0) {
      // It said that it can do without a limit, and perhaps cannot.
      this.#limit = TIME_LIMIT;
      return again(RESTART_MS);
    }
    this.#failures++;
    if (!this.#streamed) return this.#failures < FIRST_TRIES ? again(retry) : this.#fallBackToStills();
    if (refused && this.#failures >= LATER_REFUSALS) return this.#fallBackToStills();
    if (this.#failures >= QUIET_FAILURES) this.#goAway();
    again(Math.min(retry * 2 ** (this.#failures - 1), retryCap));
  }

  #goAway(): void {
    if (this.#away) return;
    this.#away = true;
    // It hangs on a connection that nobody has the other end of.
    this.#shell?.kill('SIGKILL');
    this.#shell = null;
    this.#forgetInput();
    this.tell?.({ kind: 'waiting' });
  }

  /** A pulled cable does not always end the recording: whether the device is there has to be asked. */
  async #listen(): Promise<void> {
    if (this.#asking || !this.#streamed) return;
    this.#asking = true;
    const { code, stdout } = await this.#ask('get-state');
    this.#asking = false;
    if (this.ended) return;
    this.#misses = code === 0 && String(stdout).trim() === 'device' ? 0 : this.#misses + 1;
    if (this.#misses === 0) void this.#followTurns();
    if (this.#misses !== HEARTBEAT_MISSES) return;
    this.#goAway();
    this.#endRecordings();
  }

  #ask(...args: string[]): Promise<Finished> {
    const { adb, serial } = this.#target!;
    return runToEnd(adb, ['-s', serial, ...args], { limit: HEARTBEAT_LIMIT });
  }

  /** A recording keeps the shape it began with: once the device is turned, its picture is small and taps go astray. */
  async #followTurns(): Promise<void> {
    const { stdout } = await this.#ask('shell', 'dumpsys window displays');
    const display = /\bcur=(\d+x\d+)/.exec(String(stdout))?.[1];
    if (this.ended || !display || display === this.#display) return;
    if (this.#display !== null) this.refresh(true);
    this.#display = display;
  }

  // Stills

  #fallBackToStills(): void {
    this.stillsOnly = true;
    this.tell?.({ kind: 'reset', transport: 'images' });
    void this.#grab();
  }

  async #grab(): Promise<void> {
    const target = await this.#look();
    if (this.ended) return;
    if (!target) return this.#keepStill(null);
    const { adb, serial } = target;
    const parts: Buffer[] = [];
    const still = spawnGuarded(adb, ['-s', serial, 'exec-out', 'screencap', '-p'], {
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: STILL_LIMIT,
      killSignal: 'SIGKILL',
    });
    this.#still = still;
    still.stdout!.on('data', (part: Buffer) => parts.push(part));
    const end = () => {
      if (this.#still !== still || this.ended) return;
      this.#still = null;
      this.#keepStill(pictureIn(Buffer.concat(parts)));
    };
    still.on('error', end).on('close', end);
  }

  #keepStill(picture: Buffer | null): void {
    if (picture) {
      this.#emptyStills = 0;
      this.#stillShown = true;
      this.#away = false;
      this.tell?.({ kind: 'image', bytes: picture });
    } else if (++this.#emptyStills >= EMPTY_STILLS) {
      if (!this.#stillShown) {
        this.tell?.({ kind: 'ended', error: `${this.name} is not sending its screen.` });
        return this.stop();
      }
      this.#goAway();
    }
    this.#after('restart', this.#away ? 1_000 : STILL_MS, () => this.#grab());
  }

  // What goes out

  /** @param settled the last bytes end a picture */
  #flush(settled = false): void {
    clearTimeout(this.#timers.flush);
    delete this.#timers.flush;
    if (this.#pendingBytes === 0 && !settled) return;
    const bytes = Buffer.concat(this.#pending);
    this.#pending = [];
    this.#pendingBytes = 0;
    this.tell?.({ kind: 'video', bytes, ...(settled && { settled }) });
  }

  #openShell({ adb, serial }: AndroidTarget): ChildProcess {
    const shell = spawnGuarded(adb, ['-s', serial, 'shell'], { stdio: ['pipe', 'pipe', 'ignore'] });
    // What it was to type is typed.
    shell.stdout!.on('data', () => this.#shell === shell && this.#type());
    shell.on('error', () => {
      if (this.#shell === shell) this.#shell = null;
    });
    // Nobody is told: the view says by itself that the device is away.
    shell.stdin!.on('error', () => {});
    return shell;
  }

  #after(name: Timer, pause: number, run: () => unknown): void {
    clearTimeout(this.#timers[name]);
    this.#timers[name] = setTimeout(() => {
      delete this.#timers[name];
      if (!this.ended) run();
    }, pause);
  }
}
