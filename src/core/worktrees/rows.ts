import { basename } from 'node:path';
import { inside } from '../../shared/paths.ts';
import type { NativeWorktreeRow } from '../../shared/worktrees.ts';
import { branchInRebase } from '../git/operation-in-progress.ts';
import { listedRepository } from '../git/repository.ts';
import { listCheckouts, repositoryOf, type Checkout } from './checkouts.ts';
import { summaryOf } from './summaries.ts';
import { taskPrefix } from './task-prefix.ts';

/** Every checkout of the repository that holds `root`, its own first. */
export async function worktreeRows(root: string, openRoot: string): Promise<NativeWorktreeRow[]> {
  const repository = await repositoryOf(root);
  if (!repository) return [];
  const checkouts = await listCheckouts(repository);
  const holding = checkouts.filter(({ path }) => inside(openRoot, path));
  // A worktree may lie inside the repository's own checkout: the innermost one holds the folder.
  const active = holding.sort((a, b) => b.path.length - a.path.length)[0];
  return Promise.all(checkouts.map((checkout) => rowOf(checkout, checkout === active)));
}

export async function rowOf(checkout: Checkout, active: boolean): Promise<NativeWorktreeRow> {
  const { detachedAt: _, ...row } = checkout;
  const summary = checkout.prunable ? undefined : await summaryOf(checkout.path, active);
  const told = summary === 'reading' ? { reading: true as const } : summary && { summary };
  return {
    ...row,
    name: checkout.branch ?? (await branchBeingRebased(checkout)) ?? basename(checkout.path),
    active,
    taskPrefix: taskPrefix(checkout.path),
    ...told,
  };
}

/** git calls a checkout detached while a rebase has stopped there; to its developer it is still on its branch. */
async function branchBeingRebased({ path, prunable }: Checkout): Promise<string | undefined> {
  const repository = prunable ? null : await listedRepository(path).catch(() => null);
  return repository?.root === path ? branchInRebase(repository) : undefined;
}
