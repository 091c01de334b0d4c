/**
 * What moves or rewrites the branch, and git stopped half-way through it: on with it, or back. Each way back is open as
 * long as it is known to lose nothing.
 */
import { branchName, type GitStatus, type Moving, refOf, type ResetMode, type Standing } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { counted } from '../../shared/words.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { OperationHistory, WayBack } from '../state/operation-history.svelte.ts';
import { readSession, writeSession } from '../state/storage.ts';
import { changedFiles, type Checkout, hasNoChanges, hasOwnClash, type Shown } from './checkout.svelte.ts';
import { wouldHarm } from './git-messages.ts';
import { closed, type GitActions } from './git-actions.svelte.ts';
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
export type Stopped = Pick<Open, 'operation' | 'begun'> & {
  forget: () => void;
  /** Takes where it has left the branch. */
  record: (left: string) => void;
};
/** What has moved the branch, and all that leads back from it: the page may be loaded anew. */
type Done = {
  operation: Moving;
  label: string;
  detail: string;
  folder: string | null;
  at: number;
  head: string;
  left: string;
  /** The one on which it began, whatever is checked out later. */
  branch: string;
  back: Back;
  /** What a hard reset threw away, and no commit holds. */
  discarded?: string;
};
/** How the branch is put back where it stood. */
type Back = Exclude<ResetMode, 'hard'>;
/** Git has stopped in it, and the page may be loaded anew before it ends. */
type Open = Pick<Done, 'operation' | 'label' | 'detail' | 'folder' | 'at'> & { begun: Standing };
const DONE = 'tarvik.git.done';
const OPEN = 'tarvik.git.open';
const MOST = 50;
const readDone = () => (readSession(DONE) ?? []) as Done[];
const readOpen = () => (readSession(OPEN) ?? []) as Open[];

const UNCLEAN = 'Commit or stash your changes first. Undoing this resets the working tree.';
const STAGED = 'Commit or unstage what is staged first. Undoing this would unstage it.';
const NO_COMMIT = 'there was no commit to go back to';
const UNKNOWN = 'somebody else has committed in that moment, or git keeps no log of this branch';
const refuse = (error: string): Outcome => ({ ok: false, error });
const short = (ref: string) => ref.slice(0, 7);

