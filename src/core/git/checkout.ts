import type { Outcome } from '../../shared/outcome.ts';
import { refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

/** Switches to a branch or commit; "-" is the one before. The name of a branch that only a remote has makes it here. */
export async function checkout(repository: Repository, ref: string): Promise<Outcome> {
  return repository.change(['checkout', ref === '-' ? ref : refArgument(ref), '--']);
}
