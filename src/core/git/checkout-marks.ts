import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitStatus } from '../../shared/git.ts';
import type { Repository } from './repository.ts';

/**
 * Changes whenever git itself has changed the checkout: its HEAD, index or an operation in progress (all written by
 * renaming within its folder), its branch, or the upstream. Edited files leave it as it is.
 */
export async function checkoutMarks(
  { gitFolder, sharedFolder }: Repository,
  { branch, upstream }: Pick<GitStatus, 'branch' | 'upstream'>,
): Promise<string> {
  const paths = [gitFolder, join(sharedFolder, 'packed-refs'), join(sharedFolder, 'refs/heads', branch)];
  if (upstream) paths.push(join(sharedFolder, 'refs/remotes', upstream));
  return (await Promise.all(paths.map(changeTime))).join(' ');
}

async function changeTime(path: string): Promise<number> {
  return (await stat(path).catch(() => null))?.mtimeMs ?? 0;
}
