import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { GitStatus } from '../../shared/git.ts';
import type { Repository } from './repository.ts';

/**
 * Changes whenever git itself has changed the checkout: its HEAD, index or an operation in progress (all written by
 * renaming within its folder), its branch, or the upstream. Edited files leave it as it is.
 */
export function checkoutMarks(
  { gitFolder, sharedFolder }: Repository,
  { branch, upstream }: Pick<GitStatus, 'branch' | 'upstream'>,
): string {
  const paths = [gitFolder, join(sharedFolder, 'packed-refs'), join(sharedFolder, 'refs/heads', branch)];
  if (upstream) paths.push(join(sharedFolder, 'refs/remotes', upstream));
  return paths.map(changeTime).join(' ');
}

function changeTime(path: string): number {
  try {
    return statSync(path).mtimeMs;
  } catch {
    return 0;
  }
}
