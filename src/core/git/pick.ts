import type { Outcome } from '../../shared/outcome.ts';
import { refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

/** Repeats a commit on this branch. */
export async function cherryPick(repository: Repository, hash: string): Promise<Outcome> {
  return repository.change(['cherry-pick', refArgument(hash)]);
}

/** Adds a commit that undoes the given one. */
export async function revert(repository: Repository, hash: string): Promise<Outcome> {
  return repository.change(['revert', '--no-edit', refArgument(hash)]);
}
