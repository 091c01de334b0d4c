/**
 * What moves or rewrites the branch, and git stopped half-way through it: on with it, or back. Each way back is open as
 * long as it is known to lose nothing.
 */
import { branchName, type GitStatus, refOf, type ResetMode } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { counted } from '../../shared/words.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { OperationHistory } from '../state/operation-history.svelte.ts';
import { readSession, writeSession } from '../state/storage.ts';
import { changedFiles, type Checkout, hasNoChanges, hasOwnClash, headOf } from './checkout.svelte.ts';
import { wouldHarm } from './git-messages.ts';
import type { GitActions } from './git-actions.svelte.ts';
import type { Git } from './git.svelte.ts';
import type { Remotes } from './remotes.svelte.ts';
import type { OfferedAction, Reports } from './reports.svelte.ts';
import { squashMessage } from './squash-message.ts';

export type RebaseAction = 'pick' | 'squash' | 'fixup' | 'drop';
export type RebaseStep = { hash: string; subject: string; action: RebaseAction };
export type RebasePlan = {
  base: string;
  /** Where the branch stood when the plan was made: a commit added since is not in it, and would be lost. */
  head: string;
  onto: string;
  /** Oldest first. */
  steps: RebaseStep[];
  /** How many merges lie between them: their commits will stand in a row. */
  merges: number;
};

/** An operation that git stopped in: its line in the history is written anew when it ends. */
export type Stopped = {
  head: string | null;
  forget: () => void;
  /** Takes where the branch stands now. */
  record: (head: string | null) => void;
  /** The window has seen it open since it came here: what has happened elsewhere may be more than its end. */
  watched: boolean;
};
/** What has moved the branch, and all that leads back from it: the page may be loaded anew. */
type Done = {
  label: string;
  detail: string;
  folder: string | null;
  at: number;
  head: string;
  left: string | null;
  branch: string;
  back: Back;
  /** What a hard reset threw away, and no commit holds. */
  discarded?: string;
};
/** How the branch is put back where it stood. */
type Back = Exclude<ResetMode, 'hard'>;
/** Git has stopped in it, and the page may be loaded anew before it ends. */
type Open = Pick<Done, 'label' | 'detail' | 'folder' | 'at' | 'head'>;
const DONE = 'tarvik.git.done';
const OPEN = 'tarvik.git.open';
const MOST = 50;
const readDone = () => (readSession(DONE) ?? []) as Done[];
const readOpen = () => (readSession(OPEN) ?? []) as Open[];

const UNCLEAN = 'Commit or stash your changes first. Undoing this resets the working tree.';
const STAGED = 'Commit or unstage what is staged first. Undoing this would unstage it.';
const NO_COMMIT = 'there was no commit to go back to';
const refuse = (error: string): Outcome => ({ ok: false, error });
const short = (ref: string) => ref.slice(0, 7);

export class Sequencer {
  rebasePlan = $state.raw<RebasePlan | null>(null);

