import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { spawnGuarded } from '../../core/tasks/guarded.ts';
import type { StreamedTarget } from '../devices/device-targets.ts';
import type { Tell } from './android-mirror.ts';

const RESTART_MS = 1_000;
const KILL_GRACE_MS = 1_000;
const COMPLAINT = 400;

export interface HelperTimes {
  /** How long (ms) one is kept that nobody watches, and how long it may take to send again. */
  idle: number;
  resume: number;
}

/** One picture or word of the program: its kind, one letter, and the rest. */
interface HelperMessage {
  type: string;
  body: Buffer;
}

/** The program that streams the screen of one Apple device, for all who look at it. */
export class SimulatorHelper {
  #child: ChildProcessWithoutNullStreams | null = null;
  #watchers = new Set<Tell>();
  /** It has shown the screen before: when it ends now, it is worth starting again. */
  #streamed = false;
  /** The present stream has begun: who joins has to be told. */
  #begun = false;
  #pictures = 0;
  #error = '';
  #restart: NodeJS.Timeout | undefined;
  #idle: NodeJS.Timeout | undefined;
  #resume: NodeJS.Timeout | undefined;
  #closed = false;

  constructor(
    private target: StreamedTarget,
    private times: HelperTimes,
    /** It will not start again. */
    private gone: () => void,
  ) {}

  attach(tell: Tell): void {
    clearTimeout(this.#idle);
    const isFirst = !this.#child && !this.#restart;
    this.#watchers.add(tell);
    if (isFirst) return this.#start();
    if (this.#begun) tell({ kind: 'reset', transport: 'video' });
    this.send({ t: 'resume' });
    this.#expectPicture();
  }

  detach(tell: Tell): void {
    this.#watchers.delete(tell);
    if (this.#watchers.size > 0 || this.#closed) return;
    // Between two runs there is nobody to pause, and the next one would stream for nobody.
    if (!this.#begun) return this.close();
    clearTimeout(this.#resume);
    this.send({ t: 'pause' });
    this.#idle = setTimeout(() => this.close(), this.times.idle);
    this.#idle.unref();
  }

  send(call: { t: string } & Record<string, unknown>): void {
    if (this.#child?.stdin.writable) this.#child.stdin.write(`${JSON.stringify(call)}\n`);
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const timer of [this.#restart, this.#idle, this.#resume]) clearTimeout(timer);
    const child = this.#child;
    child?.stdin.end();
    const timer = setTimeout(() => child?.kill('SIGKILL'), KILL_GRACE_MS);
    child?.once('close', () => clearTimeout(timer));
    this.gone();
  }

  #start(): void {
    this.#restart = undefined;
    if (this.#closed) return;
    this.#error = '';
    const { helper, udid, name, developerDir, physical } = this.target;
    const child = spawnGuarded<ChildProcessWithoutNullStreams>(
      helper,
      physical ? ['--iphone', udid, name] : [udid, developerDir],
      { stdio: 'pipe' },
    );
    this.#child = child;
    const reader = new HelperReader();
    child.stdout.on('data', (chunk: Buffer) => reader.push(chunk).forEach((message) => this.#receive(message)));
    child.stderr.on('data', (text) => (this.#error = (this.#error + text).slice(-COMPLAINT)));
    child.stdin.on('error', () => {});
    const end = () => {
      if (this.#child !== child) return;
      this.#child = null;
      this.#finish();
    };
    child.on('error', end).on('close', end);
  }

  #receive({ type, body }: HelperMessage): void {
    if (type === 'S') {
      this.#begun = true;
      for (const tell of this.#watchers) tell({ kind: 'reset', transport: 'video' });
    } else if (type === 'V') {
      this.#streamed = true;
      this.#pictures++;
      for (const tell of this.#watchers) tell({ kind: 'video', bytes: body, settled: true });
    } else if (type === 'E') this.#error = body.toString();
  }

  #finish(): void {
    if (this.#closed) return;
    this.#begun = false;
    clearTimeout(this.#resume);
    if (this.#watchers.size === 0) return this.close();
    if (this.#streamed) {
      for (const tell of this.#watchers) tell({ kind: 'waiting' });
      this.#restart = setTimeout(() => this.#start(), RESTART_MS);
      return;
    }
    const error = this.#error.trim() || `${this.target.name} is not sending its screen.`;
    for (const tell of this.#watchers) tell({ kind: 'ended', error });
    this.#watchers.clear();
    this.close();
  }

  /** One that was paused may have lost its device without a word. */
  #expectPicture(): void {
    clearTimeout(this.#resume);
    const before = this.#pictures;
    this.#resume = setTimeout(() => {
      if (this.#pictures === before) this.#child?.kill('SIGKILL');
    }, this.times.resume);
  }
}

/** A letter, the length of what follows in four bytes, and that. */
const HEADER = 5;

export class HelperReader {
  #held: Buffer[] = [];
  #length = 0;
  #wanted = HEADER;

  push(chunk: Buffer): HelperMessage[] {
    this.#held.push(chunk);
    this.#length += chunk.length;
    const messages: HelperMessage[] = [];
    while (this.#length >= this.#wanted) {
      const held = this.#held.length === 1 ? this.#held[0]! : Buffer.concat(this.#held);
      const end = HEADER + held.readUInt32BE(1);
      this.#held = [held];
      this.#wanted = end;
      if (held.length < end) break;
      messages.push({ type: held.toString('latin1', 0, 1), body: held.subarray(HEADER, end) });
      this.#held = [held.subarray(end)];
      this.#length -= end;
      this.#wanted = HEADER;
    }
    return messages;
  }
}
