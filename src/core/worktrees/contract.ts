import type { NativeWorktreeCheck, NativeWorktreeRow } from '../../shared/worktrees.ts';
import type { Outcome } from '../../shared/outcome.ts';

/** What an opened folder's repository does with its worktrees. */
export interface WorktreeOperations {
  gitWorktrees(): Promise<{ path: string; main: boolean }[]>;
  gitWorktreeCheck(path: string): Promise<NativeWorktreeCheck>;
  gitWorktreeCreate(
    rootFolder: string,
    branch: string,
    create: boolean,
    startPoint?: string,
  ): Promise<Outcome<{ worktree: NativeWorktreeRow }>>;
  gitWorktreeDiscard(path: string, force: boolean): Promise<Outcome>;
  gitWorktreePrune(): Promise<Outcome>;
  gitWorktreeRepair(): Promise<Outcome>; // the repository's own folder was renamed, and the linked ones name the old one
}

export interface WorktreesCore {
  gitWorktreeRows(openRoot: string): Promise<NativeWorktreeRow[]>; // main checkout first
  gitWorktreeRowsFor(roots: string[], openRoot: string): Promise<NativeWorktreeRow[][]>; // one list per root, same order; up to 16
  gitWorktreeCheckIn(repositoryCheckout: string, path: string): Promise<NativeWorktreeCheck>;
  gitWorktreeDiscardIn(repositoryCheckout: string, path: string, force: boolean): Promise<Outcome>;
  gitWorktreeDefaultRoot(repositoryRoot: string): string; // sync
  gitWorktreeTaskPrefix(path: string): string; // sync; of the checkout that holds the path
  gitWorktreeRecord(path: string): string | null; // sync; of the linked one that holds the path
}
