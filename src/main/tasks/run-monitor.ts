import { worktreeAround } from '../../core/git/checkout-folder.ts';
import type { RunApp } from '../../shared/runs.ts';
import { pathNow, type WorktreeMark } from '../folder/worktree-mark.ts';
import { ConsoleLog } from './console-log.ts';
import { crashReason, PROCESS_BEGINS } from './logcat.ts';

export type RunPhase =
  | 'idle'
  | 'starting'
  | 'booting'
  | 'building'
  | 'installing'
  | 'launching'
  | 'running'
  | 'succeeded'
  | 'failed'
  | 'stopped';

interface RunState {
  phase: RunPhase;
  session: string | null;
  /** The checkout that is built, by the name that it had then. */
  folder: string | null;
  mode: 'run' | 'build' | null;
  device: string | null;
  app: string | null;
  launched: boolean;
  /** It was launched, and no longer runs: by a crash, or closed by hand. */
  ended: boolean;
  error: string | null;
  startedAt: number | null;
  endedAt: number | null;
}

export interface RunProgress {
  phase: RunPhase;
  session: string;
  folder?: string;
  mode?: 'run' | 'build';
  device?: string;
  app?: string;
  ended?: boolean;
  error?: string;
}

const MAX_LINES = 2_000;
/** Where the reason of a crash is looked for: its traces are long. */
const CRASH_LINES = 500;

export const IDLE: RunState = {
  phase: 'idle',
  session: null,
  folder: null,
  mode: null,
  device: null,
  app: null,
  launched: false,
  ended: false,
  error: null,
  startedAt: null,
  endedAt: null,
};

export const isEnded = (phase: RunPhase) => phase === 'succeeded' || phase === 'failed' || phase === 'stopped';

/** How the current or last run stands, and what it said; an agent waits here for the next change. */
export class RunMonitor {
  #state = IDLE;
  #version = 0;
  #log = new ConsoleLog(MAX_LINES);
  #waiters = new Set<() => void>();
  /** What git knows that checkout by, where it is a worktree. */
  #worktree: WorktreeMark | undefined;

  constructor(private now: () => number = Date.now) {}

  get state(): RunState {
    return this.#state;
  }

  /** Counts the changes. */
  get version(): number {
    return this.#version;
  }

  /** Where the checkout of the run stands now: somebody may have moved it, and another one there. */
  get folder(): string | null {
    const { folder } = this.#state;
    return folder && pathNow(folder, this.#worktree);
  }

  get session(): string | null {
    return this.#state.session;
  }

  get droppedLines(): number {
    return this.#log.droppedLines;
  }

  get isBusy(): boolean {
    const { phase } = this.#state;
    return phase !== 'idle' && !isEnded(phase);
  }

  progress({ phase, session, folder, mode, device, app, ended, error }: RunProgress): void {
    const state = this.#state;
    if (phase === 'starting') {
      this.#log.reset();
      this.#worktree = (folder && worktreeAround(folder)) || undefined;
      const given = { folder: folder ?? null, mode: mode ?? 'run', device: device ?? null };
      this.set({ ...IDLE, phase, session, ...given, startedAt: this.now() });
    } else if (session === state.session) {
      this.set({
        ...state,
        phase,
        app: app ?? state.app,
        launched: state.launched || phase === 'running',
        ended: ended ?? state.ended,
        error: error ?? (isEnded(phase) ? state.error : null),
        endedAt: isEnded(phase) ? this.now() : null,
      });
    }
  }

  /** Keeps what the run's own console says, also after the run; other tasks of the checkout are not its own. */
  output(session: string, chunk: string): void {
    if (session === this.#state.session) this.#log.write(chunk);
  }

  tail(count: number, filter?: string): { lines: string[]; total: number } {
    const { lines, matched } = this.#log.tail({ count, filter });
    return { lines: lines.map((line) => line.text), total: matched };
  }

  /** Why the app crashed, in its own words; null where its last process ended otherwise. */
  get crash(): string | null {
    const { lines } = this.tail(CRASH_LINES);
    return crashReason(lines.slice(lines.findLastIndex((line) => line.startsWith(PROCESS_BEGINS)) + 1));
  }

  /** The app that is followed; none before it was launched, or once the run is over. */
  get app(): RunApp | undefined {
    const { phase, session, launched, ended } = this.#state;
    if (phase !== 'running' || !launched || session === null) return undefined;
    return { session, state: !ended ? 'running' : this.crash === null ? 'ended' : 'crashed' };
  }

  /** Whether the state has changed since that version, or does within `ms`. */
  waitForChange(since: number, ms: number): Promise<boolean> {
    if (this.#version !== since) return Promise.resolve(true);
    if (ms <= 0) return Promise.resolve(false);
    return new Promise((resolve) => {
      const settle = (changed: boolean) => {
        clearTimeout(timer);
        this.#waiters.delete(wake);
        resolve(changed);
      };
      const wake = () => settle(true);
      const timer = setTimeout(() => settle(false), ms);
      this.#waiters.add(wake);
    });
  }

  /** Waits until the run stands so, at most for `ms`. */
  async until(ms: number, isThere: () => boolean): Promise<void> {
    const deadline = performance.now() + ms;
    while (!isThere()) {
      const left = deadline - performance.now();
      if (left <= 0) return;
      await this.waitForChange(this.#version, left);
    }
  }

  set(state: RunState): void {
    this.#state = state;
    this.#version += 1;
    for (const wake of [...this.#waiters]) wake();
  }
}
