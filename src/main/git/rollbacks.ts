import { isDeepStrictEqual } from 'node:util';
import type { KeptRollback, ReplacedFile } from '../../shared/git.ts';

/** As many as the window lists. */
const LIMIT = 50;

/**
 * What was rolled back is held by no commit: the way back outlives the page that asked for it. It does not outlive
 * Tarvik, for a key pressed the next day would bring back what was thrown away.
 */
export class Rollbacks {
  #kept: KeptRollback[] = [];

  /** The oldest first. */
  get all(): readonly KeptRollback[] {
    return this.#kept;
  }

  keep(folder: string, replaced: ReplacedFile[]): void {
    this.#kept = [...this.#kept, { folder, at: Date.now(), replaced }].slice(-LIMIT);
  }

  forget(folder: string, replaced: ReplacedFile[]): void {
    this.#kept = this.#kept.filter((one) => one.folder !== folder || !isDeepStrictEqual(one.replaced, replaced));
  }
}
