import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { inside } from '../../shared/paths.ts';

/** A chain of links longer than this leads nowhere. */
export const MAX_LINKS = 40;

/**
 * Where a path really lies, with its links followed; for one that does not exist, where it would come to lie.
 * Throws when that cannot be told.
 */
export function realPath(path: string, links = MAX_LINKS): string {
  try {
    // The system's own answer, since it reads "link/.." as a program that opens the file does.
    return realpathSync.native(path);
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code;
    if (code !== 'ENOENT' && code !== 'ENOTDIR') throw error;
  }
  const parent = dirname(path);
  if (parent === path) return path;
  const here = resolve(realPath(parent, links), path.slice(parent.length).replace(/^\/+/, ''));
  if (links > 0 && lstatSync(here, { throwIfNoEntry: false })?.isSymbolicLink()) {
    const target = readlinkSync(here);
    return realPath(isAbsolute(target) ? target : `${dirname(here)}/${target}`, links - 1);
  }
  return here;
}

/** The folders that are open: what changes the disk stays below them. */
export class Roots {
  #roots: string[] = [];

  set(roots: string[]): void {
    const given = Array.isArray(roots) ? roots : [];
    this.#roots = given.filter((root) => typeof root === 'string' && isAbsolute(root)).map((root) => realPath(root));
  }

  allows(path: string): boolean {
    return this.#contain(path, realPath);
  }

  /** Whether an entry lies there itself: a link may lead anywhere, and is moved or deleted without what it leads to. */
  holds(path: string): boolean {
    return this.#contain(path, (path) => {
      const name = basename(path);
      return name === '..' || name === '.' ? realPath(path) : join(realPath(dirname(path)), name);
    });
  }

  #contain(path: string, placeOf: (path: string) => string): boolean {
    if (typeof path !== 'string' || !isAbsolute(path) || this.#roots.length === 0) return false;
    try {
      const place = placeOf(path);
      return this.#roots.some((root) => inside(place, root));
    } catch {
      return false;
    }
  }
}
