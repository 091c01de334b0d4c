import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { knownRepository, Repository } from '../git/repository.ts';

/** One checkout of a repository, as git has it on record. */
export interface Checkout {
  path: string;
  main: boolean;
  branch?: string;
  /** The commit it stands on while it is on no branch. */
  detachedAt?: string;
  locked: boolean;
  lockReason?: string;
  /** Its folder is gone. */
  prunable: boolean;
}

/** The repository a folder belongs to; a bare one is none that could be opened, but has worktrees too. */
export async function repositoryOf(folder: string): Promise<Repository | null> {
  const isBare = existsSync(join(folder, 'HEAD')) && existsSync(join(folder, 'worktrees'));
  return isBare ? new Repository(folder, folder, folder) : knownRepository(folder);
}

const kept = new Map<string, { marks: string; checkouts: Checkout[] }>();

/**
 * The repository's own checkout, then the linked ones as git lists them. The list is asked for every few seconds:
 * git runs again only when its records, or the folders they name, have changed.
 */
export async function listCheckouts(repository: Repository): Promise<Checkout[]> {
  const marks = recordMarks(repository.sharedFolder);
  const known = kept.get(repository.sharedFolder);
  if (known?.marks === marks) return known.checkouts;
  const records = await repository.readNames(['worktree', 'list', '--porcelain', '-z']);
  const checkouts = await Promise.all(parseRecords(records).map((checkout) => settled(checkout, repository)));
  const real = checkouts.filter((checkout) => checkout !== null);
  kept.set(repository.sharedFolder, { marks, checkouts: real });
  return real;
}

/** A few small looks, which take far less time than handing each to another thread would. */
function recordMarks(sharedFolder: string): string {
  const records = join(sharedFolder, 'worktrees');
  const changed = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const marks = namesIn(records).map((name) => {
    const record = join(records, name);
    // A worktree that is moved is written into the same record.
    const folder = folderNamedBy(record);
    return `${name} ${changed(record)} ${folder} ${existsSync(folder)}`;
  });
  return [changed(join(sharedFolder, 'HEAD')), ...marks].join('\n');
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** The ".git" of the checkout that a record is about. */
function folderNamedBy(record: string): string {
  try {
    return readFileSync(join(record, 'gitdir'), 'utf8').replace(/\n$/, '');
  } catch {
    return '';
  }
}

/** Each attribute is a part of its own; an empty one ends the record. */
function parseRecords(parts: string[]): (Checkout & { bare: boolean })[] {
  const checkouts: (Checkout & { bare: boolean })[] = [];
  for (const part of parts) {
    const [key, value] = [part.split(' ', 1)[0]!, part.slice(part.indexOf(' ') + 1)];
    if (key === 'worktree') {
      const main = checkouts.length === 0;
      checkouts.push({ path: value, main, locked: false, prunable: false, bare: false });
    }
    const checkout = checkouts.at(-1)!;
    if (key === 'HEAD') checkout.detachedAt = value;
    if (key === 'branch') {
      checkout.branch = value.replace('refs/heads/', '');
      delete checkout.detachedAt;
    }
    if (key === 'bare') checkout.bare = true;
    if (key === 'prunable') checkout.prunable = true;
    if (key === 'locked') {
      checkout.locked = true;
      if (part !== key) checkout.lockReason = value;
    }
  }
  return checkouts;
}

/** Leaves out the entry of a bare repository, and gives the others the path their own status names. */
async function settled(
  { bare, ...checkout }: Checkout & { bare: boolean },
  asked: Repository,
): Promise<Checkout | null> {
  if (bare) return null;
  // Of a submodule git names the folder of its records here.
  if (checkout.main && asked.gitFolder === asked.sharedFolder) return { ...checkout, path: asked.root };
  const path = await realpath(checkout.path).catch(() => null);
  return path === null ? { ...checkout, prunable: true } : { ...checkout, path };
}
