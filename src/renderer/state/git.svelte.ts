/** The checkout on screen as git sees it: its status, its branches, and what a push would send. */
import type { BranchInfo, GitStatus, LogCommit } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { answered, failureText } from '../failure.ts';
import { Floor } from '../git/floor.ts';
import { AgentState } from './agents.svelte.ts';

/** The least time between reads that nobody asked for. */
const GIT_REFRESH_FLOOR = 1_000;
const UNPUSHED_LIMIT = 50;

/** Something to do about a failure, offered beside it. */
export type OfferedAction = { label: string; danger: boolean; run: () => unknown };

export class GitState extends AgentState {
  /** The status read last; null before the first one of a checkout. */
  git = $state.raw<GitStatus | null>(null);
  branches = $state.raw<BranchInfo[]>([]);
  /** The commits that a push would send, newest first. */
  unpushed = $state.raw<LogCommit[]>([]);
  branchHasCommits = $state(false);
  /** The window moved to another checkout whose first status is not here yet. */
  gitPending = $state(false);
  commits = $state.raw<LogCommit[]>([]);

  /** Raised by every read and every move: only the newest read writes. */
  gitSeq = 0;
  gitLatest: Promise<void> = Promise.resolve();
  lastGitRefresh = 0;
  readonly gitSoon = new Floor(GIT_REFRESH_FLOOR, () => {
    if (this.workspace) void this.refreshGit();
  });
  /** What the last read failed with: a broken repository says so once, not with every change of a file. */
  #readFailure: string | null = null;

  #runningActions = $state(0);
  readonly gitBusy = $derived(this.#runningActions > 0);

  readonly changedCount = $derived(
    this.git ? this.git.staged.length + this.git.unstaged.length + this.git.conflicted.length : 0,
  );
  readonly hasConflicts = $derived((this.git?.conflicted.length ?? 0) > 0);
  /** By absolute path: what names of files are coloured after. A conflict hides all else, and what is staged the rest. */
  readonly vcsStatus = $derived(
    new Map(
      [...(this.git?.unstaged ?? []), ...(this.git?.staged ?? []), ...(this.git?.conflicted ?? [])].map((change) => [
        change.absolutePath,
        change.status,
      ]),
    ),
  );
  /** The folders on the way from the open one to a file in conflict. */
  readonly conflictedFolders = $derived(
    new Set((this.git?.conflicted ?? []).flatMap((change) => this.#foldersAbove(change.absolutePath))),
  );
  readonly isClean = $derived(this.git !== null && this.changedCount === 0);
  readonly operation = $derived(this.git?.operation);
  readonly hasRemoteBranches = $derived(this.branches.some((branch) => branch.remote));
  readonly needsFirstPush = $derived(
    this.git !== null &&
      this.git.isRepository &&
      !this.git.detached &&
      this.branchHasCommits &&
      !this.git.upstream &&
      !this.hasRemoteBranches,
  );

  #foldersAbove(path: string): string[] {
    const root = this.workspace?.rootPath;
    if (root === undefined || !path.startsWith(`${root}/`)) return [];
    const parts = this.relative(path).split('/');
    return parts.slice(1).map((_, depth) => [root, ...parts.slice(0, depth + 1)].join('/'));
  }

  /** Reads everything afresh; done when what is shown is current, so also when a newer read has taken over. */
  async refreshGit(): Promise<void> {
    this.gitLatest = this.readGit(++this.gitSeq);
    let awaited;
    do {
      awaited = this.gitLatest;
      await awaited;
    } while (awaited !== this.gitLatest);
  }

  /** What changes on its own asks here, however often. */
  refreshGitSoon(): void {
    if (this.workspace) this.gitSoon.request(this.lastGitRefresh);
  }

  async readGit(seq: number): Promise<void> {
    const overtaken = () => seq !== this.gitSeq;
    this.lastGitRefresh = Date.now();
    try {
      const status = await tarvik.git.status();
      if (overtaken()) return;
      this.git = status;
      if (status?.isRepository) {
        const branches = await tarvik.git.branches();
        if (overtaken()) return;
        this.branches = branches;
        await this.refreshUnpushed(seq);
      } else {
        this.unpushed = [];
      }
      if (overtaken()) return;
      this.gitPending = false;
      this.#readFailure = null;
    } catch (error) {
      // What was read before stays on screen.
      const text = failureText(error);
      if (overtaken() || text === this.#readFailure) return;
      this.#readFailure = text;
      this.app.reportGitFailure('Read status', text);
    }
  }

  async refreshUnpushed(seq: number): Promise<void> {
    const { upstream, ahead = 0, detached } = this.git!;
    const log = (limit: number, range?: string) => tarvik.git.log(limit, range).catch(() => []);
    let unpushed: LogCommit[] = [];
    let hasCommits = true;
    if (!upstream) {
      hasCommits = (await log(1)).length > 0;
      if (hasCommits && !detached && this.hasRemoteBranches) {
        unpushed = await tarvik.git.firstPush(UNPUSHED_LIMIT).catch(() => []);
      }
    } else if (ahead > 0) {
      unpushed = await log(UNPUSHED_LIMIT, `${upstream}..HEAD`);
    }
    if (seq !== this.gitSeq) return;
    this.branchHasCommits = hasCommits;
    this.unpushed = unpushed;
  }

  /** The git buttons rest while a job runs, until the last of several has ended. */
  protected async whileGitBusy<T>(job: () => Promise<T>): Promise<T> {
    this.#runningActions += 1;
    try {
      return await job();
    } finally {
      this.#runningActions -= 1;
    }
  }

  /** Every change that git makes for the developer goes through here; answers whether it was made. */
  gitAction(label: string, action: () => Promise<Outcome>, instead?: OfferedAction): Promise<boolean> {
    return this.whileGitBusy(async () => {
      const outcome = await answered(action);
      if (outcome.ok) {
        await this.refreshGit();
        return true;
      }
      this.app.reportGitFailure(label, outcome.error, instead);
      // It may have been done in part.
      void this.refreshGit();
      return false;
    });
  }

  /** The way back of an entry in the undo list. */
  async undoGit(action: () => Promise<Outcome>): Promise<Outcome> {
    const outcome = await answered(action);
    if (!outcome.ok) return { ok: false, error: outcome.error || 'git refused' };
    await this.refreshGit();
    void this.refreshLog();
    return { ok: true };
  }

  /** Some paths in a few words. */
  pathSummary(paths: string[]): string {
    const [first, ...others] = paths;
    if (first === undefined) return '';
    return others.length === 0 ? this.relative(first) : `${this.relative(first)} and ${others.length} more`;
  }

  /** Those of some files that have a committed version to go back to. */
  rollbackable(paths: string[]): string[] {
    return [];
  }

  async rollback(paths: string[]): Promise<boolean> {
    return false;
  }

  async refreshLog(): Promise<void> {}

  /** The window leaves its checkout: reads under way are dropped; `pending` when another one follows. */
  clearGit(pending: boolean): void {
    this.gitSeq += 1;
    this.git = null;
    this.gitPending = pending;
    this.branches = [];
    this.unpushed = [];
    this.branchHasCommits = false;
    this.commits = [];
    this.#readFailure = null;
  }
}
