import type { Outcome } from '../../shared/outcome.ts';
import { refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';

/** Repeats a commit on this branch. */
export async function cherryPick(repository: Repository, hash: string): Promise<Outcome> {
  return repository.change(['cherry-pick', ...(await side(repository, hash)), refArgument(hash)]);
}

/** Adds a commit that undoes the given one. */
export async function revert(repository: Repository, hash: string): Promise<Outcome> {
  return repository.change(['revert', '--no-edit', ...(await side(repository, hash)), refArgument(hash)]);
}

/** A merge counts as what it brought to the branch it was made on. */
async function side(repository: Repository, hash: string): Promise<string[]> {
  return (await revParse(repository, `${hash}^2`)) === null ? [] : ['--mainline=1'];
}
