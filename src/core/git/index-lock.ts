import { copyFile, open, rename, rm } from 'node:fs/promises';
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
    await copyFile(index, copy).catch((error: NodeJS.ErrnoException) => {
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
