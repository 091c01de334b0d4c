import { ConsoleLog } from './console-log.ts';
import type { LogQuery, LogTail } from './console-log.ts';

/** The reason of a failure may lie far above what a talkative program said since. */
const MAX_LINES = 100_000;
const NEVER_WRITTEN = new ConsoleLog(0);

/** What every console said, for the agents, who read it without the page. A new run goes on in the same log. */
export class ConsoleLogs {
  #logs = new Map<string, ConsoleLog>();
  #waiters = new Map<string, Set<() => void>>();

  write(console: string, chunk: string): void {
    if (!chunk) return;
    let log = this.#logs.get(console);
    if (!log) this.#logs.set(console, (log = new ConsoleLog(MAX_LINES)));
    log.write(chunk);
    for (const wake of [...(this.#waiters.get(console) ?? [])]) wake();
  }

  tail(console: string, query: LogQuery): LogTail {
    return (this.#logs.get(console) ?? NEVER_WRITTEN).tail(query);
  }

  /** Whether a line that matches is there, or comes within `ms`. */
  async waitForLine(console: string, query: LogQuery, ms: number): Promise<boolean> {
    const deadline = performance.now() + ms;
    let { after = 0 } = query;
    for (;;) {
      const { matched, last } = this.tail(console, { ...query, after, count: 0 });
      if (matched > 0) return true;
      // Of what was looked at only the newest line can still change.
      after = Math.max(after, last - 1);
      const left = deadline - performance.now();
      if (left <= 0) return false;
      await this.nextWrite(console, left);
    }
  }

  nextWrite(console: string, ms: number): Promise<void> {
    return new Promise((resolve) => {
      const waiters = this.#waiters.get(console) ?? new Set();
      const wake = () => {
        clearTimeout(timer);
        waiters.delete(wake);
        if (waiters.size === 0) this.#waiters.delete(console);
        resolve();
      };
      const timer = setTimeout(wake, ms);
      this.#waiters.set(console, waiters.add(wake));
    });
  }
}