  constructor(
    private notice: Notice,
    private folder: Folder,
    private history: OperationHistory,
    private docks: Docks,
    private reports: Reports,
    private git: Git,
    private gitActions: GitActions,
    remotes: Remotes,
  ) {
    const outlived = new Set(readDone());
    const open = new Set(readOpen());
    folder.moved.add(({ root }) => {
      this.rebasePlan = null;
      if (git.here.stopped) git.here.stopped.watched = false;
      for (const done of outlived) {
        if (done.folder !== root) continue;
        outlived.delete(done);
        this.#record(done, git.here.git);
      }
      for (const stopped of open) {
        if (stopped.folder !== root) continue;
        open.delete(stopped);
        this.#noteStop(git.here, stopped, false);
      }
    });
    git.refreshed.add((checkout) => void this.#noteEnd(checkout));
    remotes.diverged.add((upstream) =>
      this.#offered('Merge', false, () => this.merge(refOf({ name: upstream, remote: true }))),
    );
  }

  // Each answers whether it was done; git may have stopped in it, too. Branches are given by their refs.

  merge(ref: string): Promise<boolean> {
    const { git } = this.git.here;
    return this.#run('Merge', `${branchName(ref)} into ${this.git.here.head}`, () => git.merge(ref));
  }

  rebase(ref: string): Promise<boolean> {
    const { git } = this.git.here;
    return this.#run('Rebase', `${this.git.here.head} onto ${branchName(ref)}`, () => git.rebase(ref));
  }

  /** Moves the commits after `upstream`, the branch they were cut from. */
  rebaseOnto(newBase: string, upstream: string): Promise<boolean> {
    const { git } = this.git.here;
    const detail = `${branchName(upstream)}..${this.git.here.head} onto ${branchName(newBase)}`;
    return this.#run('Rebase', detail, () => git.rebaseOnto(newBase, upstream));
  }

  cherryPick(hash: string, subject: string): Promise<boolean> {
    const { git } = this.git.here;
    return this.#run('Cherry-pick', `${short(hash)} ${subject}`, () => git.cherryPick(hash));
  }

  revertCommit(hash: string, subject: string): Promise<boolean> {
    const { git } = this.git.here;
    return this.#run('Revert', `${short(hash)} ${subject}`, () => git.revert(hash));
  }

  async reset(mode: ResetMode, ref: string): Promise<boolean> {
    const checkout = this.git.here;
    const { git } = checkout;
    // What leaves the files alone is taken back the same way.
    if (mode !== 'hard')
      return this.#run(`Reset (${mode})`, `to ${short(ref)}`, (from) => git.reset(mode, ref, from), mode);
    const status = await git.status();
    const changed = [...new Set(status && changedFiles(status).map(({ absolutePath }) => absolutePath))];
    const names = changed.map((path) => this.folder.relative(path));
    if (changed.length > 0 && !(await git.confirmReset(names))) return false;
    if (checkout !== this.git.here) return false;
    let discarded = '';
    const discard = async (from?: string) => {
      const outcome = await git.reset(mode, ref, from);
      discarded = outcome.discarded ?? '';
      return outcome;
    };
    return this.#run('Reset (hard)', `to ${short(ref)}`, discard, 'keep', () => discarded);
  }

  /** Refused once when the branch has moved since its commits were read for the message. */
  squash(baseRef: string, message: string): Promise<boolean> {
    const checkout = this.git.here;
    const { git } = checkout;
    const fold = async () => {
      const head = await git.revParse('HEAD');
      const isKnown = checkout.squashing === null || checkout.squashing === head;
      checkout.squashing = isKnown ? null : head;
      if (isKnown) return git.squash(baseRef, message);
      return refuse('The branch has new commits since. Squash again to fold them in as well.');
    };
    return this.#run('Squash', message.split('\n')[0]!, fold, 'soft');
  }

  /** What the commits after `baseRef` say, as one message. */
  async squashMessage(baseRef: string): Promise<string> {
    const checkout = this.git.here;
    const { git } = checkout;
    checkout.squashing = await git.revParse('HEAD');
    return squashMessage(await git.messages(`${baseRef}..HEAD`));
  }

  /** Says so when it is not. */
  async isOnBranch(hash: string): Promise<boolean> {
    const { git } = this.git.here;
    const isBelow = (await git.mergeBase(hash, 'HEAD')) === hash;
    if (!isBelow) this.notice.refuse('That commit is not on the current branch.');
    return isBelow;
  }

  /**
   * @param action is told where the branch stands
   * @param discarded the changes that it threw away, once it is done: they come back too
   */
  async #run(
    label: string,
    detail: string,
    action: (from?: string) => Promise<Outcome>,
    back: Back = 'keep',
    discarded?: () => string,
  ): Promise<boolean> {
    const checkout = this.git.here;
    const { git, work, requests, root: folder } = checkout;
    const asked = performance.now();
    const recordEntry = this.gitActions.recorder(label, detail);
    const start: { head: string | null; status: GitStatus | null } = { head: null, status: null };
    let end: string | null = null;
    const run = async () => {
      // Only now is on disk what was typed.
      [start.head, start.status] = await Promise.all([git.revParse('HEAD'), git.status()]);
      const outcome = await action(start.head ?? undefined);
      if (outcome.ok && checkout.stopped && start.status?.operation) {
        // A reset has taken the half-done operation along: there is nothing of it to take back.
        checkout.stopped.forget();
        checkout.stopped = null;
      }
      end = start.head === null ? await git.revParse('HEAD') : await git.leftAt(start.head);
      return outcome;
    };

    this.reports.clear();
    return work.whileBusy(async () => {
      const outcome = await work.announcedLate(label, () => answered(() => this.folder.changing(run)));
      const { head } = start;
      const record = (left: string | null, branch: string) => {
        const none = whyNoWayBack(head, start.status, back);
        if (head === null || none) return void recordEntry(none, left, branch);
        const thrown = discarded && { discarded: discarded() };
        this.#keep({ label, detail, folder, at: Date.now(), head, left, branch, back, ...thrown }, git, recordEntry);
      };

      const hasMoved = back !== 'keep' || !!discarded?.() || end !== head;
      // Before the status is read: that may take seconds, in which the page can be loaded anew.
      if (outcome.ok && hasMoved) record(end, headOf(start.status));
      await checkout.refresh();
      const isHere = this.folder.isHere(requests);
      const after = checkout.status;

      if (outcome.ok && !hasMoved) {
        this.#say('Already up to date', checkout);
        return true;
      }
      if (outcome.ok) {
        if (hasOwnClash(after)) {
          this.#say(`${label} done, but your own changes are in conflict with it`, checkout);
          if (isHere) this.docks.show('commit');
        } else if (isHere) this.notice.flash(`${label} done`);
        return true;
      }
      const hasStopped = start.status !== null && !start.status.operation && after?.operation !== undefined;
      if (hasStopped && changesNothing(after)) {
        await git.abortOperation();
        await checkout.refresh();
        const text = `${label}: this branch has those changes already.`;
        this.reports.show(text, true, outcome.error, undefined, requests);
        return false;
      }
      if (hasStopped && head !== null) {
        const open = { label, detail, folder, at: Date.now(), head };
        writeSession(OPEN, [...readOpen(), open]);
        this.#noteStop(checkout, open, isHere, recordEntry);
      }
      if (hasStopped && after.conflicted.length > 0) {
        this.#say(`${label} stopped at conflicts, resolve them to continue`, checkout);
      } else this.reports.fail(label, outcome.error, undefined, requests);
      if (hasStopped && isHere) this.docks.show('commit', asked);
      return false;
    });
  }

