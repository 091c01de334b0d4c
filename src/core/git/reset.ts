import type { Outcome } from '../../shared/outcome.ts';
import { BadArgument, refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

/** Moves the branch; "soft" keeps the difference staged, "mixed" in the files only, "hard" not at all. */
export async function reset(repository: Repository, mode: 'soft' | 'mixed' | 'hard', ref: string): Promise<Outcome> {
  if (!['soft', 'mixed', 'hard'].includes(mode)) throw new BadArgument(`${JSON.stringify(mode)} is no way to reset.`);
  return repository.change(['reset', `--${mode}`, refArgument(ref), '--']);
}
