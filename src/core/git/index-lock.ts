import { closeSync, openSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { copyFile, rename, rm, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Outcome } from '../../shared/outcome.ts';
import type { Repository } from './repository.ts';

const FIRST_PAUSE = 20;
const LONGEST_PAUSE = 400;
/** Git leaves its own locks empty, or full of an index. */
const OURS = 'Tarvik ';

/**
 * Tries again for half a second while another git holds the index: each status that somebody asks for in a shell does
 * so for a moment. Only for what takes the lock before it changes anything.
 */
export async function onceUnlocked<T>(act: () => Promise<T>, isLocked: (answer: T) => boolean): Promise<T> {
  for (let pause = FIRST_PAUSE; ; pause *= 2) {
    const answer = await act();
    if (pause > LONGEST_PAUSE || !isLocked(answer)) return answer;
    await sleep(pause);
  }
}

/**
 * Copies the index with its age. A file that was written in the same instant as the index, and is as long as before, git
 * tells by that age alone: to a younger copy it would count as unchanged.
 */
export async function copyIndex(repository: Repository, copy: string): Promise<void> {
  const index = join(repository.gitFolder, 'index');
  const { mtimeMs } = await stat(index);
  await copyFile(index, copy);
  const age = Math.floor(mtimeMs) / 1000;
  await utimes(copy, age, age);
}

/** How a lock says whose it is, and whether its owner has surely ended. */
export type LockNames = { mine: () => string; hasEnded: (name: string) => boolean };

let names: LockNames = { mine: () => String(process.pid), hasEnded: () => false };
/** Without a name nobody can tell, later, whether a lock was left behind. */
export function nameLocks(by: LockNames): void {
  names = by;
}

/** The locks that we hold, by path, until what goes on under them has ended. */
const held = new Map<string, Promise<unknown> | null>();
// Git refuses everybody as long as there is one. What goes on writes into a copy.
process.on('exit', () => {
  for (const lock of held.keys()) rmSync(lock, { force: true });
});

/** Settles once we hold no index: whoever ends before that ends a change half way. */
export async function indexLocksEnd(): Promise<void> {
  while (held.size > 0) await Promise.allSettled(held.values());
}

/** Gives `job` a copy of the index that takes the index's place when the job succeeds. */
export async function withIndexLock(repository: Repository, job: (copy: string) => Promise<Outcome>): Promise<Outcome> {
  const { index, lock, copy } = placesOf(repository);
  const refusal = await onceUnlocked(
    async () => take(lock),
    (error) => error?.code === 'EEXIST',
  );
  if (refusal) return { ok: false, error: lockText(lock, refusal) };
  const work = (async () => {
    try {
      await copyIndex(repository, copy).catch((error: NodeJS.ErrnoException) => {
        // Before the first file is staged there is none.
        if (error.code !== 'ENOENT') throw error;
      });
      const outcome = await job(copy);
      if (outcome.ok) await rename(copy, index);
      return outcome;
    } finally {
      await rm(copy, { force: true });
      // In one go: were we to end in between, the lock of the next git would go as well.
      rmSync(lock, { force: true });
      held.delete(lock);
    }
  })();
  held.set(lock, work);
  return work;
}

function placesOf({ gitFolder }: Repository) {
  const index = join(gitFolder, 'index');
  // Named as a lock too: whoever watches the folder leaves those out.
  return { index, lock: `${index}.lock`, copy: `${index}.tarvik.lock` };
}

/** In one go: a lock that does not say whose it is would stay for good, had we to end in between. */
function take(lock: string): NodeJS.ErrnoException | null {
  let file: number;
  try {
    file = openSync(lock, 'wx');
  } catch (error) {
    return error as NodeJS.ErrnoException;
  }
  try {
    try {
      writeFileSync(file, `${OURS}${names.mine()}\n`);
    } finally {
      closeSync(file);
    }
    held.set(lock, null);
    return null;
  } catch (error) {
    // The disk is full.
    rmSync(lock, { force: true });
    return error as NodeJS.ErrnoException;
  }
}

/** Tarvik was killed while it held the index: nobody else would ever let go of it. */
export function removeLeftLock(repository: Repository): void {
  const { lock, copy } = placesOf(repository);
  if (!isLeft(lock)) return;
  const aside = `${lock}.${process.pid}.lock`;
  try {
    renameSync(lock, aside);
    // Another Tarvik may have done the same a moment ago, and some git hold the index by now.
    if (isLeft(aside)) for (const file of [aside, copy]) rmSync(file, { force: true });
    else renameSync(aside, lock);
  } catch {
    // Another Tarvik was first, or nobody may write here.
  }
}

function isLeft(lock: string): boolean {
  try {
    // Whether a process of somebody else still runs may be hidden from us.
    if (statSync(lock).uid !== process.getuid?.()) return false;
    const text = readFileSync(lock, 'utf8');
    return text.startsWith(OURS) && text.endsWith('\n') && names.hasEnded(text.slice(OURS.length, -1));
  } catch {
    return false;
  }
}

/** In git's words, as for every other change that meets a lock. */
function lockText(lock: string, error: NodeJS.ErrnoException): string {
  if (error.code !== 'EEXIST') return `fatal: Unable to create '${lock}': ${error.message}`;
  return [
    `fatal: Unable to create '${lock}': File exists.`,
    '',
    'Another git process seems to be running in this repository, or one has crashed and left that file behind.',
  ].join('\n');
}
