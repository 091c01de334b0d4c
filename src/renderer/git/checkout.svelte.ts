/**
 * One checkout as git sees it, and what goes on there. It is kept when the window moves on: a late answer lands where it
 * belongs, and whoever comes back finds what was known.
 */
import type { BranchInfo, GitChange, GitStatus, LogCommit } from '../../shared/git.ts';
import { Readings } from '../../shared/turns.ts';
import { failureText } from '../failure.ts';
import { Draft } from './draft.svelte.ts';
import type { Stopped } from './sequencer.svelte.ts';
import { Work } from './work.svelte.ts';

const UNPUSHED_LIMIT = 50;

/**
 * The files that git follows and that are not as they were committed. New ones it leaves alone, and never writes over, and
 * so it does with what lies in repositories within this one.
 */
export const changedFiles = ({ staged, unstaged, conflicted }: GitStatus): GitChange[] =>
  [...staged, ...unstaged, ...conflicted].filter(({ status, isInside }) => status !== 'untracked' && !isInside);

export const hasNoChanges = (status: GitStatus | null): boolean => status !== null && changedFiles(status).length === 0;

/** Git puts aside what is not committed, where it is told to, and calls it a success when that no longer fits. */
export const hasOwnClash = (status: GitStatus | null): boolean =>
  status !== null && !status.operation && status.conflicted.length > 0;

/** What a checkout stands on, as git takes it in a range. */
export const headOf = (status: GitStatus | null): string => (status && !status.detached && status.branch) || 'HEAD';

/** What somebody has before them who asks for something: an agent may switch or commit before it is done. */
export type Shown = { head: string; tip: string | undefined };

export class Checkout {
  /**
   * @param root its folder; null where none is open
   * @param requests what is asked through them is about this checkout, wherever the window is
   * @param told hears of each reading, and of a failure once
   */
  constructor(
    readonly root: string | null,
    readonly requests: typeof tarvik,
    private told: (checkout: Checkout, failure: string | null) => void,
  ) {
    this.isPending = root !== null;
    this.draft = new Draft(root);
  }

  get git(): typeof tarvik.git {
    return this.requests.git;
  }

  /** What was read last; null before that. */
  status = $state.raw<GitStatus | null>(null);
  branches = $state.raw<BranchInfo[]>([]);
  /** The commits that a push would send, newest first. */
  unpushed = $state.raw<LogCommit[]>([]);
  hasCommits = $state(false);
  /** The first status is not here yet. */
  isPending = $state(false);
  /** When the last reading began, or ended. */
  readAt = -Infinity;
  readingTook = 0;

  /** What git does here for the developer. */
  readonly work = new Work(
    () => this.git.stop(),
    () => this.git.canStop(),
  );
  /** The push on its way, and those behind it; false: one was stopped. */
  pushing: Promise<boolean> | null = null;
  pulling: Promise<void> | null = null;
  /** The commit that is being prepared. */
  readonly draft: Draft;
  /** The operation that git has stopped in. */
  stopped: Stopped | null = null;
  /** Where the branch stood when the message for a squash was made. */
  squashing: string | null = null;
  /** The log of its app has been given back since the page was loaded. */
  hasLogBack = false;

  readonly changedCount = $derived(
    this.status ? this.status.staged.length + this.status.unstaged.length + this.status.conflicted.length : 0,
  );
  readonly hasConflicts = $derived((this.status?.conflicted.length ?? 0) > 0);
  /** By absolute path: what names of files are coloured after. A conflict hides all else, and what is staged the rest. */
  readonly vcsStatus = $derived(
    new Map(
      [...(this.status?.unstaged ?? []), ...(this.status?.staged ?? []), ...(this.status?.conflicted ?? [])].map(
        (change) => [change.absolutePath, change.status],
      ),
    ),
  );
  /** The folders on the way from the open one to a file in conflict. */
  readonly conflictedFolders = $derived(
    new Set((this.status?.conflicted ?? []).flatMap((change) => this.#foldersAbove(change.absolutePath))),
  );
  readonly head = $derived(headOf(this.status));
  readonly shown: Shown = $derived({ head: this.head, tip: this.branches.find(({ current }) => current)?.tip });
  readonly isClean = $derived(hasNoChanges(this.status));
  readonly operation = $derived(this.status?.operation);
  readonly hasRemoteBranches = $derived(this.branches.some((branch) => branch.remote));
  readonly needsFirstPush = $derived(
    this.status !== null &&
      this.status.isRepository &&
      !this.status.detached &&
      this.hasCommits &&
      !this.status.upstream &&
      !this.hasRemoteBranches,
  );
  /** Both sides have moved, and a forced push would replace nothing but what this branch has taken in. */
  pushNeedsForce = $state(false);

  #foldersAbove(path: string): string[] {
    const { root } = this;
    if (root === null || !path.startsWith(`${root}/`)) return [];
    const parts = path.slice(root.length + 1).split('/');
    return parts.slice(1).map((_, depth) => [root, ...parts.slice(0, depth + 1)].join('/'));
  }

  readonly #readings = new Readings(() => this.#read());
  /** A broken repository says so once, not with every change of a file. */
  #failure: string | null = null;

  /** Whoever comes back is told again. */
  forgetFailure(): void {
    this.#failure = null;
  }

  /** Reads everything afresh, after a read that is under way: in a large checkout that one would else never end. */
  refresh(): Promise<void> {
    return this.#readings.fresh();
  }

  async #read(): Promise<void> {
    const begun = (this.readAt = performance.now());
    let failure: string | null = null;
    try {
      await this.#readAll();
    } catch (error) {
      // What was read before stays on screen.
      failure = failureText(error);
    }
    this.readAt = performance.now();
    this.readingTook = this.readAt - begun;
    const isKnown = failure !== null && failure === this.#failure;
    this.#failure = failure;
    if (!isKnown) this.told(this, failure);
  }

  async #readAll(): Promise<void> {
    const status = await this.git.status();
    this.status = status;
    if (status?.refused) {
      this.isPending = false;
      throw new Error(status.refused);
    }
    if (status?.isRepository) {
      this.branches = await this.git.branches();
      await this.#readUnpushed(status);
    } else {
      this.unpushed = [];
    }
    this.isPending = false;
  }

  async #readUnpushed({ branch, upstream, ahead, behind, detached }: GitStatus): Promise<void> {
    const log = (limit: number, range?: string) => this.git.log(limit, range).catch(() => []);
    let unpushed: LogCommit[] = [];
    let hasCommits = true;
    if (!upstream) {
      hasCommits = (await log(1)).length > 0;
      if (hasCommits && !detached && this.hasRemoteBranches) {
        unpushed = await this.git.firstPush(UNPUSHED_LIMIT).catch(() => []);
      }
    } else if (ahead > 0) {
      unpushed = await log(UNPUSHED_LIMIT, '@{upstream}..HEAD');
    }
    const bothMoved = upstream !== undefined && ahead > 0 && behind > 0;
    this.pushNeedsForce = bothMoved && (await this.git.canForce(branch).catch(() => false));
    this.hasCommits = hasCommits;
    this.unpushed = unpushed;
  }
}
