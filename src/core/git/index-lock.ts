import { copyFile, open, rename, rm, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Outcome } from '../../shared/outcome.ts';
import type { Repository } from './repository.ts';

const FIRST_PAUSE = 20;
const LONGEST_PAUSE = 400;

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

/** Gives `job` a copy of the index that takes the index's place when the job succeeds. */
export async function withIndexLock(repository: Repository, job: (copy: string) => Promise<Outcome>): Promise<Outcome> {
  const index = join(repository.gitFolder, 'index');
  const lock = `${index}.lock`;
  // Named as a lock too: whoever watches the folder leaves those out.
  const copy = `${index}.tarvik.lock`;
  const take = () =>
    open(lock, 'wx').then(
      (file) => file.close(),
      (error: NodeJS.ErrnoException) => error,
    );
  const refusal = await onceUnlocked(take, (error) => error?.code === 'EEXIST');
  if (refusal) return { ok: false, error: lockText(lock, refusal) };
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
    await rm(lock, { force: true });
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
