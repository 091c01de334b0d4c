import type { Outcome } from '../../shared/outcome.ts';
import { LITERAL, pathArguments, PATHS_FROM_INPUT, pathsInput } from './arguments.ts';
import type { Repository } from './repository.ts';
import { withOldNames } from './staged-paths.ts';

/** Puts the last commit's version back into the index; the files stay as they are. */
export async function unstage(repository: Repository, paths: string[]): Promise<Outcome> {
  const names = await withOldNames(repository, pathArguments(repository.root, paths));
  return resetInIndex(repository, names);
}

/** `git restore --staged` would do the same, but not before the first commit. */
export function resetInIndex(repository: Repository, names: string[]): Promise<Outcome> {
  return repository.change([LITERAL, 'reset', '--quiet', ...PATHS_FROM_INPUT], { input: pathsInput(names) });
}
