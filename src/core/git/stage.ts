import type { Outcome } from '../../shared/outcome.ts';
import { pathArguments, pathsInput } from './arguments.ts';
import type { Repository } from './repository.ts';

/**
 * Puts files into the index as they are on disk: changed, new, deleted, or resolved after a conflict. `git add` would
 * refuse the whole list for one file that has vanished meanwhile, and takes ten seconds for 30,000 of them.
 */
export async function stage(repository: Repository, paths: string[]): Promise<Outcome> {
  const input = pathsInput(pathArguments(repository.root, paths));
  return repository.change(['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], { input });
}
