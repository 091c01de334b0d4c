import { type FSWatcher, watch } from 'node:fs';
import { basename, dirname } from 'node:path';

/** Several writes of one file within this time (ms) are one change. */
const GATHERING = 50;

/**
 * Tells of changes to single files that no watched folder holds: opened from elsewhere, or through a link that leads
 * out. Their folders are watched, since programs often replace a file; of the others there nobody hears.
 */
export class OutsideFiles {
  #folders = new Map<string, { watcher: FSWatcher; names: Set<string> }>();
  #changed = new Set<string>();

  constructor(private tell: (paths: string[]) => void) {}

  follow(path: string): void {
    const folder = dirname(path);
    const names = this.#folders.get(folder)?.names ?? this.#watch(folder);
    names?.add(basename(path));
  }

  /** Null for a folder that cannot be watched: its files are compared when somebody looks at them. */
  #watch(folder: string): Set<string> | null {
    const names = new Set<string>();
    try {
      const watcher = watch(folder, { persistent: false }, (_, name) => {
        if (name !== null && names.has(name)) this.#notice(`${folder}/${name}`);
        // The folder itself went away; one of that name may come again.
        else if (name === basename(folder)) this.#forget(folder);
      });
      watcher.on('error', () => this.#forget(folder));
      this.#folders.set(folder, { watcher, names });
      return names;
    } catch {
      return null;
    }
  }

  #forget(folder: string): void {
    this.#folders.get(folder)?.watcher.close();
    this.#folders.delete(folder);
  }

  #notice(path: string): void {
    if (this.#changed.size === 0) {
      setTimeout(() => {
        const paths = [...this.#changed];
        this.#changed.clear();
        this.tell(paths);
      }, GATHERING).unref();
    }
    this.#changed.add(path);
  }
}
