import type { Outcome } from '../../shared/outcome.ts';
import { Turns } from '../../shared/turns.ts';
import { recordAt } from '../git/checkout-folder.ts';
import type { OpenFolder } from '../git/open-folder.ts';
import { refusals } from '../git/refusals.ts';
import type { Repository } from '../git/repository.ts';
import { GitError } from '../git/run-git.ts';
import { checkWorktree } from './check.ts';
import { listCheckouts, repositoryOf } from './checkouts.ts';
import type { WorktreeOperations, WorktreesCore } from './contract.ts';
import { createWorktree } from './create.ts';
import { defaultRoot } from './default-root.ts';
import { discardWorktree } from './discard.ts';
import { worktreeRows } from './rows.ts';
import { taskPrefix } from './task-prefix.ts';

const NO_REPOSITORY = 'This folder is not a git repository.';

const turns = new Map<string, Turns>();

/** Changes to a repository's worktrees come one at a time, from whichever of its checkouts they are asked. */
function change<T>(repository: Repository | null, job: (repository: Repository) => Promise<Outcome<T>>) {
  return refusals(() => {
    if (!repository) throw new GitError(NO_REPOSITORY);
    const line = turns.get(repository.sharedFolder) ?? new Turns();
    turns.set(repository.sharedFolder, line);
    return line.next(() => job(repository));
  });
}

async function check(repository: Repository | null, path: string) {
  if (!repository) throw new GitError(NO_REPOSITORY);
  return checkWorktree(repository, path);
}

export function worktreesOf(opened: OpenFolder): WorktreeOperations {
  return {
    gitWorktrees: async () => {
      if (!opened.repository) return [];
      return (await listCheckouts(opened.repository)).map(({ path, main }) => ({ path, main }));
    },
    gitWorktreeCheck: (path) => check(opened.repository, path),
    gitWorktreeCreate: (rootFolder, branch, create, startPoint) =>
      change(opened.repository, (repository) => createWorktree(repository, rootFolder, branch, create, startPoint)),
    gitWorktreeDiscard: (path, force) =>
      change(opened.repository, (repository) => discardWorktree(repository, path, force)),
    gitWorktreePrune: () => change(opened.repository, (repository) => repository.change(['worktree', 'prune'])),
    gitWorktreeRepair: () => change(opened.repository, (repository) => repository.change(['worktree', 'repair'])),
  };
}

export const worktrees = {
  gitWorktreeRows: (openRoot) => worktreeRows(openRoot, openRoot),
  gitWorktreeRowsFor: (roots, openRoot) =>
    // One project that cannot be read does not cost the others their lists.
    Promise.all(roots.map((root) => worktreeRows(root, openRoot).catch(() => []))),
  gitWorktreeCheckIn: async (checkout, path) => check(await repositoryOf(checkout), path),
  gitWorktreeDiscardIn: async (checkout, path, force) =>
    change(await repositoryOf(checkout), (repository) => discardWorktree(repository, path, force)),
  gitWorktreeDefaultRoot: defaultRoot,
  gitWorktreeTaskPrefix: taskPrefix,
  gitWorktreeRecord: recordAt,
} satisfies WorktreesCore;
