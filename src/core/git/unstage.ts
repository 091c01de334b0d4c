import type { Outcome } from '../../shared/outcome.ts';
import { pathArguments } from './arguments.ts';
import { committedFiles, restoreIndex, withOldNames } from './last-commit.ts';
import type { Repository } from './repository.ts';

/** Puts the last commit's version back into the index; the files stay as they are. */
export async function unstage(repository: Repository, paths: string[]): Promise<Outcome> {
  const names = await withOldNames(repository, pathArguments(repository.root, paths));
  const outcome = await restoreIndex(repository, names, await committedFiles(repository));
  // Without the files' dates in the index, every later status would read those files again.
  if (outcome.ok) await repository.change(['update-index', '-q', '--refresh']);
  return outcome;
}
