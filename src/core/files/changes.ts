/** New files and folders, new names, copies and moves. Nothing that exists is ever overwritten. */
import { constants, lstatSync, renameSync, type Stats } from 'node:fs';
import { chmod, cp, lstat, mkdir, open, readdir, rm } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, resolve } from 'node:path';
import type { FilePlace } from '../../shared/files.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { inside } from '../../shared/paths.ts';
import { inFolder } from './documents.ts';
import { failure, NO_PATH, OUTSIDE } from './failure.ts';
import { entryAt, otherPlace, placeOf } from './places.ts';
import { realPath, type Roots } from './roots.ts';

/** Links stay links, and what exists stays as it is. */
const COPY = {
  recursive: true,
  verbatimSymlinks: true,
  preserveTimestamps: true,
  force: false,
  errorOnExist: true,
  mode: constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL,
};

const codeOf = (error: unknown): string | undefined => (error as NodeJS.ErrnoException).code;

/** Copying has a code of its own for a name that was taken before it began to write. */
const isTaken = (error: unknown): boolean => ['EEXIST', 'ERR_FS_CP_EEXIST'].includes(codeOf(error)!);

const look = (path: string) =>
  lstat(path).catch((error) => {
    if (codeOf(error) === 'ENOENT') return null;
    throw error;
  });

/** Every change is one of an entry: a link is renamed, never what it leads to. */
function refusal(roots: Roots, path: string): string | null {
  if (typeof path !== 'string' || !isAbsolute(path)) return NO_PATH;
  return roots.holds(path) ? null : OUTSIDE;
}

/** When what was made here was done, for as many as can still be taken back, and how far the clock was ahead. */
const made = new Map<string, { at: number; ahead: number }>();
const MADE = 500;
/** Of one that nobody can set back. */
const clockAhead = () => Date.now() - performance.now();
/** How much (ms) the two may differ by themselves. */
const DRIFT = 100;

/** Where lay what was moved from here: it may be brought back, but through no link that is new. */
const left = new Map<string, FilePlace>();

function noteLeft(path: string, place: FilePlace): void {
  left.delete(path);
  left.set(path, place);
  for (const oldest of left.keys()) if (left.size > MADE) left.delete(oldest);
}

function noteMade(path: string): void {
  made.delete(path);
  // The disk's own clock goes in steps, and is never ahead of this.
  made.set(path, { at: Date.now() + 1, ahead: clockAhead() });
  for (const oldest of made.keys()) if (made.size > MADE) made.delete(oldest);
}

/** Why something that was made here may not simply go again: somebody has written there since. Null when nobody has. */
export async function usedSince(paths: string[]): Promise<string | null> {
  for (const path of paths) {
    const found = await look(path);
    if (!found) return `${basename(path)} is no longer there.`;
    const known = made.get(path);
    // Once the clock was set back, what came later may seem older: whatever holds something stays then.
    const since = known && clockAhead() > known.ahead - DRIFT ? known.at : 0;
    if (await isWritten(path, found, since))
      return `${basename(path)} has been written to since it was made, so it stays.`;
  }
  return null;
}

/** Whether an entry, or any in it, holds something that came later. */
async function isWritten(path: string, found: Stats, since: number): Promise<boolean> {
  if (!found.isDirectory()) return found.size > 0 && found.ctimeMs > since;
  for (const name of await readdir(path)) {
    const entry = await look(join(path, name));
    if (entry && (await isWritten(join(path, name), entry, since))) return true;
  }
  return false;
}

export async function createFile(roots: Roots, path: string): Promise<Outcome> {
  const refused = refusal(roots, path);
  if (refused) return { ok: false, error: refused };
  try {
    await (await open(path, 'wx')).close();
    noteMade(path);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: failure(path, 'created', error) };
  }
}

export async function createDirectory(roots: Roots, path: string): Promise<Outcome> {
  const refused = refusal(roots, path);
  if (refused) return { ok: false, error: refused };
  try {
    await mkdir(path);
    noteMade(path);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: failure(path, 'created', error) };
  }
}

