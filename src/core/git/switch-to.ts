import type { Outcome } from '../../shared/outcome.ts';
import type { Repository } from './repository.ts';

export type Switched = Outcome<{ warning?: string }>;

/**
 * Runs what moves the checkout to another branch. Git fails with the hook that runs after the switch, and is content
 * when commits stay behind on no branch, or a file of the branch before: all are done, and worth a warning.
 */
export async function switchTo(repository: Repository, args: string[]): Promise<Switched> {
  const outcome = await repository.change(args);
  const text = outcome.ok ? outcome.output : outcome.error;
  const isWarning = outcome.ok
    ? /^(Warning: you are leaving|error: unable to )/m
    : /^(Switched to |Already on |HEAD is now at )/m;
  return isWarning.test(text) ? { ok: true, warning: text } : outcome;
}
