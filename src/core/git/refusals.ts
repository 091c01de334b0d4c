import type { Outcome } from '../../shared/outcome.ts';
import { GitError } from './run-git.ts';

/** Makes the answer of an action out of git's refusal, and leaves our own mistakes to be seen. */
export async function refusals<Result>(job: () => Promise<Outcome<Result>>): Promise<Outcome<Result>> {
  try {
    return await job();
  } catch (error) {
    if (error instanceof GitError) return { ok: false, error: error.message } as Outcome<Result>;
    throw error;
  }
}
