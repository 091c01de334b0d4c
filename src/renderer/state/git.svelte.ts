/** The checkout on screen as git sees it, and the operations on it. */
import type { GitStatus, LogCommit } from '../../shared/git.ts';
import { AgentState } from './agents.svelte.ts';

export class GitState extends AgentState {
  git = $state.raw<GitStatus | null>(null);
  /** The window moved to another checkout whose first status is not here yet. */
  gitPending = $state(false);
  commits = $state.raw<LogCommit[]>([]);

  /** Those of some files that have a committed version to go back to. */
  rollbackable(paths: string[]): string[] {
    return [];
  }

  async rollback(paths: string[]): Promise<boolean> {
    return false;
  }

  async refreshGit(): Promise<void> {}

  /** What changes on its own asks here, however often. */
  refreshGitSoon(): void {
    void this.refreshGit();
  }

  async refreshLog(): Promise<void> {}

  /** The window leaves its checkout: reads under way are dropped; `pending` when another one follows. */
  clearGit(pending: boolean): void {
    this.git = null;
    this.gitPending = pending;
    this.commits = [];
  }
}
