import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { recordId } from '../git/checkout-folder.ts';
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
  /** What git's record of a linked one is known by, wherever its folder goes. */
  record?: string;
}

/** The repository a folder belongs to; a bare one is none that could be opened, but has worktrees too. */
export async function repositoryOf(folder: string): Promise<Repository | null> {
  const isBare = existsSync(join(folder, 'HEAD')) && existsSync(join(folder, 'worktrees'));
  return isBare ? new Repository(folder, folder, folder) : knownRepository(folder);
}

const kept = new Map<string, { marks: string; checkouts: Checkout[] }>();

/**
 * git moves a folder first and notes it then: meanwhile the worktree seems to be gone. On a busy machine that takes a
 * while (ms); somebody may also move worktrees all the time.
 */
const MOVING_MS = 100;
const MOST_READINGS = 10;

/**
 * The repository's own checkout, then the linked ones as git lists them. The list is asked for every few seconds:
 * git runs again only when its records, or the folders they name, have changed.
 */
export async function listCheckouts(repository: Repository): Promise<Checkout[]> {
  let read: { marks: string; checkouts: Checkout[] } | undefined;
  for (let reading = 1; ; reading++) {
    const records = recordsIn(repository.sharedFolder);
    const marks = [mtime(join(repository.sharedFolder, 'HEAD')), ...records.map(({ marks }) => marks)].join('\n');
    const known = kept.get(repository.sharedFolder);
    if (known?.marks === marks) return known.checkouts;
    // A folder that was deleted stays gone: while the others wait to see that, git has nothing new to tell.
    if (read?.marks !== marks) read = { marks, checkouts: await readCheckouts(repository, records) };
    const { checkouts } = read;
    const isMoving = placesOf(records) !== placesOf(recordsIn(repository.sharedFolder));
    if (reading < MOST_READINGS && (isMoving || isNewlyGone(checkouts, known?.checkouts))) {
      await delay(MOVING_MS);
      continue;
    }
    kept.set(repository.sharedFolder, read);
    return checkouts;
  }
}

async function readCheckouts(repository: Repository, records: WorktreeRecord[]): Promise<Checkout[]> {
  const listed = parseList(await repository.readNames(['worktree', 'list', '--porcelain', '-z']));
  const recorded = listed.map((checkout) => {
    const record = records.find(({ folder }) => folder === checkout.path)?.id;
    return record === undefined || checkout.main ? checkout : { ...checkout, record };
  });
  const checkouts = await Promise.all(recorded.map((checkout) => settled(checkout, repository)));
  return checkouts.filter((checkout) => checkout !== null);
}

const placesOf = (records: WorktreeRecord[]) => records.map(({ id, folder }) => `${id} ${folder}`).join('\n');

const isNewlyGone = (checkouts: Checkout[], before: Checkout[] = []): boolean =>
  checkouts.some(({ record, prunable }) => prunable && before.some((one) => one.record === record && !one.prunable));

const mtime = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;

type WorktreeRecord = { id: string; folder: string; marks: string };

/** A few small looks, which take far less time than handing each to another thread would. */
function recordsIn(sharedFolder: string): WorktreeRecord[] {
  return namesIn(join(sharedFolder, 'worktrees')).map((name) => {
    const record = join(sharedFolder, 'worktrees', name);
    // A worktree that is moved is written into the same record.
    const link = resolve(record, linkIn(record));
    const id = recordId(record);
    return { id, folder: dirname(link), marks: `${id} ${mtime(record)} ${link} ${existsSync(link)}` };
  });
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** The ".git" of the checkout that a record is about. */
function linkIn(record: string): string {
  try {
    return readFileSync(join(record, 'gitdir'), 'utf8').replace(/\n$/, '');
  } catch {
    return '';
  }
}

/** Each attribute is a part of its own; an empty one ends the record. */
function parseList(parts: string[]): (Checkout & { bare: boolean })[] {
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
