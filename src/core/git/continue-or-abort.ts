import type { GitOperation } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { operationInProgress } from './operation-in-progress.ts';
import type { Repository } from './repository.ts';

/** Goes on with, or takes back, whatever git is part-way through. */
const step =
  (option: '--continue' | '--abort') =>
  async (repository: Repository): Promise<Outcome> => {
    const operation = operationInProgress(repository);
    if (!operation) return { ok: false, error: 'No operation is in progress.' };
    return repository.change([operation, option]);
  };

export const continueOperation = step('--continue');
export const abortOperation = step('--abort');

export const end = (operation: GitOperation, option: '--continue' | '--abort' | '--skip') => (repository: Repository) =>
  repository.change([operation, option]);
