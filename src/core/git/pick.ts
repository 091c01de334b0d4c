import type { Outcome } from '../../shared/outcome.ts';
import { refArgument } from './arguments.ts';
import { operationInProgress } from './operation-in-progress.ts';
import { replay } from './replay.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';

/** Repeats a commit on this branch. */
export async function cherryPick(repository: Repository, hash: string, shown?: string): Promise<Outcome> {
  return run(repository, ['cherry-pick'], hash, shown);
}

/** Adds a commit that undoes the given one. */
export async function revert(repository: Repository, hash: string, shown?: string): Promise<Outcome> {
  return run(repository, ['revert', '--no-edit'], hash, shown);
}

async function run(repository: Repository, command: string[], hash: string, shown?: string): Promise<Outcome> {
  const open = operationInProgress(repository);
  // git would begin, and end the one under the name of the other.
  if (open === 'cherry-pick' || open === 'revert') return { ok: false, error: `Finish the ${open} in progress first.` };
  return replay(repository, [...command, ...(await side(repository, hash)), refArgument(hash)], { shown });
}

/** A merge counts as what it brought to the branch it was made on. */
async function side(repository: Repository, hash: string): Promise<string[]> {
  return (await revParse(repository, `${hash}^2`)) === null ? [] : ['--mainline=1'];
}
