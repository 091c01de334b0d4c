import type { Outcome } from '../../shared/outcome.ts';
import { branchNamed } from './branch-named.ts';
import { replay } from './replay.ts';
import type { Repository } from './repository.ts';

/** Ends with git's text also when it stops at conflicts; the status then names the operation. */
export async function merge(repository: Repository, ref: string, shown?: string): Promise<Outcome> {
  return runMerge(repository, [await branchNamed(repository, ref)], shown);
}

/**
 * While another program holds the index, git leaves a merge open that it has not begun. Concluded, it would count the
 * other branch as merged and hold none of its changes.
 */
export async function runMerge(
  repository: Repository,
  args: string[],
  shown?: string,
): Promise<Outcome<{ output: string }>> {
  const outcome = await replay(repository, ['merge', '--no-edit', ...args], { shown });
  if (!outcome.ok && /^error: unable to write index/im.test(outcome.error))
    await repository.change(['merge', '--quit']);
  return outcome;
}
