import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { takeLock } from './lock.ts';

const LOCK = 'owner';

/** Takes the first of `folder`, `folder-2`, … that no living program holds. */
export function claimFolder(folder: string): { folder: string; release(): void } {
  for (let number = 1; ; number++) {
    const mine = number === 1 ? folder : `${folder}-${number}`;
    mkdirSync(mine, { recursive: true, mode: 0o700 });
    const release = takeLock(join(mine, LOCK));
    if (release) return { folder: mine, release };
  }
}
