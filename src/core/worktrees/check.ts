import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import { inside } from '../../shared/paths.ts';
import type { NativeWorktreeCheck } from '../../shared/worktrees.ts';
import { knownRepository, type Repository } from '../git/repository.ts';
import { GitError } from '../git/run-git.ts';
import { readStatus } from '../git/status.ts';
import { listCheckouts, type Checkout } from './checkouts.ts';
import { ignoredFiles } from './ignored-files.ts';
import { changedFiles } from './summaries.ts';

/** What removing a worktree would lose, with all that lies in its folder. */
export async function checkWorktree(repository: Repository, path: string): Promise<NativeWorktreeCheck> {
  const checkout = await worktreeAt(repository, path);
  const { branch } = checkout;
  // Agents like to make theirs in an ignored folder, where git does not see them.
  const nested = (await listCheckouts(repository)).filter((other) => other !== checkout && inside(other.path, path));
  const all = [checkout, ...nested];
  const locked = all.some((one) => one.locked);
  // What a nested one has on its branch stays there.
  const losing = [checkout, ...nested.filter((one) => one.branch === undefined)];
  const main = (await listCheckouts(repository)).find((one) => one.main)?.path ?? '';
  const [ignored, changed, unmerged, inSubmodules] = await Promise.all([
    Promise.all(all.map((one) => ignoredIn(one, path, main))),
    total(all.map(countChanges)),
    total(losing.map((one) => countUnmerged(repository, one))),
    total(all.map(countInSubmodules)),
  ]);
  const unmergedCommits = unmerged + inSubmodules;
  const safe = !locked && changed === 0 && unmergedCommits === 0;
  return {
    path,
    ...(branch !== undefined && { branch }),
    unmergedCommits,
    changed,
    ignored: ignored.flat(),
    locked,
    safe,
  };
}

const total = async (counts: Promise<number>[]) => (await Promise.all(counts)).reduce((sum, count) => sum + count, 0);

export async function worktreeAt(repository: Repository, path: string): Promise<Checkout> {
  const checkout = (await listCheckouts(repository)).find((known) => known.path === path);
  if (!checkout) throw new GitError(`fatal: '${path}' is not a working tree`);
  return checkout;
}

/** Read now: a kept status may miss what was written a moment ago. A folder that is gone has nothing left to lose. */
async function countChanges({ path, prunable }: Checkout): Promise<number> {
  const repository = prunable ? null : await knownRepository(path);
  if (!repository) return 0;
  const status = await readStatus(repository);
  return changedFiles(status) + status.conflicted.length;
}

/** By their paths in the worktree that is to go; `checkout` is that, or one that lies in it. */
async function ignoredIn(checkout: Checkout, worktree: string, main: string): Promise<string[]> {
  const repository = checkout.prunable ? null : await knownRepository(checkout.path);
  const files = repository ? await ignoredFiles(repository, main) : [];
  return files.map((file) => relative(worktree, join(checkout.path, file)));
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

/** A worktree has its submodules' repositories to itself: their commits go with it, unless a remote has them. */
export async function countInSubmodules({ path, prunable }: Checkout): Promise<number> {
  if (prunable || !existsSync(join(path, '.gitmodules'))) return 0;
  const repository = await knownRepository(path);
  const count = 'git rev-list --count --all --not --remotes --tags';
  const counts = await repository?.read(['submodule', 'foreach', '--quiet', '--recursive', count]);
  return (counts ?? '').split('\n').reduce((sum, line) => sum + Number(line), 0);
}
