import { existsSync, readFileSync } from 'node:fs';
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
  // Somebody has committed the one that a series stopped at; the others still wait.
  const next = textIn(join(gitFolder, 'sequencer/todo'));
  if (next.startsWith('pick ')) return 'cherry-pick';
  if (next.startsWith('revert ')) return 'revert';
  return undefined;
}

/**
 * Names what git is part-way through, so that neither another one of its kind nor, by the last word, the same rebase at
 * its next commit is taken for it.
 */
export function stopOf(repository: Repository): string | undefined {
  const operation = operationInProgress(repository);
  const of = (...names: string[]) =>
    names.map((name) => textIn(join(repository.gitFolder, name)).trim()).find(Boolean) ?? '';
  switch (operation) {
    case undefined:
      return undefined;
    case 'merge':
      return `merge ${of('MERGE_HEAD').replaceAll('\n', '+')} 0`;
    case 'rebase': {
      const which = ['orig-head', 'onto'].map((name) => of(`rebase-merge/${name}`, `rebase-apply/${name}`));
      return `rebase ${which.join('+')} ${of('rebase-merge/msgnum', 'rebase-apply/next')}`;
    }
    default:
      return `${operation} ${of('sequencer/head', 'CHERRY_PICK_HEAD', 'REVERT_HEAD')} 0`;
  }
}

/** The branch that a rebase in progress will move; none when HEAD was on none. */
export function branchInRebase({ gitFolder }: Repository): string | undefined {
  const name = textIn(join(gitFolder, 'rebase-merge/head-name')) || textIn(join(gitFolder, 'rebase-apply/head-name'));
  return /^refs\/heads\/(.+)/.exec(name)?.[1];
}

function textIn(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
