import type { NativeWorktreeCheck } from '../../shared/worktrees.ts';
import { knownRepository, type Repository } from '../git/repository.ts';
import { GitError } from '../git/run-git.ts';
import { readStatus } from '../git/status.ts';
import { listCheckouts, type Checkout } from './checkouts.ts';
import { changedFiles } from './summaries.ts';

/** What removing a worktree would lose. */
export async function checkWorktree(repository: Repository, path: string): Promise<NativeWorktreeCheck> {
  const checkout = await worktreeAt(repository, path);
  const { branch, locked } = checkout;
  const [changed, unmergedCommits] = await Promise.all([countChanges(checkout), countUnmerged(repository, checkout)]);
  const safe = !locked && changed === 0 && unmergedCommits === 0;
  return { path, ...(branch !== undefined && { branch }), unmergedCommits, changed, locked, safe };
}

export async function worktreeAt(repository: Repository, path: string): Promise<Checkout> {
  const checkout = (await listCheckouts(repository)).find((known) => known.path === path);
  if (!checkout) throw new GitError(`fatal: '${path}' is not a working tree`);
  return checkout;
}

/** Read now: a kept status may miss what was written a moment ago. A folder that is gone has nothing left to lose. */
export async function countChanges({ path, prunable }: Checkout): Promise<number> {
  const repository = prunable ? null : await knownRepository(path);
  if (!repository) return 0;
  const status = await readStatus(repository);
  return changedFiles(status) + status.conflicted.length;
}

/** Commits that stand on no other branch and on no remote. */
async function countUnmerged(repository: Repository, { branch, detachedAt }: Checkout): Promise<number> {
  const others = branch === undefined ? ['--branches'] : [`--exclude=${branch}`, '--branches'];
  const tip = branch === undefined ? detachedAt! : `refs/heads/${branch}`;
  // A branch without commits does not exist yet.
  const count = await repository.read(['rev-list', '--count', tip, '--not', ...others, '--remotes', '--'], {
    none: /bad revision|bad object|unknown revision/,
  });
  return Number(count);
}
