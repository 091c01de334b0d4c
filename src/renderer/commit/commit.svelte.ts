/** What goes into the next commit, the commit itself, and the way back of each step. */
import type { DiffDocument } from '../../shared/diffs.ts';
import type { CommitFile } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { Diffs } from '../diffs/diffs.svelte.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { shortGitError } from '../git/git-messages.ts';
import { type Git, later } from '../git/git.svelte.ts';
import type { Concerned, Folder } from '../state/folder.svelte.ts';
import type { OperationHistory } from '../state/operation-history.svelte.ts';
import { readFlag, writeFlag } from '../state/storage.ts';
import type { Tasks } from '../tasks/tasks.svelte.ts';

const GROUPED_KEY = 'tarvik.commit.grouped';
/** A commit that takes longer is announced, and what its hooks print is shown. */
const ANNOUNCE_AFTER = 300;

type Made = { output: string; made: string | null };
type Draft = { message: string; amend: boolean };

export class Commit {
  commitMessage = $state('');
  /** The next commit takes the place of the last one. */
  amendMode = $state(false);
  /** Changed files stand in their folders. */
  commitGrouped = $state(readFlag(GROUPED_KEY));
  /** Raised to give the message the keyboard. */
  commitFocus = $state(0);
  /** Somebody wants to see what a push would send. */
  pushReviewPending = $state(false);
  /** The commits not pushed yet whose files are unfolded, and those files. */
  expandedCommits = $state.raw<ReadonlySet<string>>(new Set());
  commitFiles = $state.raw<ReadonlyMap<string, CommitFile[]>>(new Map());

  /** What was being written in each checkout: who looks into another one finds it again. */
  readonly #drafts = new Map<string, Draft>();
  #root: string | null = null;

