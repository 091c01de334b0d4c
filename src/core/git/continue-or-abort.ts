import type { GitOperation } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { operationInProgress } from './operation-in-progress.ts';
import type { Repository } from './repository.ts';

/** A rebase that comes to its next conflict has gone on, though git ends as if it had failed. */
async function goOn(repository: Repository, args: string[]): Promise<Outcome> {
  const outcome = await repository.change(args);
  return !outcome.ok && /^CONFLICT \(/m.test(outcome.error) ? { ok: true } : outcome;
}

/** Goes on with, or takes back, whatever git is part-way through. */
const step =
  (option: '--continue' | '--abort') =>
  async (repository: Repository): Promise<Outcome> => {
    const operation = operationInProgress(repository);
    if (!operation) return { ok: false, error: 'No operation is in progress.' };
    return goOn(repository, [operation, option]);
  };

export const continueOperation = step('--continue');
export const abortOperation = step('--abort');

export const end = (operation: GitOperation, option: '--continue' | '--abort' | '--skip') => (repository: Repository) =>
  goOn(repository, [operation, option]);
