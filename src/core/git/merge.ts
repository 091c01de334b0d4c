import type { Outcome } from '../../shared/outcome.ts';
import { branchNamed } from './branch-named.ts';
import type { Repository } from './repository.ts';

/** Ends with git's text also when it stops at conflicts; the status then names the operation. */
export async function merge(repository: Repository, ref: string): Promise<Outcome> {
  return repository.change(['merge', '--no-edit', await branchNamed(repository, ref)]);
}
