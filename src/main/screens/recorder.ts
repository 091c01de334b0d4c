import type { ChildProcess } from 'node:child_process';
import { spawnGuarded } from '../../core/tasks/guarded.ts';
import type { Outcome } from '../../shared/outcome.ts';

/** The most that is kept of what a recorder says. */
const COMPLAINT = 400;
/** How long it may take to write a video's end (ms). */
const END_LIMIT = 60_000;

/** One video in the making. */
export interface Recording {
  start(): Promise<Outcome>;
  /** Settles when nothing more is recorded, for whatever reason. */
  readonly done: Promise<void>;
  /** Brings the video to the capture folder, and ends the recording before when that is wanted. */
  finish(requested: boolean): Promise<Outcome<{ path: string }>>;
}

/** A program that records until it is told to stop, and says why when it cannot. */
export class Recorder {
  /** The last that it said. */
  said = '';
  readonly ended: Promise<Error | null>;
  #child: ChildProcess;

  constructor(program: string, args: string[]) {
    this.#child = spawnGuarded(program, args, { stdio: ['ignore', 'pipe', 'pipe'] });
    for (const output of [this.#child.stdout!, this.#child.stderr!]) {
      output.on('data', (text) => (this.said = (this.said + text).slice(-COMPLAINT)));
    }
    this.ended = new Promise((resolve) => {
      this.#child.on('error', resolve).on('close', () => resolve(null));
    });
  }

  /** Settles once it has recorded for a moment, or said the word; before that it may still refuse. */
  async accepted(moment: number, refusal: () => string, word?: RegExp): Promise<Outcome> {
    let timer: NodeJS.Timeout | undefined;
    const runs = new Promise<'runs'>((resolve) => {
      timer = setTimeout(() => resolve('runs'), moment);
      const listen = () => word?.test(this.said) && resolve('runs');
      for (const output of [this.#child.stdout!, this.#child.stderr!]) output.on('data', listen);
    });
    const first = await Promise.race([runs, this.ended]);
    clearTimeout(timer);
    return first === 'runs' ? { ok: true } : { ok: false, error: first?.message ?? refusal() };
  }

  interrupt(): void {
    this.#child.kill('SIGINT');
  }

  /** Waits until it has written all, and no longer than anybody would. False: it never ended by itself. */
  async finished(): Promise<boolean> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<false>((resolve) => (timer = setTimeout(() => resolve(false), END_LIMIT)));
    const inTime = (await Promise.race([this.ended, late])) !== false;
    clearTimeout(timer);
    if (!inTime) this.#child.kill('SIGKILL');
    return inTime;
  }
}

/** The first thing that a tool said, which is mostly the reason. */
export const firstLine = (text: string): string | undefined =>
  text
    .split('\n')
    .map((line) => line.trim())
    .find(Boolean);
