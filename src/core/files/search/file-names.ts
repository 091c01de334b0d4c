import { setTimeout as delay } from 'node:timers/promises';
import type { FileMatch } from '../../../shared/files.ts';
import { isInside } from '../roots.ts';
import { Names } from './names.ts';

/** An answer waits this long (ms) for files that just came; then it is made without them. */
const PATIENCE = 100;
/** Without a watch nobody tells what changed: a list is then read again when it is older than this (ms). */
const UNWATCHED_AGE = 2000;

type List = { names: Promise<Names>; next: Promise<Names> | null; isOld: boolean; readAt: number };

/** Finds files by name, in lists that are read when first needed and again when files have come or gone. */
export class FileNames {
  #lists = new Map<string, List>();

  constructor(private isWatched: (root: string) => boolean) {}

  /** Something with one of these paths has come or gone. */
  touched(paths: string[]): void {
    for (const [root, list] of this.#lists) list.isOld ||= paths.some((path) => isInside(path, root));
  }

  warm(roots: string[]): void {
    for (const root of this.#only(roots)) this.#namesOf(root).catch(() => {});
  }

  async search(roots: string[], query: string, limit: number): Promise<FileMatch[]> {
    const lists = await Promise.all(this.#only(roots).map((root) => this.#namesOf(root)));
    const found = await Promise.all(lists.map((names) => names.search(query, limit)));
    const best = found.length === 1 ? found[0]! : found.flat().sort((a, b) => b.worth - a.worth);
    return best.slice(0, limit).map(({ match }) => match);
  }

  async named(roots: string[], names: string[], perName: number): Promise<FileMatch[][]> {
    const lists = await Promise.all(this.#only(roots).map((root) => this.#namesOf(root)));
    const found = lists.map((list) => list.named(names, perName));
    return names.map((_, at) => found.flatMap((matches) => matches[at]!).slice(0, perName));
  }

  /** Lists of folders that nobody asks about any more are let go. */
  #only(roots: string[]): string[] {
    for (const root of this.#lists.keys()) if (!roots.includes(root)) this.#lists.delete(root);
    return roots;
  }

  #namesOf(root: string): Promise<Names> {
    const list = this.#lists.get(root);
    if (!list) {
      const names = Names.read(root);
      names.catch(() => this.#lists.delete(root));
      this.#lists.set(root, { names, next: null, isOld: false, readAt: Date.now() });
      return names;
    }
    if (!this.isWatched(root) && Date.now() - list.readAt > UNWATCHED_AGE) list.isOld = true;
    if (list.isOld && !list.next) {
      list.isOld = false;
      list.readAt = Date.now();
      const next = Names.read(root);
      list.next = next;
      next
        .then(() => (list.names = next))
        .catch(() => {})
        .finally(() => (list.next = null));
    }
    return list.next ? Promise.race([list.next, delay(PATIENCE).then(() => list.names)]) : list.names;
  }
}
