/**
 * The checkout on screen as git sees it: its status, its branches and what a push would send; switching, fetch, pull and
 * push, and the report in the window's corner on how it went.
 */
import type { BranchInfo, GitStatus, LogCommit } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { Readings } from '../../shared/turns.ts';
import { answered, failureText } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { OperationHistory } from '../state/operation-history.svelte.ts';
import type { Concerned, Folder } from '../state/folder.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import { Floor } from './floor.ts';
import {
  divergedPull,
  fetchMessage,
  pullMessage,
  pushMessage,
  rejectedPush,
  shortGitError,
  switchWarning,
} from './git-messages.ts';

/** The least time between reads that nobody asked for. */
const GIT_REFRESH_FLOOR = 1_000;

const UNPUSHED_LIMIT = 50;

/** Something to do about a failure, offered beside it. */
export type OfferedAction = { label: string; danger: boolean; run: () => unknown };
/** A way on for some failures. */
type Instead = (error: string) => OfferedAction | undefined;

const REPORT_MS = 2_800;

/** An operation that takes no time is announced this long all the same, so that the announcement can be read. */
const LONG_ENOUGH_TO_SEE = 600;

/** What takes longer than this is announced, so that somebody can stop it: a hook may hang. */
const WORTH_TELLING = 1_500;

export type RemoteOutcome = {
  text: string;
  failed: boolean;
  /** All that git said, where that is more than the text. */
  detail?: string;
  action?: OfferedAction;
};

/** A whole hash leaves no room for anything beside it. */
const shown = (ref: string) => (/^[0-9a-f]{40,}$/.test(ref) ? ref.slice(0, 7) : ref);

export const hasNoChanges = (status: GitStatus | null): boolean =>
  status !== null && status.staged.length + status.unstaged.length + status.conflicted.length === 0;

/** Git puts aside what is not committed, where it is told to, and calls it a success when that no longer fits. */
export const hasOwnClash = (status: GitStatus | null): boolean =>
  status !== null && !status.operation && status.conflicted.length > 0;

/** Asks behind what the window asks next, for which somebody waits. */
export const later = <T>(ask: () => Promise<T>): Promise<T> =>
  new Promise<void>((resolve) => setTimeout(resolve)).then(ask);

