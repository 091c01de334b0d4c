import type { DiskChanges } from '../../shared/files.ts';

/** With more changes than this the page is better off reading everything again. */
const MAX_PATHS = 500;

/** Changes on their way to the one who waits for them. */
export class ChangeQueue {
  #paths = new Set<string>();
  #count = 0;
  #bulk = false;
  #waiting: (() => void) | null = null;

  add(paths: Iterable<string>, count: number, all = false): void {
    for (const path of paths) this.#paths.add(path);
    this.#count += count;
    this.#bulk ||= all || this.#paths.size > MAX_PATHS;
    if (this.#bulk) this.#paths.clear();
    if (this.#isFilled) this.#waiting?.();
  }

  get #isFilled(): boolean {
    return this.#bulk || this.#paths.size > 0;
  }

  /** What has gathered since the last call, as soon as there is something, or null after `ms`. */
  async next(ms: number): Promise<DiskChanges | null> {
    this.release();
    if (!this.#isFilled) {
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, ms);
        this.#waiting = () => {
          clearTimeout(timer);
          resolve();
        };
      });
      this.#waiting = null;
    }
    if (!this.#isFilled) return null;
    const changes = { paths: [...this.#paths], bulk: this.#bulk, count: this.#count };
    this.#paths.clear();
    this.#count = 0;
    this.#bulk = false;
    return changes;
  }

  /** Lets the call that waits answer at once. */
  release(): void {
    this.#waiting?.();
  }
}
