import { lstatSync, readFileSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

/**
 * Whether a folder is a checkout, told without starting git. Like git it passes over a ".git" without a HEAD: agents leave
 * empty ones where they may write, for nobody else to make one there.
 */
export function isCheckout(folder: string): boolean {
  const beside = join(folder, '.git');
  try {
    // HEAD may be a link to a branch without commits.
    if (statSync(beside).isDirectory()) lstatSync(join(beside, 'HEAD'));
    return true;
  } catch {
    return false;
  }
}

/** The nearest checkout from `path` upwards. */
export function checkoutFolder(path: string): string | null {
  for (let folder = path; ; folder = dirname(folder)) {
    if (isCheckout(folder)) return folder;
    if (dirname(folder) === folder) return null;
  }
}

/**
 * What a file or folder is known by while it is renamed; null where there is none, or the disk does not tell. An inode's
 * number is given again, but not with the same time.
 */
export function inodeId(path: string): string | null {
  try {
    const { ino, birthtimeMs } = statSync(path);
    return birthtimeMs ? `${ino} ${birthtimeMs}` : null;
  } catch {
    return null;
  }
}

/** What the checkout that holds a path is known by while its folder is renamed; null where none does. */
export function checkoutAround(path: string): { top: string; id: string } | null {
  const top = checkoutFolder(path);
  const id = top === null ? null : inodeId(join(top, '.git'));
  return top === null || id === null ? null : { top, id };
}

/** Where git keeps a checkout's HEAD and index: in its ".git", or where a file of that name leads. */
export function gitFolderOf(checkout: string): string {
  const beside = join(checkout, '.git');
  try {
    // A folder as it should be, or a pipe out of an archive, on which everybody would wait.
    if (!statSync(beside).isFile()) return beside;
    const [, target] = /^gitdir: (.+)/.exec(readFileSync(beside, 'utf8')) ?? [];
    return target ? resolve(checkout, target.trimEnd()) : beside;
  } catch {
    return beside;
  }
}

/** The record of a linked worktree; null for any other checkout, whose ".git" leads elsewhere. */
export function worktreeRecord(checkout: string): string | null {
  const record = gitFolderOf(checkout);
  return record !== join(checkout, '.git') && basename(dirname(record)) === 'worktrees' ? record : null;
}

/**
 * What the record of a linked worktree is known by, wherever its folder goes. A name is given again once it is free;
 * this file is written when the record is made, and never after.
 */
export const recordId = (record: string): string =>
  `${basename(record)} ${statSync(join(record, 'commondir'), { throwIfNoEntry: false })?.mtimeMs ?? 0}`;

/** The linked worktree that holds a path; null where none does. `id`: as `recordId` tells it. */
export function worktreeAround(path: string): { top: string; record: string; id: string } | null {
  // A repository that lies in a worktree goes where that goes.
  for (let top = path; ; top = dirname(top)) {
    const record = worktreeRecord(top);
    if (record !== null) return { top, record, id: recordId(record) };
    if (dirname(top) === top) return null;
  }
}

/** What the linked worktree is known by that holds a path now; null where none does. */
export const recordAt = (path: string): string | null => worktreeAround(path)?.id ?? null;

/** Where git keeps what all checkouts of a repository share: branches, objects, settings. */
export async function sharedFolderOf(gitFolder: string): Promise<string> {
  try {
    return resolve(gitFolder, (await readFile(join(gitFolder, 'commondir'), 'utf8')).trim());
  } catch {
    return gitFolder;
  }
}