  #noteStop(
    checkout: Checkout,
    open: Open,
    watched: boolean,
    record = this.gitActions.recorder(open.label, open.detail),
  ) {
    const { git } = checkout;
    const { label, detail, folder, at, head } = open;
    const undo = async () => refuse(hasNoChanges(await git.status()) ? 'Finish or abort it first.' : UNCLEAN);
    const forgetEntry = this.history.record({ label, detail, folder, at, undo });
    const others = () => readOpen().filter((other) => other.at !== at);
    const forget = () => {
      forgetEntry();
      writeSession(OPEN, others());
    };
    const end = (left: string | null) =>
      this.#keep({ ...open, at: Date.now(), left, branch: checkout.head, back: 'keep' }, git, record);
    checkout.stopped = { head, forget, record: end, watched };
  }

  #keep(done: Done, git: GitRequests, record: Recorder): void {
    writeSession(DONE, [...readDone(), done].slice(-MOST));
    this.#record(done, git, record);
  }

  #record(done: Done, git: GitRequests, record = this.gitActions.recorder(done.label, done.detail)) {
    const undo = async () => {
      const outcome = await takeBack(git, done);
      const others = readDone().filter(({ at }) => at !== done.at);
      if (outcome.ok) writeSession(DONE, others);
      return outcome;
    };
    record(undo, done.left, done.branch, done.at);
  }

  /** Whoever ended it, here or in a shell: from now on the way back leads from where it has led. */
  async #noteEnd(checkout: Checkout): Promise<void> {
    const { stopped } = checkout;
    if (!stopped) return;
    if (checkout.operation) {
      stopped.watched = checkout === this.git.here;
      return;
    }
    checkout.stopped = null;
    // An undo pressed now waits for it, and means what has just ended.
    await checkout.work.whileBusy(async () => {
      const head = await checkout.git.revParse('HEAD');
      stopped.forget();
      // Aborted, it has left nothing to take back.
      if (stopped.watched && head !== stopped.head) stopped.record(head);
    });
  }

  // Replaying commits by a plan

  /** Opens the plan for the commits from this one to the newest. */
  async beginInteractiveRebase(hash: string): Promise<void> {
    const checkout = this.git.here;
    const { git } = checkout;
    if (checkout.operation) return this.notice.refuse('Finish the operation in progress first.');
    if (!checkout.isClean) {
      return this.notice.refuse('Commit, stash or roll back your changes before rebasing.');
    }
    const [base, head] = await Promise.all([git.revParse(`${hash}~1`), git.revParse('HEAD')]);
    if (base === null || head === null) {
      return this.notice.refuse('That is the first commit, so there is nothing to replay it onto.');
    }
    if (!(await this.isOnBranch(hash))) return;
    const { steps, merges } = await git.rebaseSteps(base);
    if (checkout !== this.git.here) return;
    const picked = steps.map((commit): RebaseStep => ({ ...commit, action: 'pick' }));
    this.rebasePlan = { base, head, onto: checkout.head, steps: picked, merges };
  }

  async runInteractiveRebase(): Promise<boolean> {
    const plan = this.rebasePlan;
    if (!plan) return false;
    const { steps, base, head, onto } = plan;
    const first = steps.find(({ action }) => action !== 'drop');
    if (!first) {
      this.notice.refuse('That would drop every commit. Nothing was run.');
      return false;
    }
    if (first.action !== 'pick') {
      this.notice.refuse('The first commit has nothing to fold into. Pick it, or drop it.');
      return false;
    }
    this.rebasePlan = null;
    const checkout = this.git.here;
    const { git } = checkout;
    const todo = steps.map(({ action, hash, subject }) => `${action} ${hash} ${subject}\n`).join('');
    return this.#run('Rebase', counted(steps.length, 'commit'), async () => {
      const isSame = (await git.revParse('HEAD')) === head && checkout.head === onto;
      return isSame ? git.rebaseInteractive(base, todo, head) : refuse('The branch has moved since the plan was made.');
    });
  }

  // Half-way

  /** @param accepted why it was refused before, when that is meant to happen */
  async continueOperation(accepted?: string): Promise<void> {
    const checkout = this.git.here;
    const label = checkout.operation ?? 'operation';
    // The last conflict may have been settled a moment ago.
    if (checkout.hasConflicts) await checkout.refresh();
    const conflicted = checkout.status?.conflicted.length ?? 0;
    if (conflicted > 0) {
      return this.notice.refuse(`Resolve ${conflicted} conflicted ${conflicted === 1 ? 'file' : 'files'} first.`);
    }
    this.reports.clear();
    const instead = this.#anyway('Continue Anyway', (why) => this.continueOperation(why));
    if (!(await this.gitActions.run('Continue', () => checkout.git.continueOperation(accepted), instead))) return;
    this.#say(this.#again(checkout) ?? `Finished the ${label}`, checkout);
  }

  /** What to say of an operation that has gone on, and stopped at its next commit. */
  #again({ operation, hasConflicts }: Checkout): string | undefined {
    if (!operation) return undefined;
    if (hasConflicts) return `The ${operation} stopped at conflicts again, resolve them to continue`;
    return `The ${operation} stopped at its next commit. Continue when you are done with it`;
  }

  #say(text: string, { requests }: Checkout): void {
    this.notice.flash(this.folder.said(text, requests));
  }

  async skipCommit(force = false): Promise<void> {
    const checkout = this.git.here;
    const instead = this.#anyway('Skip Anyway', () => this.skipCommit(true));
    this.reports.clear();
    if (!(await this.gitActions.run('Skip', () => checkout.git.rebaseSkip(force), instead))) return;
    const again = this.#again(checkout);
    this.#say(again ? `Skipped that commit. ${again}` : 'Finished the rebase', checkout);
  }

  async abortOperation(force = false): Promise<void> {
    const checkout = this.git.here;
    const label = checkout.operation ?? 'operation';
    const instead = this.#anyway('Abort Anyway', () => this.abortOperation(true));
    this.reports.clear();
    if (!(await this.gitActions.run('Abort', () => checkout.git.abortOperation(force), instead))) return;
    this.#say(`Aborted the ${label}`, checkout);
  }

  /** Offered where it was refused only for what it would do to somebody's work. */
  #anyway(label: string, run: (why: string) => unknown) {
    return (error: string) => (wouldHarm(error) ? [this.#offered(label, true, () => run(error))] : []);
  }

  /** What is offered is meant for the branch as it stands now: somebody may go on in a shell before it is pressed. */
  #offered(label: string, danger: boolean, run: () => unknown): OfferedAction {
    const checkout = this.git.here;
    const { git } = checkout;
    const standing = async () => {
      const [head, status] = await Promise.all([git.revParse('HEAD'), git.status()]);
      return [head, status?.branch, status?.operation].join(' ');
    };
    const offered = standing().catch(() => null);
    const runUnlessMoved = async () => {
      const isSame = (await standing()) === (await offered) && checkout === this.git.here;
      if (isSame) await run();
      else this.notice.refuse(`${label}: the branch has moved since this was offered. Nothing was done.`);
    };
    return { label, danger, run: runUnlessMoved };
  }
}

