import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { GitOperation } from '../../shared/git.ts';
import type { Repository } from './repository.ts';

/** What git is part-way through, read from the files it keeps for that. */
export function operationInProgress({ gitFolder }: Repository): GitOperation | undefined {
  const has = (name: string) => existsSync(join(gitFolder, name));
  // First, because a rebase that stops leaves the file of a cherry-pick as well. "applying" is a mailed patch.
  if (has('rebase-merge') || (has('rebase-apply') && !has('rebase-apply/applying'))) return 'rebase';
  if (has('MERGE_HEAD')) return 'merge';
  if (has('CHERRY_PICK_HEAD')) return 'cherry-pick';
  if (has('REVERT_HEAD')) return 'revert';
  return undefined;
}
