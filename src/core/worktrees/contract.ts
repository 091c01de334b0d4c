import type { NativeWorktreeCheck, NativeWorktreeRow } from '../../shared/worktrees.ts';
import type { Outcome } from '../../shared/outcome.ts';

export interface WorktreesCore {
  gitWorktrees(): Promise<{ path: string; main: boolean }[]>; // of the open repository
  gitWorktreeRows(openRoot: string): Promise<NativeWorktreeRow[]>; // main checkout first
  gitWorktreeRowsFor(roots: string[], openRoot: string): Promise<NativeWorktreeRow[][]>; // one list per root, same order; up to 16
  gitWorktreeCheck(path: string): Promise<NativeWorktreeCheck>; // in the open repository
  gitWorktreeCheckIn(repositoryCheckout: string, path: string): Promise<NativeWorktreeCheck>;
  gitWorktreeCreate(
    rootFolder: string,
    branch: string,
    create: boolean,
    startPoint?: string,
  ): Promise<Outcome<{ worktree: NativeWorktreeRow }>>;
  gitWorktreeDiscard(path: string, force: boolean): Promise<Outcome>;
  gitWorktreeDiscardIn(repositoryCheckout: string, path: string, force: boolean): Promise<Outcome>;
  gitWorktreePrune(): Promise<Outcome>;
  gitWorktreeDefaultRoot(repositoryRoot: string): string; // sync
  gitWorktreeTaskPrefix(path: string): string; // sync; of the checkout that holds the path
}