export class Git {
  constructor(
    private notice: Notice,
    private folder: Folder,
    private history: OperationHistory,
    docks: Docks,
  ) {
    folder.moved.add(({ root }) => this.clearGit(root !== null));
    folder.changed.add(() => this.refreshGitSoon());
    history.willUndo.add(() => (this.gitBusy ? this.#idle() : undefined));
    docks.shown.add((view) => {
      if (view === 'commit') this.refreshGitSoon();
    });
  }

  /** Both this branch and its upstream have moved on: who can bring them together offers to. */
  readonly diverged = new Listeners<[upstream: string], OfferedAction>();

  /** Status and branches have been read. */
  readonly refreshed = new Listeners();

  /** The status read last; null before the first one of a checkout. */
  git = $state.raw<GitStatus | null>(null);
  branches = $state.raw<BranchInfo[]>([]);
  /** The commits that a push would send, newest first. */
  unpushed = $state.raw<LogCommit[]>([]);
  branchHasCommits = $state(false);
  /** The window moved to another checkout whose first status is not here yet. */
  gitPending = $state(false);

  /** Raised by every read and every move: an answer about a checkout already left is dropped. */
  gitSeq = 0;
  #readings = this.#newReadings();
  /** When the last read began, or ended. */
  lastGitRefresh = 0;
  readonly gitSoon = new Floor(GIT_REFRESH_FLOOR, () => {
    if (this.folder.workspace) void this.refreshGit();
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
  /** What the checkout stands on, as git takes it in a range. */
  readonly head = $derived(this.git && !this.git.detached && this.git.branch ? this.git.branch : 'HEAD');
  readonly isClean = $derived(hasNoChanges(this.git));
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
  #announced = $state.raw<{ text: string; stop: () => unknown }[]>([]);
  /** The operation that goes on, as the window names it: "Pushing". */
  readonly gitRemoteOp = $derived(this.#announced.at(-1)?.text ?? null);
  gitRemoteOutcome = $state.raw<RemoteOutcome | null>(null);
  remoteOutcomeTimer: ReturnType<typeof setTimeout> | null = null;

  /** Both sides have moved: only a forced push sends this branch. */
  readonly pushNeedsForce = $derived(Boolean(this.git?.upstream) && this.git!.ahead > 0 && this.git!.behind > 0);

  #foldersAbove(path: string): string[] {
    const root = this.folder.workspace?.rootPath;
    if (root === undefined || !path.startsWith(`${root}/`)) return [];
    const parts = this.folder.relative(path).split('/');
    return parts.slice(1).map((_, depth) => [root, ...parts.slice(0, depth + 1)].join('/'));
  }

  /** Reads everything afresh, after a read that is under way: in a large checkout that one would else never end. */
  refreshGit(): Promise<void> {
    return this.#readings.fresh();
  }

  #newReadings(): Readings<void> {
    return new Readings(() => this.readGit(++this.gitSeq));
  }

  /** What changes on its own asks here, however often. */
  refreshGitSoon(): void {
    if (this.folder.workspace) this.gitSoon.request(this.lastGitRefresh);
  }

  async readGit(seq: number): Promise<void> {
    const { git } = this.folder.here;
    const overtaken = () => seq !== this.gitSeq;
    this.lastGitRefresh = Date.now();
    try {
      const status = await git.status();
      if (overtaken()) return;
      this.git = status;
      if (status?.refused) {
        this.gitPending = false;
        throw new Error(status.refused);
      }
      if (status?.isRepository) {
        const branches = await git.branches();
        if (overtaken()) return;
        this.branches = branches;
        await this.refreshUnpushed(seq);
      } else {
        this.unpushed = [];
      }
      if (overtaken()) return;
      this.gitPending = false;
      this.#readFailure = null;
      this.refreshed.tell();
    } catch (error) {
      // What was read before stays on screen.
      const text = failureText(error);
      if (overtaken() || text === this.#readFailure) return;
      this.#readFailure = text;
      this.reportGitFailure('Read status', text);
    } finally {
      this.lastGitRefresh = Date.now();
    }
  }

  async refreshUnpushed(seq: number): Promise<void> {
    const { upstream, ahead = 0, detached } = this.git!;
    const { git } = this.folder.here;
    const log = (limit: number, range?: string) => git.log(limit, range).catch(() => []);
    let unpushed: LogCommit[] = [];
    let hasCommits = true;
    if (!upstream) {
      hasCommits = (await log(1)).length > 0;
      if (hasCommits && !detached && this.hasRemoteBranches) {
        unpushed = await git.firstPush(UNPUSHED_LIMIT).catch(() => []);
      }
    } else if (ahead > 0) {
      unpushed = await log(UNPUSHED_LIMIT, `${upstream}..HEAD`);
    }
    if (seq !== this.gitSeq) return;
    this.branchHasCommits = hasCommits;
    this.unpushed = unpushed;
  }

  /** The git buttons rest while a job runs, until the last of several has ended. */
  async whileGitBusy<T>(job: () => Promise<T>): Promise<T> {
    this.#runningActions += 1;
    try {
      return await job();
    } finally {
      this.#runningActions -= 1;
      if (this.#runningActions === 0) this.#idled.tell();
    }
  }

  readonly #idled = new Listeners();

  /** An undo in the middle of an action would wait in line behind it, and take it back with the one before. */
  async #idle(): Promise<void> {
    while (this.#runningActions > 0) {
      let leave = () => {};
      await new Promise<void>((resolve) => (leave = this.#idled.add(resolve)));
      leave();
      // Whoever waited for the action notes it in the history now.
      await new Promise((resolve) => setTimeout(resolve));
    }
  }

  /**
   * Every change that git makes for the developer goes through here; answers whether it was made. What is typed is
   * saved first, unless the action leaves all files alone.
   */
  gitAction(
    label: string,
    action: () => Promise<Outcome<{ warning?: string }>>,
    instead?: Instead,
    touchesFiles: boolean | Concerned = true,
  ): Promise<boolean> {
    const { here } = this.folder;
    return this.whileGitBusy(async () => {
      const concerned = typeof touchesFiles === 'function' ? touchesFiles : undefined;
      const run = () => (touchesFiles ? this.folder.changing(action, concerned) : action());
      const outcome = await this.announcedLate(label, () => answered(run));
      if (outcome.ok) {
        await this.refreshGit();
        this.#warn(outcome.warning, here);
        return true;
      }
      // The way on leads through the folder on screen: elsewhere there is a branch of the same name, too.
      const wayOn = this.folder.isHere(here) ? instead?.(outcome.error) : undefined;
      this.reportGitFailure(label, outcome.error, wayOn, here);
      // It may have been done in part.
      void this.refreshGit();
      return false;
    });
  }

  /** The way back of an entry in the undo list. */
  async undoGit(action: () => Promise<Outcome<{ warning?: string }>>): Promise<Outcome> {
    const { here } = this.folder;
    const outcome = await this.announcedLate('Undoing', () => answered(() => this.folder.changing(action)));
    if (!outcome.ok) return { ok: false, error: outcome.error || 'git refused' };
    await this.refreshGit();
    this.#warn(outcome.warning, here);
    return { ok: true };
  }

  #warn(warning: string | undefined, here: typeof tarvik): void {
    if (warning) this.reportRemote(this.folder.said(switchWarning(warning), here), true, warning);
  }

  /** Some paths in a few words. */
  pathSummary(paths: string[]): string {
    const [first, ...others] = paths;
    if (first === undefined) return '';
    return others.length === 0
      ? this.folder.relative(first)
      : `${this.folder.relative(first)} and ${others.length} more`;
  }

  /**
   * For the way back of something git is about to do here. It is open only while the checkout stands where that left
   * it: an agent may have committed since.
   * @param moves whether it may commit or change the branch
   * @returns call it as soon as it is done: whoever takes back the newest step at once means this one. It takes the way
   * back, or why there is none, and the commit that was left, where that is known
   */
  recorder(
    label: string,
    detail: string,
    moves = true,
  ): (undo: string | (() => Promise<Outcome>), left?: string | null) => void {
    const { git } = this.folder.here;
    const folder = this.folder.workspace?.rootPath ?? null;
    const branch = this.head;
    return (undo, left) => {
      if (typeof undo === 'string') {
        this.history.record({ label, detail, irreversible: undo, folder });
        return;
      }
      const ask = () => git.revParse('HEAD');
      const head = left ?? (moves ? ask() : later(ask));
      const back = async (): Promise<Outcome> => {
        await this.refreshGit();
        if ((await git.revParse('HEAD')) === (await head) && this.head === branch) return this.undoGit(undo);
        return { ok: false, error: `${label} cannot be undone any more: the branch has moved since.` };
      };
      this.history.record({ label, detail, undo: back, folder });
    };
  }

  /** The window leaves its checkout: reads under way are dropped; `pending` when another one follows. */
  clearGit(pending: boolean): void {
    this.gitSeq += 1;
    this.#readings = this.#newReadings();
    this.git = null;
    this.gitPending = pending;
    this.branches = [];
    this.unpushed = [];
    this.branchHasCommits = false;
    this.#readFailure = null;
    this.clearRemoteOutcome();
  }

  // The report

  /** A success goes by itself; a failure stays until it is dismissed or replaced. */
  reportRemote(text: string, failed: boolean, detail = '', action?: OfferedAction): void {
    this.holdRemoteOutcome();
    const more = detail.trim();
    this.gitRemoteOutcome = {
      text,
      failed,
      ...(more && more !== text && { detail: more }),
      ...(action && { action }),
    };
    if (!failed) this.remoteOutcomeTimer = setTimeout(() => this.clearRemoteOutcome(), REPORT_MS);
  }

  /** Keeps a report up that is being read. */
  holdRemoteOutcome(): void {
    if (this.remoteOutcomeTimer !== null) clearTimeout(this.remoteOutcomeTimer);
    this.remoteOutcomeTimer = null;
  }

  clearRemoteOutcome(): void {
    this.holdRemoteOutcome();
    this.gitRemoteOutcome = null;
  }

  reportGitFailure(label: string, error: string, action?: OfferedAction, here = this.folder.here): void {
    this.reportRemote(this.folder.said(shortGitError(error, label), here), true, error, action);
  }

  async runRemoteOutcomeAction(): Promise<void> {
    const action = this.gitRemoteOutcome?.action;
    this.clearRemoteOutcome();
    await action?.run();
  }

  /** Says what goes on until the answer is called, which settles when it could be read. */
  announce(text: string, stop = this.folder.here.git.stop): () => Promise<void> {
    const announced = { text, stop };
    const startedAt = Date.now();
    this.#announced = [...this.#announced, announced];
    return async () => {
      const left = startedAt + LONG_ENOUGH_TO_SEE - Date.now();
      if (left > 0) await new Promise((resolve) => setTimeout(resolve, left));
      this.#announced = this.#announced.filter((other) => other !== announced);
    };
  }

  /** Announces a job only when it takes long. */
  async announcedLate<T>(
    text: string,
    job: () => Promise<T>,
    after = WORTH_TELLING,
    stop?: () => Promise<void>,
  ): Promise<T> {
    let end: (() => Promise<void>) | undefined;
    const timer = setTimeout(() => (end = this.announce(text, stop)), after);
    try {
      return await job();
    } finally {
      clearTimeout(timer);
      await end?.();
    }
  }

  /** Ends what the operation on show waits for: a remote, or a hook. */
  async stopGit(): Promise<void> {
    await this.#announced.at(-1)?.stop();
  }

  // Remotes

  /**
   * Runs what waits on a network, announced as `running`; `instead` offers a way on for some failures. Everything
   * else goes on meanwhile: a remote may never answer.
   */
  async remoteAction(
    running: string,
    action: () => Promise<Outcome<{ output: string }>>,
    instead?: Instead,
    here = this.folder.here,
  ): Promise<{ ok: boolean; output: string }> {
    this.clearRemoteOutcome();
    const end = this.announce(running, here.git.stop);
    try {
      const outcome = await answered(action);
      if (outcome.ok) {
        await this.refreshGit();
        return { ok: true, output: outcome.output };
      }
      this.reportGitFailure(running, outcome.error, instead?.(outcome.error), here);
      // A pull may have stopped half way.
      void this.refreshGit();
      return { ok: false, output: '' };
    } finally {
      await end();
    }
  }

  async fetch(): Promise<void> {
    const { here } = this.folder;
    const { ok, output } = await this.remoteAction('Fetching', () => here.git.fetch());
    if (!ok) return;
    const { behind, ahead } = (here === this.folder.here && this.git) || { behind: 0, ahead: 0 };
    this.reportRemote(this.folder.said(fetchMessage(behind, ahead, output), here), false, output);
  }

  async pull(): Promise<void> {
    const { here } = this.folder;
    const { git } = here;
    const { branch: name = '', detached = false, upstream } = this.git ?? {};
    const branch = detached ? '' : name;
    const pull = async () => {
      const fetched = await git.fetch();
      if (!fetched.ok) return fetched;
      // Saved only now: whoever waits for a slow remote types on.
      return this.whileGitBusy(() => this.folder.changing(() => git.pull(branch)));
    };
    const mergeInstead = (error: string) =>
      upstream && this.folder.isHere(here) && divergedPull(error) ? this.diverged.tell(upstream)[0] : undefined;
    const { ok, output } = await this.remoteAction('Pulling', pull, mergeInstead);
    if (!ok) return;
    const clashes = hasOwnClash(this.folder.isHere(here) ? this.git : await git.status());
    const text = clashes ? 'Pulled, but your own changes are in conflict with it.' : pullMessage(output);
    this.reportRemote(this.folder.said(text, here), clashes, output);
  }

  /** @param rejected the branch that a forced push was offered for: another one may be checked out by now */
  async push(force = false, here = this.folder.here, rejected?: string): Promise<void> {
    const status = here === this.folder.here ? this.git : await here.git.status();
    const isOther = rejected !== undefined && rejected !== status?.branch;
    const { branch = '', upstream: before, detached } = isOther ? { branch: rejected } : (status ?? {});
    if (detached) return this.reportRemote('You are on no branch. Make one to push these commits.', true);
    const forceInstead = (error: string) =>
      rejectedPush(error) ? { label: 'Force Push', danger: true, run: () => this.push(true, here, branch) } : undefined;
    const { ok, output } = await this.remoteAction(
      force ? 'Force pushing' : 'Pushing',
      () => here.git.push(!before && !isOther, branch, force),
      force ? undefined : forceInstead,
      here,
    );
    if (!ok) return;
    const upstream = here === this.folder.here ? this.git?.upstream : before;
    const tracks = isOther || upstream === before ? null : { branch, upstream: upstream ?? '' };
    this.reportRemote(this.folder.said(pushMessage(output, tracks, force), here), false, output);
  }

  // Branches

  async checkout(ref: string): Promise<void> {
    const { here } = this.folder;
    this.clearRemoteOutcome();
    const checkout = (to: string) => here.git.checkout(to);
    const from = this.git?.detached ? await here.git.revParse('HEAD') : (this.git?.branch ?? null);
    if (!(await this.gitAction('Checkout', () => checkout(ref)))) return;
    // The window may show another checkout by now, and its branch.
    if (here !== this.folder.here) return;
    const landed = shown(this.git?.detached ? ref : (this.git?.branch ?? ref));
    this.notice.flash(`Switched to ${landed}`);
    const detail = `${shown(from ?? '?')} → ${landed}`;
    if (from === null) this.history.recordIrreversible('Checkout', 'the previous ref is unknown', detail);
    else this.history.record({ label: 'Checkout', detail, undo: () => this.undoGit(() => checkout(from)) });
  }

  /** A name that was refused has been mended. */
  #settleFailure(): void {
    if (this.gitRemoteOutcome?.failed) this.clearRemoteOutcome();
  }

  async createBranch(name: string, checkout: boolean, startPoint?: string): Promise<boolean> {
    const { here } = this.folder;
    const { git } = here;
    const folder = this.folder.workspace?.rootPath ?? null;
    const create = () => git.createBranch(name, checkout, startPoint);
    if (!(await this.gitAction('Create branch', create, undefined, checkout))) return false;
    this.#settleFailure();
    this.notice.flash(this.folder.said(`Created ${name}`, here));
    const branch = `refs/heads/${name}`;
    const start = await git.revParse(branch);
    const undo = async (): Promise<Outcome> => {
      // Commits made there since then, in a terminal perhaps, would be on no branch.
      if ((await git.revParse(branch)) !== start) return { ok: false, error: `${name} has commits of its own by now.` };
      if (checkout) {
        const left = await this.folder.changing(() => git.checkout('-'));
        if (!left.ok) return { ok: false, error: left.error || 'Could not leave the branch.' };
      }
      return this.undoGit(() => git.deleteBranch(name, true));
    };
    this.history.record({ label: 'Create branch', detail: name, undo, folder });
    return true;
  }

  async deleteBranch(name: string, force = false): Promise<boolean> {
    const { here } = this.folder;
    const { git } = here;
    const folder = this.folder.workspace?.rootPath ?? null;
    const instead = (error: string) =>
      force || !/not fully merged/.test(error)
        ? undefined
        : { label: 'Force Delete', danger: true, run: () => this.deleteBranch(name, true) };
    if (!(await this.gitAction('Delete branch', () => git.deleteBranch(name, force), instead, false))) return false;
    this.notice.flash(this.folder.said(`Deleted ${name}`, here));
    this.history.record({ label: 'Delete branch', detail: name, irreversible: 'the ref is gone', folder });
    return true;
  }

  async renameBranch(from: string, to: string): Promise<boolean> {
    const { here } = this.folder;
    const { git } = here;
    const folder = this.folder.workspace?.rootPath ?? null;
    if (!(await this.gitAction('Rename branch', () => git.renameBranch(from, to), undefined, false))) return false;
    this.#settleFailure();
    this.notice.flash(this.folder.said(`Renamed to ${to}`, here));
    const undo = () => this.undoGit(() => git.renameBranch(to, from));
    this.history.record({ label: 'Rename branch', detail: `${from} → ${to}`, undo, folder });
    return true;
  }
}
