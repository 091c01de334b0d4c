import type { LogCommit } from '../../shared/git.ts';
import { branchNamed } from './branch-named.ts';
import { readLog, withoutDates, type DatedCommit } from './log.ts';
import type { Repository } from './repository.ts';

/** Branches, tags and this checkout's HEAD, which may be detached or unborn; the excluded "all" adds just HEAD. */
const EVERY_BRANCH = ['--branches', '--remotes', '--tags', '--exclude=refs/*', '--single-worktree', '--all'];

/** The newest commits, each before its parents. Without a ref, of every branch. */
export async function logGraph(repository: Repository, limit: number, ref?: string | null): Promise<LogCommit[]> {
  const start = ref == null ? EVERY_BRANCH : [await branchNamed(repository, ref)];
  const newest = await readLog(repository, limit, start);
  // Hundreds of rows show none of it.
  return withoutDates(childrenFirst(newest)).map(({ body: _, ...commit }) => commit);
}

/**
 * Orders the window that git found by date. Asking git for this order makes it walk the whole history first, which
 * takes seconds where the window takes milliseconds.
 */
export function childrenFirst(commits: DatedCommit[]): DatedCommit[] {
  const children = new Map(commits.map((commit) => [commit.hash, 0]));
  for (const { parents } of commits)
    for (const parent of parents) if (children.has(parent)) children.set(parent, children.get(parent)! + 1);
  const byHash = new Map(commits.map((commit) => [commit.hash, commit]));

  // Ready are those whose children are all placed; the newest goes next, kept last.
  const ready = commits.filter((commit) => !children.get(commit.hash)).reverse();
  const ordered: DatedCommit[] = [];
  for (let next = ready.pop(); next; next = ready.pop()) {
    ordered.push(next);
    for (const hash of next.parents) {
      const parent = byHash.get(hash);
      if (!parent) continue;
      children.set(hash, children.get(hash)! - 1);
      if (children.get(hash)) continue;
      const older = ready.findLastIndex((commit) => commit.committedAt < parent.committedAt);
      ready.splice(older + 1, 0, parent);
    }
  }
  return ordered;
}
