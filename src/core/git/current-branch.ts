import type { Repository } from './repository.ts';
import { GitError } from './run-git.ts';

/** '' where HEAD is on none. Its whole ref is asked for: the short one is another where a tag has the same name. */
export async function currentBranch(repository: Repository): Promise<string> {
  const ref = await repository.read(['symbolic-ref', '--quiet', 'HEAD'], { none: /^/ });
  return ref.trim().replace(/^refs\/heads\//, '');
}

/**
 * Fails unless the branch is checked out that somebody had before them, as `headOf` names it: an agent may have switched
 * since. Ask right before git begins.
 */
export async function needBranch(repository: Repository, shown: string | null | undefined): Promise<void> {
  if (shown == null) return;
  const now = (await currentBranch(repository)) || 'HEAD';
  if (now === shown) return;
  const [is, was] = [now, shown].map((name) => (name === 'HEAD' ? 'no branch' : name));
  throw new GitError(`By now ${is} is checked out, and not ${was}. Nothing was changed.`);
}