export async function rename(roots: Roots, from: string, to: string): Promise<Outcome> {
  const refused = refusal(roots, from) ?? refusal(roots, to);
  if (refused) return { ok: false, error: refused };
  try {
    const [old, taken] = [await lstat(from), await look(to)];
    // Where capitals do not count, a change of case finds the file itself under its new name.
    const itself = taken?.ino === old.ino && taken.dev === old.dev && from.toLowerCase() === to.toLowerCase();
    if (taken && !itself) return { ok: false, error: `${basename(to)} exists already.` };
    const known = dirname(from) === dirname(to) ? undefined : left.get(to);
    const place = entryAt(to);
    const other = known && otherPlace(to, known, place);
    if (other) return { ok: false, error: `${basename(to)} would come to ${other.path} now.` };
    if (itself) renameSync(from, to);
    else if (known) await inFolder(dirname(place), (folder) => moveTo(from, join(folder, basename(place))));
    else await moveTo(from, to);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: failure(from, 'renamed', error) };
  }
}

/** Copies or moves every source into a folder, up to the first one that fails. */
export async function paste(
  roots: Roots,
  sources: string[],
  destination: string,
  moving: boolean,
): Promise<Outcome & { created: string[] }> {
  const created: string[] = [];
  const refused = refusal(roots, destination);
  if (refused || !roots.allows(destination)) return { ok: false, error: refused ?? OUTSIDE, created };
  if (!Array.isArray(sources)) return { ok: false, error: NO_PATH, created };
  for (const source of sources) {
    if (typeof source !== 'string' || !isAbsolute(source)) return { ok: false, error: NO_PATH, created };
    try {
      const problem = await pasteOne(resolve(source), resolve(destination), moving === true, created);
      if (problem) return { ok: false, error: problem, created };
    } catch (error) {
      return { ok: false, error: failure(source, moving === true ? 'moved' : 'copied', error), created };
    }
  }
  return { ok: true, created };
}

async function pasteOne(source: string, folder: string, moving: boolean, created: string[]): Promise<string | null> {
  const isFolder = (await lstat(source)).isDirectory();
  if (isFolder && inside(realPath(folder), realPath(source)))
    return `${basename(source)} cannot be pasted into itself.`;
  if (moving && realPath(dirname(source)) === realPath(folder)) {
    created.push(source);
    return null;
  }
  const place = placeOf(source, entryAt(source));
  for (;;) {
    const target = await freeName(folder, basename(source), isFolder);
    try {
      await (moving ? moveTo(source, target) : copyTo(source, target));
      if (moving) noteLeft(source, place);
      else noteMade(target);
      created.push(target);
      return null;
    } catch (error) {
      // Somebody else, or the paste before this one, has taken the name since.
      if (!isTaken(error)) throw error;
    }
  }
}

/** "notes.txt", or when that is taken "notes copy.txt", "notes copy 2.txt" and so on. */
async function freeName(folder: string, name: string, isFolder: boolean): Promise<string> {
  const ending = isFolder ? '' : extname(name);
  const stem = name.slice(0, name.length - ending.length);
  for (let copies = 0; ; copies++) {
    const mark = copies === 0 ? '' : copies === 1 ? ' copy' : ` copy ${copies}`;
    const path = join(folder, stem + mark + ending);
    if (!(await look(path))) return path;
  }
}

async function moveTo(source: string, target: string): Promise<void> {
  try {
    // Nothing may come between the last look and the step itself.
    if (lstatSync(target, { throwIfNoEntry: false })) throw Object.assign(new Error(), { code: 'EEXIST' });
    renameSync(source, target);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error;
    await copyTo(source, target);
    await rm(source, { recursive: true });
  }
}

/** A copy that fails half way is taken back, so that nobody mistakes it for the whole. */
async function copyTo(source: string, target: string): Promise<void> {
  const found = await lstat(source);
  const isFolder = found.isDirectory();
  // Only what did not exist before may be taken back.
  if (isFolder) await mkdir(target);
  try {
    await cp(source, target, COPY);
    if (isFolder) await chmod(target, found.mode);
  } catch (error) {
    if (!isTaken(error)) await rm(target, { recursive: true, force: true });
    throw error;
  }
}
