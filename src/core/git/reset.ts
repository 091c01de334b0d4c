import type { ResetMode } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { BadArgument, refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

const MODES: readonly unknown[] = ['soft', 'mixed', 'keep', 'hard'] satisfies ResetMode[];

export async function reset(repository: Repository, mode: ResetMode, ref: string): Promise<Outcome> {
  if (!MODES.includes(mode)) throw new BadArgument(`${JSON.stringify(mode)} is no way to reset.`);
  // git would take a file that was only touched for a changed one.
  if (mode === 'keep') await repository.change(['update-index', '-q', '--refresh']);
  return repository.change(['reset', `--${mode}`, refArgument(ref), '--']);
}
