/**
 * Where a file really lies. Whoever may write in a folder can put a link there, and have us write, or read, where they
 * may not: so a file is known by the place that was opened, and that is looked at once more with each act.
 */
import { lstatSync, readlinkSync } from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import type { FilePlace } from '../../shared/files.ts';
import { inside, movedPath } from '../../shared/paths.ts';
import { isCheckout, recordAt } from '../git/checkout-folder.ts';
import { textOf } from './encodings.ts';
import { MAX_LINKS, realPath } from './roots.ts';

let opened: string[] = [];

export const noteOpened = (folders: string[]): void => void (opened = folders);

/** The outermost checkout, or open folder, around a path: a checkout within another one may itself become a link. */
function topOf(path: string): string | null {
  let top: string | null = null;
  for (let folder = dirname(path); ; folder = dirname(folder)) {
    if (opened.includes(folder) || isCheckout(folder)) top = folder;
    if (folder === dirname(folder)) return top;
  }
}

export function placeOf(path: string, real = realPath(path), top = topOf(path)): FilePlace {
  return { path: top === null ? real : movedPath(real, realPath(top), top), top, record: recordAt(path) ?? undefined };
}

/** Where an entry itself lies, also that of a link. */
export const entryAt = (path: string): string => join(realPath(dirname(path)), basename(path));

/**
 * Where a link leads now that is new; null when the path leads where it did, to a file of its own, or no further than
 * whoever put the link there could write.
 */
export function otherPlace(path: string, known: FilePlace, real = realPath(path)): FilePlace | null {
  // Looked for anew it could be another one: a ".git" can be taken away as well.
  const now = placeOf(path, real, known.top !== null && inside(path, known.top) ? known.top : undefined);
  const isKnown = [known.path, path].includes(now.path) || real === known.path;
  return isKnown || isInReach(path, known.top, now.path) ? null : now;
}

/**
 * A branch in which "CLAUDE.md" is a link to the "AGENTS.md" beside it asks nothing of anybody: who can put a link into a
 * folder can write what lies there. But not what is hidden, as the agents' own settings are, nor git's hooks under any
 * name. Each link on the way has to keep to that: the next one may be somebody else's.
 */
function isInReach(path: string, top: string | null, now: string): boolean {
  if (top === null || !inside(path, top)) return false;
  const realTop = realPath(top);
  for (let links = 0; links < MAX_LINKS; links++) {
    const link = firstLink(top, path);
    if (link === null) return path === now;
    if (!isOurs(link)) return false;
    const folder = dirname(link);
    const target = movedPath(resolve(folder, readlinkSync(link)), realTop, top);
    path = target + path.slice(link.length);
    if (!inside(path, folder) || isGuarded(path, folder)) return false;
  }
  return false;
}

/** Another user may write in this folder alone, and in none below it. */
const isOurs = (link: string): boolean => [0, process.getuid?.()].includes(lstatSync(link).uid);

function firstLink(top: string, path: string): string | null {
  let at = top;
  for (const name of relative(top, path).split(sep)) {
    at = join(at, name);
    if (lstatSync(at, { throwIfNoEntry: false })?.isSymbolicLink()) return at;
  }
  return null;
}

/** Agents that may write in a folder are kept from what is hidden in it, and from the folder that a ".git" file names. */
function isGuarded(path: string, folder: string): boolean {
  let at = folder;
  return relative(folder, path)
    .split(sep)
    .some((name) => {
      const isGitFolder = lstatSync(join(at, 'HEAD'), { throwIfNoEntry: false }) !== undefined;
      at = join(at, name);
      return isGitFolder || name.startsWith('.');
    });
}

/** Whether the worktree is still there in which the file was: another one may hold the very same text. */
export const isInWorktree = (path: string, { record }: FilePlace): boolean =>
  record === undefined || recordAt(path) === record;

/** Some disks know a name by other letters than those it was asked for by. */
const plain = (path: string) => path.normalize().toLowerCase();

/** Whether what was opened lies there: a folder on the way may have become a link in the moment before. */
export function isOpenedAt(descriptor: number, real: string): boolean {
  let found: string;
  try {
    found = textOf(readlinkSync(`/proc/self/fd/${descriptor}`, { encoding: 'buffer' }));
  } catch {
    // Only Linux tells.
    return true;
  }
  // Somebody may just have put another file in its place.
  return [real, `${real} (deleted)`].some((path) => plain(path) === plain(found) && isOneEntry(path, found));
}

/** Where capitals count, ".CODEX" is a folder beside ".codex", or a link to it. */
function isOneEntry(path: string, other: string): boolean {
  if (path === other) return true;
  const [entry, otherEntry] = [path, other].map((one) => lstatSync(one, { throwIfNoEntry: false }));
  return entry?.ino === otherEntry?.ino && isOneEntry(dirname(path), dirname(other));
}
