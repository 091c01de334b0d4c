import { join } from 'node:path';
import { JsonFile } from '../profile/json-file.ts';

/**
 * The worktrees whose set-up has not come to a good end, by their folders. They are noted before it begins: one that
 * was cut off by a quit or a crash is half done too, and can be run again in the next launch.
 */
export class UnfinishedSetups {
  #file: JsonFile<readonly string[]>;
  #known: Promise<ReadonlySet<string>> | null = null;
  #isQuitting = false;
  /** By folder: the set-up that was begun there last. */
  #latest = new Map<string, symbol>();

  constructor(profile: string) {
    this.#file = new JsonFile(join(profile, 'worktree-setups.json'), pathsOf);
  }

  all(): Promise<ReadonlySet<string>> {
    return (this.#known ??= this.#file.read().then((paths) => new Set(paths)));
  }

  /** Notes one that begins. Call the answer after a good end: that counts unless another has begun there meanwhile. */
  begin(path: string): () => Promise<void> {
    const mine = Symbol();
    this.#latest.set(path, mine);
    const noted = this.#note(path, true);
    return async () => {
      await noted;
      // Its worktree may stand elsewhere by now.
      const [place] = [...this.#latest].find(([, latest]) => latest === mine) ?? [];
      if (place !== undefined) await this.forget(place);
    };
  }

  /** @param now where the worktree of a folder is by now; null where there is none any more */
  async move(now: (path: string) => string | null): Promise<void> {
    if (this.#isQuitting) return;
    const placesOf = (path: string) => [now(path)].filter((place) => place !== null);
    const latest = [...this.#latest].flatMap(([path, mark]) => placesOf(path).map((place) => [place, mark] as const));
    this.#latest = new Map(latest);
    const change = (paths: Iterable<string>) => [...paths].flatMap(placesOf);
    this.#known = this.all().then((paths) => new Set(change(paths)));
    await this.#file.update(change).catch(() => {});
  }

  forget(path: string): Promise<void> {
    this.#latest.delete(path);
    return this.#note(path, false);
  }

  async #note(path: string, isUnfinished: boolean): Promise<void> {
    if (this.#isQuitting || (await this.all()).has(path) === isUnfinished) return;
    const change = (paths: Iterable<string>) => [
      ...[...paths].filter((other) => other !== path),
      ...(isUnfinished ? [path] : []),
    ];
    this.#known = this.all().then((paths) => new Set(change(paths)));
    // What cannot be stored is known until the end of this launch.
    await this.#file.update(change).catch(() => {});
  }

  /** What ends from here on is ended by the quit. */
  quit(): void {
    this.#isQuitting = true;
  }
}

const pathsOf = (found: unknown): readonly string[] =>
  Array.isArray(found) ? found.filter((path) => typeof path === 'string') : [];
