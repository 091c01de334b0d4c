import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { isHeld, takeLock } from './lock.ts';

const LOCK = 'owner';

export type ClaimedFolder = { folder: string; release(): void };

/** `folder`, `folder-2`, … */
function* numbered(folder: string): Generator<string> {
  yield folder;
  for (let number = 2; ; number++) yield `${folder}-${number}`;
}

/**
 * Takes the first of `folder`, `folder-2`, … that no living program holds.
 * @param suits which of them will do; one that is not there yet does
 */
export function claimFolder(folder: string, suits: (folder: string) => boolean = () => true): ClaimedFolder {
  for (const one of numbered(folder)) {
    const claimed = (!existsSync(one) || suits(one)) && claim(one);
    if (claimed) return claimed;
  }
  throw new Error('There is always one more.');
}

/** Null: a living program holds it. */
export function claim(folder: string): ClaimedFolder | null {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const release = takeLock(join(folder, LOCK));
  return release && { folder, release };
}

/** Whether it is there, and nobody's. */
export const isFree = (folder: string): boolean => existsSync(folder) && !isHeld(join(folder, LOCK));