/** Picking or reverting what the branch has already leaves git waiting for a decision that nobody needs to make. */
function changesNothing({ operation, staged, conflicted }: GitStatus): boolean {
  return (operation === 'cherry-pick' || operation === 'revert') && staged.length + conflicted.length === 0;
}

type GitRequests = typeof tarvik.git;
type Recorder = ReturnType<GitActions['recorder']>;

async function takeBack(git: GitRequests, { head, left, back, discarded }: Done): Promise<Outcome> {
  const from = left ?? undefined;
  if (back === 'soft') return git.reset(back, head, from);
  const now = await git.status();
  if (back === 'mixed') return now?.staged.length === 0 ? git.reset(back, head, from) : refuse(STAGED);
  if (discarded !== undefined) {
    if (!hasNoChanges(now)) return refuse(UNCLEAN);
    const outcome = await git.reset('keep', head, from);
    if (!outcome.ok || !discarded) return outcome;
    const applied = await git.stashApply(discarded);
    // A file that git does not know stands in the way: the way back stays open until that is moved.
    if (!applied.ok && left !== null) await git.reset('keep', left, head);
    return applied;
  }
  // Files that it leaves alone may have been written to, before or since. What was staged would not stay so.
  if (now?.staged.length !== 0 || now.conflicted.length > 0) return refuse(UNCLEAN);
  const outcome = await git.reset('keep', head, from);
  const hasMoved = !outcome.ok && (await git.revParse('HEAD')) !== left;
  return outcome.ok || hasMoved || hasNoChanges(now) ? outcome : refuse(UNCLEAN);
}

/** Empty: there is one. */
function whyNoWayBack(head: string | null, before: GitStatus | null, back: Back): string {
  if (head === null) return NO_COMMIT;
  return back === 'mixed' && !hasNoChanges(before) ? 'the working tree was not clean when it ran' : '';
}
