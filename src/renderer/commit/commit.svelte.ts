/** What goes into the next commit, the commit itself, and the way back of each step. */
import { diffTabId } from '../diffs/change-ids.ts';
import type { DiffDocument } from '../../shared/diffs.ts';
import type { IndexEntry, Made, ReplacedFile } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { Diffs } from '../diffs/diffs.svelte.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Checkout } from '../git/checkout.svelte.ts';
import type { Draft } from '../git/draft.svelte.ts';
import { closed, type GitActions, later } from '../git/git-actions.svelte.ts';
import { wouldHarm } from '../git/git-messages.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Remotes } from '../git/remotes.svelte.ts';
import type { Reports } from '../git/reports.svelte.ts';
import type { Concerned, Folder } from '../state/folder.svelte.ts';
import type { OperationHistory, WayBack } from '../state/operation-history.svelte.ts';
import { readFlag, writeFlag } from '../state/storage.ts';
import type { Tasks } from '../tasks/tasks.svelte.ts';

const GROUPED_KEY = 'tarvik.commit.grouped';
/** A commit that takes longer is announced, and what its hooks print is shown. */
const ANNOUNCE_AFTER = 300;

type Committed = Outcome<{ output: string } & Made>;

export class Commit {
  /** Changed files stand in their folders. */
  commitGrouped = $state(readFlag(GROUPED_KEY));
  /** Raised to give the message the keyboard. */
  commitFocus = $state(0);
  /** Somebody wants to see what a push would send. */
  pushReviewPending = $state(false);
  pushReviewAsked = 0;

  constructor(
    private notice: Notice,
    private folder: Folder,
    private history: OperationHistory,
    private docks: Docks,
    private reports: Reports,
    private git: Git,
    private gitActions: GitActions,
    private remotes: Remotes,
    private documents: Documents,
    private saving: Saving,
    private diffs: Diffs,
    private tasks: Tasks,
  ) {}

  /** The commit that is being prepared in the checkout on screen. */
  get draft(): Draft {
    return this.git.here.draft;
  }

  setCommitGrouped(on: boolean): void {
    this.commitGrouped = on;
    writeFlag(GROUPED_KEY, on);
  }

  focusCommitMessage(): void {
    this.commitFocus += 1;
  }

  showCommit(): void {
    this.docks.show('commit');
    this.focusCommitMessage();
  }

  /** Shows what a push would send; nothing is sent until its button is pressed. */
  async reviewPush(): Promise<void> {
    this.docks.show('commit');
    this.pushReviewAsked = performance.now();
    const checkout = this.git.here;
    // What was known may be from before the last commit, or nothing yet.
    await checkout.refresh();
    this.pushReviewPending = checkout === this.git.here;
  }

  async toggleCommitFiles(hash: string): Promise<void> {
    const { draft, git } = this.git.here;
    if (draft.unfolded.has(hash)) {
      draft.unfolded = new Set([...draft.unfolded].filter((other) => other !== hash));
      return;
    }
    draft.unfolded = new Set([...draft.unfolded, hash]);
    if (draft.files.has(hash)) return;
    const detail = await git.commitDetail(hash).catch(() => null);
    if (detail) draft.files = new Map([...draft.files, [hash, detail.files]]);
  }

  // Into the index and out of it

  stage(paths: string[]): Promise<boolean> {
    const { git } = this.git.here;
    return this.#moveFiles('Stage', paths, () => git.stage(paths));
  }

  unstage(paths: string[]): Promise<boolean> {
    const { git } = this.git.here;
    return this.#moveFiles('Unstage', paths, () => git.unstage(paths));
  }

