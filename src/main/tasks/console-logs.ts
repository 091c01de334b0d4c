import { ConsoleLog } from './console-log.ts';
import type { LogQuery, LogTail } from './console-log.ts';

const MAX_LINES = 5_000;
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
    while (this.tail(console, { ...query, count: 0 }).matched === 0) {
      const left = deadline - performance.now();
      if (left <= 0) return false;
      await this.nextWrite(console, left);
    }
    return true;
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
