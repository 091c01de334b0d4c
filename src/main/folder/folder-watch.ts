import type { NativeCore } from '../../core/core.ts';
import type { DiskChanges } from '../../shared/files.ts';

/** The longest that one wait for changes lasts (ms); whatever changes ends it at once. */
const WAIT = 60_000;

/** Follows the open folder on the disk, one at a time. */
export class FolderWatch {
  #running: { stop(): Promise<void> } | null = null;

  constructor(
    private native: () => NativeCore,
    private changed: (changes: DiskChanges) => void,
  ) {}

  /** A folder that cannot be watched is open all the same. */
  async follow(folder: string): Promise<void> {
    await this.stop();
    try {
      this.#running = this.#poll(await this.native().watchStart(folder));
    } catch (error) {
      console.error('Tarvik could not watch the workspace:', error);
    }
  }

  async stop(): Promise<void> {
    const running = this.#running;
    this.#running = null;
    await running?.stop();
  }

  #poll(id: number): { stop(): Promise<void> } {
    let stopped = false;
    const loop = async () => {
      while (!stopped) {
        const changes = await this.native().watchNext(id, WAIT);
        if (changes && !stopped) this.changed(changes);
      }
    };
    const ended = loop().catch(() => {});
    return {
      stop: async () => {
        stopped = true;
        // This lets the wait in flight end at once: nobody who opens another folder has to sit it out.
        await this.native().watchStop(id);
        await ended;
      },
    };
  }
}