const LABELS: Record<Moving, string> = {
  merge: 'Merge',
  rebase: 'Rebase',
  'cherry-pick': 'Cherry-pick',
  revert: 'Revert',
  reset: 'Reset',
  squash: 'Squash',
};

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
      for (const done of outlived) {
        if (done.folder !== root) continue;
        outlived.delete(done);
        this.#record(done, git.here.git);
      }
      for (const stopped of open) {
        if (stopped.folder !== root) continue;
        open.delete(stopped);
        this.#noteStop(git.here, stopped);
      }
    });
    git.refreshed.add((checkout) => void this.#noteEnd(checkout));
    remotes.diverged.add((upstream) =>
      this.#offered('Merge', false, () => this.merge(refOf({ name: upstream, remote: true }))),
    );
  }

  // Each answers whether it was done; git may have stopped in it, too. Branches are given by their refs. Each is done to
  // the branch that was shown to whoever asked for it, and to no other: a menu takes that when it opens.

  merge(ref: string, { head } = this.git.here.shown): Promise<boolean> {
    const { git } = this.git.here;
    return this.#run('merge', `${branchName(ref)} into ${head}`, () => git.merge(ref, head));
  }

  rebase(ref: string, { head } = this.git.here.shown): Promise<boolean> {
    const { git } = this.git.here;
    return this.#run('rebase', `${head} onto ${branchName(ref)}`, () => git.rebase(ref, head));
  }

  /** Moves the commits after `upstream`, the branch they were cut from. */
  rebaseOnto(newBase: string, upstream: string, { head } = this.git.here.shown): Promise<boolean> {
    const { git } = this.git.here;
    const detail = `${branchName(upstream)}..${head} onto ${branchName(newBase)}`;
    return this.#run('rebase', detail, () => git.rebaseOnto(newBase, upstream, null, head));
  }

  cherryPick(hash: string, subject: string, { head } = this.git.here.shown): Promise<boolean> {
    const { git } = this.git.here;
    return this.#run('cherry-pick', `${short(hash)} ${subject}`, () => git.cherryPick(hash, head));
  }

  revertCommit(hash: string, subject: string, { head } = this.git.here.shown): Promise<boolean> {
    const { git } = this.git.here;
    return this.#run('revert', `${short(hash)} ${subject}`, () => git.revert(hash, head));
  }

  /** Refused where the branch has commits that were not shown yet: they would be off it unseen. */
  async reset(mode: ResetMode, ref: string, { head, tip }: Shown = this.git.here.shown): Promise<boolean> {
    const checkout = this.git.here;
    const { git } = checkout;
    const label = `Reset (${mode})`;
    const detail = `to ${short(ref)}`;
    const reset = (from?: string) => git.reset(mode, ref, tip ?? from, head);
    // What leaves the files alone is taken back the same way.
    if (mode !== 'hard') return this.#run('reset', detail, reset, { label, back: mode });
    if (!(await this.#mayDiscard(checkout))) return false;
    let discarded = '';
    const discard = async (from?: string) => {
      const outcome = await reset(from);
      discarded = outcome.discarded ?? '';
      return outcome;
    };
    return this.#run('reset', detail, discard, { label, discarded: () => discarded });
  }

  /** Asks about everything that no commit holds, and once more when somebody has written elsewhere meanwhile. */
  async #mayDiscard(checkout: Checkout): Promise<boolean> {
    let named: string[] = [];
    for (;;) {
      const names = await this.#uncommitted(checkout);
      if (checkout !== this.git.here) return false;
      if (names.every((name) => named.includes(name))) return true;
      if (!(await checkout.git.confirmReset(names))) return false;
      named = names;
    }
  }

  /** The files that a hard reset would write over. What is typed stays in the editor until somebody has agreed. */
  async #uncommitted({ git }: Checkout): Promise<string[]> {
    const typed = this.folder.unsaved.tell().flat();
    const [status, entries] = await Promise.all([git.status(), typed.length > 0 ? git.indexEntries(typed) : []]);
    const unknown = entries
      .filter(({ versions }) => versions.length === 0)
      .map(({ path }) => `${status?.root}/${path}`);
    const changed = status ? changedFiles(status).map(({ absolutePath }) => absolutePath) : [];
    const paths = new Set([...changed, ...typed.filter((path) => !unknown.includes(path))]);
    return [...paths].map((path) => this.folder.relative(path));
  }

  /** Refused once when the branch has moved since its commits were read for the message. */
  squash(baseRef: string, message: string, { head: branch } = this.git.here.shown): Promise<boolean> {
    const checkout = this.git.here;
    const { git } = checkout;
    const fold = async () => {
      const head = await git.revParse('HEAD');
      const isKnown = checkout.squashing === null || checkout.squashing === head;
      checkout.squashing = isKnown ? null : head;
      if (isKnown) return git.squash(baseRef, message, branch);
      return refuse('The branch has new commits since. Squash again to fold them in as well.');
    };
    return this.#run('squash', message.split('\n')[0]!, fold, { back: 'soft' });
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
    operation: Moving,
    detail: string,
    action: (from?: string) => Promise<Outcome>,
    {
      label = LABELS[operation],
      back = 'keep',
      discarded,
    }: { label?: string; back?: Back; discarded?: () => string } = {},
  ): Promise<boolean> {
    const checkout = this.git.here;
    const { git, work, requests, root: folder } = checkout;
    const asked = performance.now();
    const recordEntry = this.gitActions.recorder(label, detail);
    let start: { begun: Standing; status: GitStatus | null } | undefined;
    let end: string | null = null;
    const run = async () => {
      // Only now is on disk what was typed.
      const [begun, status] = await Promise.all([git.standing(), git.status()]);
      start = { begun, status };
      const outcome = await action(begun.head ?? undefined);
      if (outcome.ok) end = await git.leftAt(operation, begun).catch(() => null);
      return outcome;
    };

    this.reports.clear();
    return work.whileBusy(async () => {
      const outcome = await work.announcedLate(label, () => answered(() => this.folder.changing(run)));
      const hasMoved = back !== 'keep' || !!discarded?.() || end !== start?.begun.head;
      // Before the status is read: that may take seconds, in which the page can be loaded anew.
      if (outcome.ok && hasMoved && start) {
        const { head, branch } = start.begun;
        const none = whyNoWayBack(head, start.status, back);
        if (none || head === null || end === null) recordEntry(none || UNKNOWN);
        else {
          const thrown = discarded && { discarded: discarded() };
          const done = { operation, label, detail, folder, at: Date.now(), head, left: end, branch, back, ...thrown };
          this.#keep(done, git, recordEntry);
        }
      }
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
      const hasBegun = !!start?.status && !start.status.operation;
      const isOpen = hasBegun && after?.operation !== undefined;
      if (isOpen && changesNothing(after)) {
        await git.abortOperation(false, after.stop);
        await checkout.refresh();
        const text = `${label}: this branch has those changes already.`;
        this.reports.show(text, true, outcome.error, undefined, requests);
        return false;
      }
      // An agent may have settled them before the window could look.
      const hasStopped = isOpen || (hasBegun && /^CONFLICT \(/m.test(outcome.error));
      if (hasStopped && start && start.begun.head !== null) {
        const open = { operation, label, detail, folder, at: Date.now(), begun: start.begun };
        writeSession(OPEN, [...readOpen(), open]);
        this.#noteStop(checkout, open, recordEntry);
        await this.#noteEnd(checkout);
      }
      if (isOpen && after.conflicted.length > 0) {
        this.#say(`${label} stopped at conflicts, resolve them to continue`, checkout);
      } else if (hasStopped && !isOpen) {
        this.#say(`${label} stopped at conflicts, and is over by now`, checkout);
      } else this.reports.fail(label, outcome.error, undefined, requests);
      if (isOpen && isHere) this.docks.show('commit', asked);
      return false;
    });
  }

  #noteStop(checkout: Checkout, open: Open, record = this.gitActions.recorder(open.label, open.detail)) {
    const { git } = checkout;
    const { operation, label, detail, folder, at, begun } = open;
    const undo = async (): Promise<WayBack> => {
      await checkout.refresh();
      if (checkout.operation) return refuse(hasNoChanges(checkout.status) ? 'Finish or abort it first.' : UNCLEAN);
      // What is taken back from now on is what has come of it.
      await checkout.work.idle();
      const left = await git.leftAt(operation, begun);
      if (left === null || left === begun.head) return closed(`${label} is over, and has left nothing to take back.`);
      return refuse(`${label} has just ended. Undo again to take it back.`);
    };
    const forgetEntry = this.history.record({ label, detail, folder, at, undo });
    const others = () => readOpen().filter((other) => other.at !== at);
    const forget = () => {
      forgetEntry();
      writeSession(OPEN, others());
    };
    const end = (left: string) => {
      const { branch, head } = begun;
      const done = {
        operation,
        label,
        detail,
        folder,
        at: Date.now(),
        head: head!,
        left,
        branch,
        back: 'keep' as const,
      };
      this.#keep(done, git, record);
    };
    checkout.stopped = { operation, begun, forget, record: end };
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
      if (outcome.ok && done.operation === 'rebase') await this.#tellOthers(done, git);
      return outcome;
    };
    record(undo, done.left, done.branch, done.at);
  }

  /** Only the branch on top comes back from a rebase that took others along. */
  async #tellOthers({ head, left, branch }: Done, git: GitRequests): Promise<void> {
    const names = await git.movedAlong(head, left);
    if (names.length === 0) return;
    const stay = names.length === 1 ? `${names[0]} stays` : `${names.length} branches below it stay`;
    this.reports.show(`Only ${branch} is back: ${stay} where the rebase has led.`, true, names.join('\n'));
  }

  /** Whoever ended it, here or in a shell: from now on the way back leads from where it has led. */
  async #noteEnd(checkout: Checkout): Promise<void> {
    const { stopped } = checkout;
    if (!stopped || checkout.operation) return;
    const { operation, begun } = stopped;
    checkout.stopped = null;
    // An undo pressed now waits for it, and means what has just ended.
    await checkout.work.whileBusy(async () => {
      const left = await checkout.git.leftAt(operation, begun);
      stopped.forget();
      // Aborted, it has left nothing to take back.
      if (left !== null && left !== begun.head) stopped.record(left);
    });
  }

  // Replaying commits by a plan

  /** Opens the plan for the commits from this one to the newest. */
  async beginInteractiveRebase(hash: string, { head: onto } = this.git.here.shown): Promise<void> {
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
    this.rebasePlan = { base, head, onto, steps: picked, merges };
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
    return this.#run('rebase', counted(steps.length, 'commit'), async (now) => {
      if (now !== head) return refuse('The branch has moved since the plan was made.');
      return git.rebaseInteractive(base, todo, head, onto);
    });
  }

  // Half-way

  /** @param accepted why it was refused before, when that is meant to happen */
  async continueOperation(accepted?: string): Promise<void> {
    const checkout = this.git.here;
    const label = checkout.operation ?? 'operation';
    const stop = checkout.status?.stop;
    // The last conflict may have been settled a moment ago.
    if (checkout.hasConflicts) await checkout.refresh();
    const conflicted = checkout.status?.conflicted.length ?? 0;
    if (conflicted > 0) {
      return this.notice.refuse(`Resolve ${conflicted} conflicted ${conflicted === 1 ? 'file' : 'files'} first.`);
    }
    this.reports.clear();
    const instead = this.#anyway('Continue Anyway', (why) => this.continueOperation(why));
    if (!(await this.gitActions.run('Continue', () => checkout.git.continueOperation(accepted, stop), instead))) return;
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
    const stop = checkout.status?.stop;
    const instead = this.#anyway('Skip Anyway', () => this.skipCommit(true));
    this.reports.clear();
    if (!(await this.gitActions.run('Skip', () => checkout.git.rebaseSkip(force, stop), instead))) return;
    const again = this.#again(checkout);
    this.#say(again ? `Skipped that commit. ${again}` : 'Finished the rebase', checkout);
  }

  async abortOperation(force = false): Promise<void> {
    const checkout = this.git.here;
    const label = checkout.operation ?? 'operation';
    const stop = checkout.status?.stop;
    const instead = this.#anyway('Abort Anyway', () => this.abortOperation(true));
    this.reports.clear();
    if (!(await this.gitActions.run('Abort', () => checkout.git.abortOperation(force, stop), instead))) return;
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

async function takeBack(git: GitRequests, { head, left, branch, back, discarded }: Done): Promise<Outcome> {
  const putBack = () => git.reset(back, head, left, branch);
  if (back === 'soft') return putBack();
  const now = await git.status();
  if (back === 'mixed') return now?.staged.length === 0 ? putBack() : refuse(STAGED);
  if (discarded !== undefined) {
    if (!hasNoChanges(now)) return refuse(UNCLEAN);
    const outcome = await putBack();
    if (!outcome.ok || !discarded) return outcome;
    const applied = await git.stashApply(discarded);
    // A file that git does not know stands in the way: the way back stays open until that is moved.
    if (!applied.ok) await git.reset('keep', left, head, branch);
    return applied;
  }
  // Files that it leaves alone may have been written to, before or since. What was staged would not stay so.
  if (now?.staged.length !== 0 || now.conflicted.length > 0) return refuse(UNCLEAN);
  const outcome = await putBack();
  const hasMoved = !outcome.ok && (await git.revParse('HEAD')) !== left;
  return outcome.ok || hasMoved || hasNoChanges(now) ? outcome : refuse(UNCLEAN);
}

/** Empty: there is one. */
function whyNoWayBack(head: string | null, before: GitStatus | null, back: Back): string {
  if (head === null) return NO_COMMIT;
  return back === 'mixed' && !hasNoChanges(before) ? 'the working tree was not clean when it ran' : '';
}