  constructor(
    private notice: Notice,
    private folder: Folder,
    private history: OperationHistory,
    private docks: Docks,
    private git: Git,
    private documents: Documents,
    private saving: Saving,
    private diffs: Diffs,
    private tasks: Tasks,
  ) {
    folder.moved.add(({ root }) => this.#moveTo(root));
  }

  #moveTo(root: string | null): void {
    if (this.#root !== null) this.#drafts.set(this.#root, { message: this.commitMessage, amend: this.amendMode });
    this.#root = root;
    const draft = root === null ? undefined : this.#drafts.get(root);
    this.commitMessage = draft?.message ?? '';
    this.amendMode = draft?.amend ?? false;
    this.#amended = null;
    this.expandedCommits = new Set();
    this.commitFiles = new Map();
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
  reviewPush(): void {
    this.docks.show('commit');
    this.pushReviewPending = true;
  }

  async toggleCommitFiles(hash: string): Promise<void> {
    if (this.expandedCommits.has(hash)) {
      this.expandedCommits = new Set([...this.expandedCommits].filter((other) => other !== hash));
      return;
    }
    this.expandedCommits = new Set([...this.expandedCommits, hash]);
    if (this.commitFiles.has(hash)) return;
    const detail = await this.folder.here.git.commitDetail(hash).catch(() => null);
    if (detail) this.commitFiles = new Map([...this.commitFiles, [hash, detail.files]]);
  }

  // Into the index and out of it

  stage(paths: string[]): Promise<boolean> {
    const { git } = this.folder.here;
    return this.#moveFiles('Stage', paths, () => git.stage(paths));
  }

  unstage(paths: string[]): Promise<boolean> {
    const { git } = this.folder.here;
    return this.#moveFiles('Unstage', paths, () => git.unstage(paths));
  }

  async #moveFiles(label: string, paths: string[], move: () => Promise<Outcome>): Promise<boolean> {
    if (!(await this.#afterCommit())) return false;
    const change = this.#indexChange(label, this.git.pathSummary(paths), paths, move);
    return this.git.gitAction(label, change, undefined, this.#among(paths));
  }

  /**
   * Git takes what is staged while its hooks run into the commit that they are about, so it waits for that.
   * @returns whether the same checkout is still on screen
   */
  async #afterCommit(): Promise<boolean> {
    const root = this.#root;
    const running = this.#committing.get(root);
    if (!running) return true;
    const late = () => this.notice.flash('A commit is running. This follows when it is done.');
    const timer = setTimeout(late, ANNOUNCE_AFTER);
    await running;
    clearTimeout(timer);
    return root === this.#root;
  }

  /** A file that cannot be saved, for others changed it, holds up only what is about it. */
  #among(paths: string[]): Concerned {
    const files = new Set(paths.map((path) => `${this.git.git?.root}/${path}`));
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
  ): () => Promise<Outcome> {
    const { git } = this.folder.here;
    const record = this.git.recorder(label, detail, false);
    return async () => {
      const before = await git.indexEntries(paths);
      const outcome = await change();
      if (!outcome.ok) return outcome;
      const after = later(() => git.indexEntries(before.map((entry) => entry.path)));
      record(async () => {
        if (this.#committing.has(this.#root)) {
          return { ok: false, error: 'A commit is running. Wait until it is done.' };
        }
        const back = await git.restoreEntries(await after, before);
        await undone?.();
        return back;
      });
      return outcome;
    };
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
    const { git } = this.folder.here;
    const move = () => this.#moveContent(git, diff, content, out);
    const moveNow = this.#indexChange(label, path, [path], move, rebuild);
    let rebuilt: Promise<void> | undefined;
    const change = async () => {
      const outcome = await moveNow();
      // Also when it was refused: the diff was old, and the next press shall work.
      rebuilt = rebuild();
      return outcome;
    };
    const moved = await this.git.gitAction(label, change, undefined, this.#among([path]));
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
    if (!(await this.saving.savePreviewedFile(file, content))) return false;
    await this.diffs.refreshTabs(path);
    return true;
  }

  /** Gives a deleted file back as the index holds it. */
  async restoreFile(path: string): Promise<void> {
    const { git } = this.folder.here;
    await this.git.gitAction('Revert change', () => git.discard([path]), undefined, this.#among([path]));
    await this.diffs.refreshTabs(path);
  }

  // Back to the last commit

  /** Those of some files that have a committed version to go back to. */
  rollbackable(paths: string[]): string[] {
    const status = this.git.git;
    const changes = status ? [...status.staged, ...status.unstaged, ...status.conflicted] : [];
    const tracked = new Set(changes.filter((one) => one.status !== 'untracked').map((one) => one.absolutePath));
    return paths.filter((path) => tracked.has(path));
  }

  /** What the commit window has ticked, else the file in front. */
  async rollbackSelection(): Promise<void> {
    if (!this.git.git) return;
    const staged = this.git.git.staged.map((change) => change.absolutePath);
    const front = this.documents.activeTab;
    const file = front?.kind === 'file' ? front.path : front?.file;
    await this.rollback(staged.length > 0 ? staged : file === undefined ? [] : [file]);
  }

  async rollback(paths: string[], confirm = true): Promise<boolean> {
    const targets = this.rollbackable(paths);
    if (targets.length === 0) {
      const none = 'Only unversioned files were selected. Git has no committed version to go back to.';
      this.notice.refuse(paths.length === 0 ? 'Nothing to roll back.' : none);
      return false;
    }
    const { here } = this.folder;
    const summary = this.git.pathSummary(targets);
    const record = this.git.recorder('Rollback', summary);
    if (confirm && !(await here.git.confirmRollback(summary, targets.length))) return false;

    const rollBack = async () => {
      const before = await this.#textsOf(targets);
      const outcome = await here.git.rollback(targets);
      if (!outcome.ok) return outcome;
      if (before.includes(null)) this.history.recordIrreversible('Rollback', 'some of it is not text', summary);
      else record(() => this.#bringBack(here, targets, before as string[]));
      return outcome;
    };
    const isTarget = (path: string) => targets.includes(path);
    if (!(await this.git.gitAction('Rollback', rollBack, undefined, isTarget))) return false;
    await this.saving.reloadOpenFiles(new Set(targets));
    const count = `${targets.length} files`;
    this.notice.flash(`Rolled back ${targets.length === 1 ? this.folder.relative(targets[0]!) : count}`);
    return true;
  }

  /** Null for what is no text, or not there. */
  #textsOf(paths: string[]): Promise<(string | null)[]> {
    const read = async (path: string) => {
      const { content, error, media } = await tarvik.readFile(path);
      return error === undefined && !media ? content : null;
    };
    return Promise.all(paths.map((path) => read(path).catch(() => null)));
  }

  async #bringBack(here: typeof tarvik, paths: string[], texts: string[]): Promise<Outcome> {
    await this.saving.saveAll();
    const now = await this.#textsOf(paths);
    for (const [index, path] of paths.entries()) {
      if (now[index] !== null && sameLines(now[index]!, await this.#leftAt(here, path, texts[index]!))) continue;
      return { ok: false, error: `${this.folder.relative(path)} was changed since. Nothing was written.` };
    }
    for (const [index, path] of paths.entries()) {
      const saved = await answered(() => tarvik.saveFile(path, texts[index]!));
      if (!saved.ok)
        return { ok: false, error: `${this.folder.relative(path)}: ${saved.error || 'could not be restored'}` };
    }
    await this.saving.reloadOpenFiles(new Set(paths));
    return { ok: true };
  }

  /** What a rollback left in a file: the last commit's text, or its own where no commit holds it. */
  async #leftAt(here: typeof tarvik, path: string, before: string): Promise<string> {
    const root = this.git.git?.root ?? '';
    const diff = await here.git.diff(path.slice(root.length + 1), true);
    return !diff || diff.noOriginal ? before : diff.original;
  }

  // The commit

  /** The commit that "amend" was ticked for. */
  #amended: Promise<string | null> | null = null;
  /** The message that came with it: untouched, it says nothing of another commit. */
  #lent = '';
  /** The checkouts in which a commit is on its way, and its end. */
  readonly #committing = new Map<string | null, Promise<unknown>>();

  async setAmend(on: boolean): Promise<void> {
    this.amendMode = on;
    const { here } = this.folder;
    this.#amended = on ? here.git.revParse('HEAD') : null;
    const isFree = () => this.commitMessage.trim() === '' || this.commitMessage === this.#lent;
    if (!on || !isFree()) return;
    const last = await here.git.lastCommitMessage();
    // Somebody may have typed meanwhile, or gone elsewhere.
    if (here === this.folder.here && this.amendMode && isFree()) this.commitMessage = this.#lent = last;
  }

  async commit(andPush: boolean): Promise<void> {
    const { here } = this.folder;
    const root = this.#root;
    if (this.#committing.has(root)) return;
    const committed = this.#commit();
    const ended = committed.catch(() => {}).finally(() => this.#committing.delete(root));
    this.#committing.set(root, ended);
    if ((await committed) && andPush) await this.git.push(false, here);
  }

  /** @returns whether there is a new commit */
  async #commit(): Promise<boolean> {
    const refuse = (why: string) => {
      this.notice.refuse(why);
      return false;
    };
    const written = this.commitMessage;
    const message = written.trim();
    const amend = this.amendMode;
    if (message === '') return refuse('Enter a commit message.');
    if ((this.git.git?.staged.length ?? 0) === 0 && !amend) return refuse('Nothing is staged.');

    const { here } = this.folder;
    const root = this.#root;
    const record = this.git.recorder(amend ? 'Amend commit' : 'Commit', message.split('\n')[0]!);
    const endsMerge = this.git.operation === 'merge';
    // Whoever looks into another checkout from here on has still committed in this one.
    const run = this.#prepareCommit(message, amend);
    const amended = amend ? this.#amended : null;
    const head = await here.git.revParse('HEAD');
    if (amended && (await amended) !== head) {
      if (root === this.#root) void this.setAmend(false);
      return refuse('Somebody has committed since. Look at the last commit before you amend it.');
    }
    const outcome = await this.git.whileGitBusy(run);
    if (!outcome.ok) {
      const said = outcome.error.split('\n').map((line) => line.trim());
      const reason = said.findLast((line) => line !== '' && !/^hint:/i.test(line)) ?? '';
      this.git.reportRemote(this.folder.said(shortGitError(reason, 'Commit'), here), true, outcome.error);
      return false;
    }

    const undo = async () => {
      const undone = await here.git.reset('soft', head!);
      if (undone.ok && root === this.#root && this.commitMessage.trim() === '') this.commitMessage = written;
      return undone;
    };
    // Without its commit, git would no longer know that the files come from a merge; the merge has its own way back.
    if (!endsMerge) record(head === null ? 'it is the first commit' : undo, outcome.made);
    this.#forget(root, written);
    this.git.reportRemote(this.folder.said(amend ? 'Commit amended' : 'Committed', here), false, outcome.output);
    return true;
  }

  /** A committed message is done with; what was typed since, or elsewhere, is another one. */
  #forget(root: string | null, written: string): void {
    if (root === this.#root) {
      if (this.commitMessage === written) this.commitMessage = '';
      this.amendMode = false;
    } else if (root !== null && this.#drafts.get(root)?.message === written) this.#drafts.delete(root);
  }

  /** The commit of what is staged here now. It answers also which one was made: an agent's may follow at once. */
  #prepareCommit(message: string, amend: boolean): () => Promise<Outcome<Made>> {
    const { git } = this.folder.here;
    const session = this.tasks.commitSessionId;
    const staged = this.#among((this.git.git?.staged ?? []).map((change) => change.path));
    const make = async (): Promise<Outcome<Made>> => {
      const outcome = await git.commit(message, amend);
      return outcome.ok ? { ...outcome, made: await git.revParse('HEAD') } : outcome;
    };
    const commit = () => answered(() => this.folder.changing(make, staged));
    const stop = () => this.tasks.cancelTask(session);
    return async () => {
      this.git.clearRemoteOutcome();
      this.tasks.noteRunning(session, true);
      const show = setTimeout(() => this.tasks.showRunConsole(), ANNOUNCE_AFTER);
      try {
        const outcome = await this.git.announcedLate('Committing', commit, ANNOUNCE_AFTER, stop);
        if (!outcome.ok) this.tasks.showRunConsole();
        await this.git.refreshGit();
        return outcome;
      } finally {
        clearTimeout(show);
        this.tasks.noteRunning(session, false);
      }
    };
  }
}

/** Git may end lines on disk in another way than in its commits. */
const sameLines = (a: string, b: string) => a.replaceAll('\r\n', '\n') === b.replaceAll('\r\n', '\n');