  async #moveFiles(label: string, paths: string[], move: () => Promise<Outcome>): Promise<boolean> {
    if (!(await this.#afterCommit())) return false;
    const change = this.#indexChange(label, this.gitActions.pathSummary(paths), paths, move);
    const { draft } = this.git.here;
    const moved = this.gitActions.run(label, change, undefined, this.#among(paths));
    draft.ticking = moved;
    try {
      return await moved;
    } finally {
      if (draft.ticking === moved) draft.ticking = null;
    }
  }

  /**
   * Git takes what is staged while its hooks run into the commit that they are about, so it waits for that.
   * @returns whether the same checkout is still on screen
   */
  async #afterCommit(): Promise<boolean> {
    const checkout = this.git.here;
    const running = checkout.draft.ended;
    if (!running) return true;
    const late = () => this.notice.flash('A commit is running. This follows when it is done.');
    const timer = setTimeout(late, ANNOUNCE_AFTER);
    await running;
    clearTimeout(timer);
    return checkout === this.git.here;
  }

  /** A file that cannot be saved, for others changed it, holds up only what is about it. */
  #among(paths: string[], { status } = this.git.here): Concerned {
    const files = new Set(paths.map((path) => `${status?.root}/${path}`));
    return (path) => files.has(path);
  }

  /**
   * A change of the index on screen, to be made once what is typed is saved. The way back gives the index as it was:
   * the plain opposite would throw away what was chosen line by line.
   */
  #indexChange(
    label: string,
    detail: string,
    paths: string[],
    change: () => Promise<Outcome>,
    undone?: () => unknown,
    tab?: string,
  ): () => Promise<Outcome> {
    const checkout = this.git.here;
    const { git, draft } = checkout;
    // What was staged may have gone into that commit. What was not, is compared before it is put back.
    const isStaged = (path: string) => checkout.status!.staged.some((change) => change.path === path);
    const outlives = () => label.startsWith('Unstage') || paths.every(isStaged);
    const record = this.gitActions.recorder(label, detail, outlives, tab);
    return async () => {
      const before = await git.indexEntries(paths);
      const outcome = await change();
      if (!outcome.ok) return outcome;
      const after = later(() => git.indexEntries(before.map((entry) => entry.path)));
      const forget = record(async () => {
        if (draft.ended) {
          return { ok: false, error: 'A commit is running. Wait until it is done.' };
        }
        const back = await git.restoreEntries(await after, before);
        await undone?.();
        return !back.ok && isOvertaken(back.error) ? closed(back.error) : back;
      });
      void after.then((now) => this.#noteUnmoved(before, now) && forget()).catch(() => {});
      return outcome;
    };
  }

  /**
   * Of a repository inside this one git takes the commit that it stands on, and leaves alone what has changed there.
   * @returns whether nothing has come of it at all
   */
  #noteUnmoved(before: IndexEntry[], now: IndexEntry[]): boolean {
    const isSame = ({ versions }: IndexEntry, at: number) => versions.join() === now[at]?.versions.join();
    const inner = before.find((entry, at) => entry.versions[0]?.startsWith('160000') && isSame(entry, at));
    if (inner) this.notice.refuse(`${inner.path} is a repository of its own. Commit what has changed inside it there.`);
    return before.length > 0 && before.every(isSame);
  }

  /**
   * Moves one change of a diff into the index, or out of it.
   * @param content the file's whole version in the index, with that change moved
   */
  async moveChange(diff: DiffDocument, content: string, out: boolean): Promise<boolean> {
    if (!(await this.#afterCommit())) return false;
    const { path } = diff;
    const label = out ? 'Unstage change' : 'Stage change';
    const rebuild = () => this.diffs.refreshTabs(path);
    const { git } = this.git.here;
    const move = () => this.#moveContent(git, diff, content, out);
    const moveNow = this.#indexChange(label, path, [path], move, rebuild, diffTabId(out ? 'staged' : 'work', path));
    let rebuilt: Promise<void> | undefined;
    const change = async () => {
      const outcome = await moveNow();
      // Also when it was refused: the diff was old, and the next press shall work.
      rebuilt = rebuild();
      return outcome;
    };
    const moved = await this.gitActions.run(label, change, undefined, this.#among([path]));
    await (rebuilt ?? rebuild());
    return moved;
  }

  /** The only change of a new or deleted file, or of one that is no text, is the file. */
  #moveContent(
    git: typeof tarvik.git,
    { path, original, modified, noOriginal, noModified, whole }: DiffDocument,
    content: string,
    out: boolean,
  ) {
    if (noOriginal || noModified || whole) return out ? git.unstage([path]) : git.stage([path]);
    return git.stageContent(path, content, out ? modified : original);
  }

  /** Writes a file with one of its changes reverted, where no editor holds it. */
  async revertChange(path: string, file: string, content: string): Promise<boolean> {
    if (!(await this.saving.saveUnopened(file, content))) return false;
    await this.diffs.refreshTabs(path);
    return true;
  }

  /** Gives a deleted file back as the index holds it. */
  async restoreFile(path: string): Promise<void> {
    const { git } = this.git.here;
    await this.gitActions.run('Revert change', () => git.discard([path]), undefined, this.#among([path]));
    await this.diffs.refreshTabs(path);
  }

  // Back to the last commit

  /** Those of some files that have a committed version to go back to. */
  rollbackable(paths: string[]): string[] {
    const { status } = this.git.here;
    const changes = status ? [...status.staged, ...status.unstaged, ...status.conflicted] : [];
    const tracked = new Set(changes.filter((one) => one.status !== 'untracked').map((one) => one.absolutePath));
    return paths.filter((path) => tracked.has(path));
  }

  /** What the commit window has ticked, else the file in front. */
  get #selection(): string[] {
    const staged = (this.git.here.status?.staged ?? []).map((change) => change.absolutePath);
    const front = this.documents.activeTab;
    const file = front?.kind === 'file' ? front.path : front?.file;
    return staged.length > 0 ? staged : file === undefined ? [] : [file];
  }

  async rollbackSelection(): Promise<void> {
    if (this.git.here.status) await this.rollback(this.#selection);
  }

  /** Whether `rollbackSelection` would take just these: a menu over others does not show its key. */
  isSelection(paths: string[]): boolean {
    const [taken, meant] = [this.rollbackable(this.#selection), this.rollbackable(paths)];
    return taken.length === meant.length && taken.every((path) => meant.includes(path));
  }

  async rollback(paths: string[], confirm = true): Promise<boolean> {
    const targets = this.rollbackable(paths);
    if (targets.length === 0) {
      const none = 'Only unversioned files were selected. Git has no committed version to go back to.';
      this.notice.refuse(paths.length === 0 ? 'Nothing to roll back.' : none);
      return false;
    }
    const checkout = this.git.here;
    const { git } = checkout;
    // What was never committed stays as it is, and only leaves the index.
    const added = checkout.status!.staged.filter(({ status }) => status === 'added').map((one) => one.absolutePath);
    const changed = targets.filter((path) => !added.includes(path)).map((path) => this.folder.relative(path));
    if (confirm && changed.length > 0 && !(await git.confirmRollback(changed))) return false;

    const rollBack = async () => {
      const outcome = await git.rollback(targets);
      if (outcome.ok) this.#recordRollback(checkout.root, outcome.replaced, this.gitActions.pathSummary(targets));
      return outcome;
    };
    const isTarget = (path: string) => targets.includes(path);
    if (!(await this.gitActions.run('Rollback', rollBack, undefined, isTarget, checkout))) return false;
    await this.saving.reloadOpenFiles(new Set(targets));
    const count = `${targets.length} files`;
    this.notice.flash(`Rolled back ${targets.length === 1 ? this.folder.relative(targets[0]!) : count}`);
    return true;
  }

  #recordRollback(folder: string | null, replaced: ReplacedFile[], detail: string, at?: number): void {
    const undo = () => {
      const checkout = this.git.here;
      return this.gitActions.undo(() => this.#putBack(checkout, replaced));
    };
    this.history.record({ label: 'Rollback', detail, undo, folder, ...(at !== undefined && { at }) });
  }

  /** The page was loaded anew: no commit holds what was rolled back before. */
  start(): void {
    const restore = async () => {
      for (const { folder, at, replaced } of await tarvik.git.rollbacks())
        this.#recordRollback(folder, replaced, this.gitActions.pathSummary(replaced.map(({ path }) => path)), at);
    };
    restore().catch(console.error);
  }

  /** It goes by these files alone: others may be committed, or changed, meanwhile. */
  async #putBack({ git, status }: Checkout, replaced: ReplacedFile[]): Promise<WayBack> {
    const back = await git.putBack(replaced);
    if (!back.ok) return isOvertaken(back.error) ? closed(back.error) : back;
    await this.saving.reloadOpenFiles(new Set(replaced.map(({ path }) => `${status?.root}/${path}`)));
    return back;
  }

  // The commit

  async setAmend(on: boolean): Promise<void> {
    const { draft, git } = this.git.here;
    if (!on) return draft.amendNone();
    draft.amended = git.revParse('HEAD');
    if (!draft.isFree) return;
    const last = await git.lastCommitMessage();
    // Somebody may have typed meanwhile.
    if (draft.amended !== null && draft.isFree) draft.message = draft.lent = last;
  }

  /** @param accepted why it was refused before, when that is meant to happen */
  async commit(andPush: boolean, accepted?: string): Promise<void> {
    const checkout = this.git.here;
    const { draft, head } = checkout;
    if (this.folder.target) return this.notice.refuse('The window is on its way to another checkout. Commit there.');
    // The next one need not wait for the push of the last.
    if (draft.ended) return;
    draft.pressed = andPush ? 'push' : 'commit';
    const push = () => this.remotes.push(false, checkout, head === 'HEAD' ? undefined : head);
    try {
      const anyway = (why: string) => this.commit(andPush, why);
      const committed = this.#commit(checkout, anyway, andPush ? push : null, accepted);
      draft.ended = committed.catch(() => {}).finally(() => (draft.ended = null));
      if ((await committed) && andPush) await push();
    } finally {
      draft.pressed = null;
    }
  }

  /**
   * @param push what is to follow
   * @returns whether there is a new commit on the branch that was shown, and nothing that one has to see first
   */
  async #commit(
    checkout: Checkout,
    anyway: (why: string) => unknown,
    push: (() => unknown) | null,
    accepted?: string,
  ): Promise<boolean> {
    const refuse = (why: string) => {
      this.notice.refuse(why);
      return false;
    };
    const { git, draft, requests, work, head: branch } = checkout;
    const { message: written, amended } = draft;
    const amend = amended !== null;
    const message = written.trim();
    if (message === '') return refuse('Enter a commit message.');
    const record = this.gitActions.recorder(amend ? 'Amend commit' : 'Commit', message.split('\n')[0]!);
    // Whoever ticks a file and presses at once means that one, too.
    if (draft.ticking && !(await draft.ticking)) return false;
    if ((checkout.status?.staged.length ?? 0) === 0 && !amend) return refuse('Nothing is staged.');

    const leftOut = new Set(checkout.status?.unstaged.map(({ path }) => path));
    const endsMerge = checkout.operation === 'merge';
    // Whoever looks into another checkout from here on has still committed in this one.
    const run = this.#prepareCommit(checkout, branch, message, amended, accepted);
    const head = await git.revParse('HEAD');
    if (amended && (await amended) !== head) {
      // Whoever presses once more has not looked yet.
      draft.amendNone();
      return refuse('Somebody has committed since. Look at the last commit before you amend it.');
    }
    const outcome = await work.whileBusy(run);
    if (!outcome.ok) {
      const { error } = outcome;
      const offered = { label: 'Commit Anyway', danger: true, run: () => anyway(error) };
      this.reports.fail('Commit', error, wouldHarm(error) ? [offered] : [], requests);
      return false;
    }

    const { made, before, elsewhere, lacks, along, uncalled } = outcome;
    const { lent } = draft;
    const undo = async () => {
      const undone = await git.reset('soft', before!, made);
      if (undone.ok && draft.message.trim() === '') {
        Object.assign(draft, { message: written, lent, amended: amend ? Promise.resolve(before) : null });
      } else if (undone.ok && (await draft.amended) !== before) {
        // It was to amend the commit that has just gone.
        draft.amended = null;
      }
      return undone;
    };
    // Without its commit, git would no longer know that the files come from a merge; the merge has its own way back.
    if (!endsMerge) record(before === null ? 'it is the first commit' : undo, made, elsewhere ?? branch);
    // What was typed since is another message.
    if (draft.message === written) draft.message = '';
    draft.amended = null;
    if (elsewhere !== undefined) {
      const there = elsewhere === 'HEAD' ? 'no branch' : elsewhere;
      const text = `Committed to ${there}, and not to ${branch}: somebody has switched meanwhile.`;
      this.reports.show(text, true, outcome.output, undefined, requests);
      return false;
    }
    const told = amend ? 'Commit amended' : 'Committed';
    if (lacks) {
      const text = `${told} without ${this.gitActions.pathSummary(lacks)}, which somebody has unstaged meanwhile.`;
      this.reports.show(text, true, [...lacks, '', outcome.output].join('\n'), undefined, requests);
      return false;
    }
    // A hook may have added them, as formatters do.
    const more = along ? `, and along with it ${this.gitActions.pathSummary(along)}, staged meanwhile` : '';
    const detail = [...(along ? [...along, ''] : []), outcome.output].join('\n');
    if (push && uncalled) {
      const offered = [{ label: 'Push', danger: false, run: push }];
      this.reports.show(`${told}${more} by somebody else. Nothing was pushed.`, true, detail, offered, requests);
      return false;
    }
    this.reports.show(told + more, false, detail, undefined, requests);
    // What a hook generates comes along each time. What the person has left out, somebody else has added.
    if (along?.some((path) => leftOut.has(path))) this.reports.hold();
    return true;
  }

  /** The commit of what is staged there now, on the branch that was shown. */
  #prepareCommit(
    checkout: Checkout,
    branch: string,
    message: string,
    amended: Promise<string | null> | null,
    accepted?: string,
  ): () => Promise<Committed> {
    const { git, work, status } = checkout;
    const session = this.tasks.commitSessionId;
    const staged = (status?.staged ?? []).flatMap(({ path, originalPath = path }) => [path, originalPath]);
    const make = async () =>
      git.commit(message, amended !== null, accepted, (await amended) ?? undefined, branch, staged);
    const root = status?.root ?? checkout.root!;
    const change = () => this.folder.changing(() => this.saving.withHooks(root, make), this.#among(staged, checkout));
    const commit = (): Promise<Committed> => answered(change);
    const stop = () => this.tasks.cancelTask(session);
    /** What the hooks print belongs on screen where they run. */
    const showConsole = () => checkout === this.git.here && this.tasks.showRunConsole();
    return async () => {
      this.reports.clear();
      this.tasks.noteRunning(session, true);
      const show = setTimeout(showConsole, ANNOUNCE_AFTER);
      try {
        const outcome = await work.announcedLate('Committing', commit, ANNOUNCE_AFTER, stop);
        if (!outcome.ok) showConsole();
        await checkout.refresh();
        return outcome;
      } finally {
        clearTimeout(show);
        this.tasks.noteRunning(session, false);
      }
    };
  }
}

/** Somebody else has changed what would be put back: it is theirs now. */
const isOvertaken = (error: string) => /changed since|in the index meanwhile/.test(error);
