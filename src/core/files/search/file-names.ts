import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, relative, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { FileMatch } from '../../../shared/files.ts';
import { inside } from '../../../shared/paths.ts';
import { Names } from './names.ts';

/** An answer waits this long (ms) for files that just came; then it is made without them. */
const PATIENCE = 40;
/** With more changes than this it is cheaper to read a list again than to find out whether it is still right. */
const WORTH_A_LOOK = 5;
/** Without a watch nobody tells what changed: a list is then read again when it is older than this (ms). */
const UNWATCHED_AGE = 2000;

type List = { names: Names | null; next: Promise<Names> | null; isOld: boolean; readAt: number };

/** Finds files by name, in lists that are read when first needed and again when files have come or gone. */
export class FileNames {
  #lists = new Map<string, List>();

  constructor(private isWatched: (root: string) => boolean) {}

  /** These paths may have come or gone. Most of the time they are files that were saved. */
  touched(paths: string[]): void {
    for (const [root, list] of this.#lists) {
      const here = paths.filter((path) => inside(path, root));
      list.isOld ||= here.length > WORTH_A_LOOK || here.some((path) => !isKnown(list.names, path, root));
    }
  }

  warm(roots: string[]): void {
    for (const root of this.#only(roots)) this.#namesOf(root).catch(() => {});
  }

  async search(roots: string[], query: string, limit: number): Promise<FileMatch[]> {
    const lists = await Promise.all(this.#only(roots).map((root) => this.#namesOf(root)));
    const found = await Promise.all(lists.map((names) => names.search(query, limit)));
    const best = found.length === 1 ? found[0]! : found.flat().sort((a, b) => b.worth - a.worth);
    const matches = best.map(({ match }) => match);
    const named = await fileAt(roots, query.trim());
    return (named ? [named, ...matches.filter(({ path }) => path !== named.path)] : matches).slice(0, limit);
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

  async #namesOf(root: string): Promise<Names> {
    const list = this.#lists.get(root) ?? { names: null, next: null, isOld: true, readAt: -Infinity };
    this.#lists.set(root, list);
    if (!this.isWatched(root) && performance.now() - list.readAt > UNWATCHED_AGE) list.isOld = true;
    if (list.isOld && !list.next) {
      list.isOld = false;
      list.readAt = performance.now();
      list.next = Names.read(root);
      list.next.then(
        (names) => Object.assign(list, { names, next: null }),
        () => Object.assign(list, { isOld: true, next: null }),
      );
    }
    if (!list.next) return list.names!;
    return list.names ? Promise.race([list.next, delay(PATIENCE, list.names)]) : list.next;
  }
}

/** A whole path means its file, also one that git ignores. */
async function fileAt(roots: string[], query: string): Promise<FileMatch | null> {
  for (const root of roots) {
    const path = resolve(root, query);
    const isFile = inside(path, root) && (await stat(path).catch(() => null))?.isFile();
    if (isFile) return { path, relative: relative(root, path), name: basename(path) };
  }
  return null;
}

/** Whether a path is as the list has it: there or not there. What is ignored changes with its rules. */
function isKnown(names: Names | null, path: string, root: string): boolean {
  const relative = path.slice(root.length + 1);
  return names !== null && !relative.endsWith('.gitignore') && names.has(relative) === existsSync(path);
}
