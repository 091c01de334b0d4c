/** Taking worktrees away, without losing what somebody still wants. */
import type { Outcome } from '../../shared/outcome.ts';
import type { WorktreeCheck, WorktreeRow } from '../../shared/worktrees.ts';
import { inside } from '../../shared/paths.ts';
import type { Comments } from '../comments/comments.svelte.ts';
import type { Devices } from '../devices/devices.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Reports } from '../git/reports.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { OperationHistory } from '../state/operation-history.svelte.ts';
import type { Arrangement } from './arrangement.svelte.ts';
import { mergedRows } from './merged-pulls.ts';
import type { Moves } from './moves.svelte.ts';
import type { Projects } from './projects.svelte.ts';
import { holdsMore, removalOf } from './removals.ts';
import type { OpenProject, Worktrees } from './worktrees.svelte.ts';

/** A worktree to be removed, and another checkout of its repository, in which git does it. */
type Doomed = { row: WorktreeRow; repository: string; check: WorktreeCheck };

/** Whoever has waited so long (ms) for a question does something else by then. */
const LATE_MS = 1_000;

export class Removals {
  /** The worktrees that are being removed, by their folders. */
  removing = $state.raw<ReadonlySet<string>>(new Set());
  /** Those of which git is asked what would be lost with them: on a busy machine that takes a while. */
  looking = $state.raw<ReadonlySet<string>>(new Set());

  constructor(
    private notice: Notice,
    private folder: Folder,
    private history: OperationHistory,
    private reports: Reports,
    private git: Git,
    private arrangement: Arrangement,
    private worktrees: Worktrees,
    private saving: Saving,
    private devices: Devices,
    private comments: Comments,
    private moves: Moves,
    private projects: Projects,
  ) {}

  /** Removes a worktree of any open project, after a question when something would be lost. */
  async discard(path: string): Promise<void> {
    const group = this.worktrees.projectRows.find(({ rows }) => rows.some((row) => row.path === path));
    const row = group?.rows.find((known) => known.path === path);
    if (!group || !row || this.looking.has(path)) return;
    if (row.main) return this.notice.refuse('That is the repository itself, not a worktree.');
    const repository = this.#repositoryOf(group, [row]);
    if (repository === undefined) {
      return this.notice.refuse('The repository this worktree belongs to is not open.');
    }
    const label = 'Discard worktree';
    const checked = await answered(() => this.#look([row], repository));
    if (!checked.ok) return this.reports.fail(label, checked.error);
    const doomed = checked.all[0]!;
    const { removal, ask } = this.#removalOf(doomed);
    if (ask && !(await tarvik.worktrees.confirmRemove(removal, checked.isLate))) return;

    await this.#whileRemoving([row], async () => {
      if (!(await this.#leave([path]))) return;
      const outcome = await this.#remove(doomed);
      await this.#refresh();
      if (!outcome.ok) return this.reports.fail(label, outcome.error);
      if (!outcome.gone) return;
      const { branch } = doomed.check;
      this.notice.flash(
        branch === null ? 'Removed the worktree' : `Removed the worktree. ${branch} is still a branch.`,
      );
      this.history.recordIrreversible(label, 'the directory is gone', branch ?? path);
    });
  }

  /** Those of a project whose work is in. */
  merged(group: OpenProject): WorktreeRow[] {
    return mergedRows(group.rows, this.worktrees.pulls, this.removing);
  }

  /** Removes them together, after one question. */
  async discardMerged(group: OpenProject, only?: readonly string[]): Promise<void> {
    const rows = this.merged(group).filter(({ path }) => only?.includes(path) ?? true);
    const repository = this.#repositoryOf(group, rows);
    if (rows.length === 0 || repository === undefined || rows.some(({ path }) => this.looking.has(path))) return;
    const label = 'Remove merged worktrees';
    const checked = await answered(() => this.#look(rows, repository));
    if (!checked.ok) return this.reports.fail(label, checked.error);
    const removals = checked.all.map((doomed) => this.#removalOf(doomed).removal);
    if (!(await tarvik.worktrees.confirmRemoveMany(removals, checked.isLate))) return;

    await this.#whileRemoving(rows, async () => {
      if (!(await this.#leave(rows.map(({ path }) => path)))) return;
      const removed: string[] = [];
      let error: string | null = null;
      // git locks the repository's list of worktrees for each of them.
      for (const doomed of checked.all) {
        const outcome = await this.#remove(doomed);
        if (outcome.ok && outcome.gone) removed.push(doomed.check.branch ?? doomed.row.path);
        if (!outcome.ok) error ??= outcome.error || 'Git could not remove the worktree.';
      }
      await this.#refresh();
      if (error !== null) this.reports.fail(label, error);
      if (removed.length === 0) return;
      this.notice.flash(
        removed.length === rows.length
          ? `Removed ${removed.length} merged worktrees. Their branches are kept.`
          : `Removed ${removed.length} of ${rows.length} merged worktrees.`,
      );
      this.history.recordIrreversible(label, 'the directories are gone', removed.join(', '));
    });
  }

  /** Forgets worktrees whose folders were deleted from outside. */
  async prune(): Promise<void> {
    const outcome = await answered(() => this.folder.here.worktrees.prune());
    await this.worktrees.refreshWorktrees();
    if (outcome.ok) this.notice.flash('Pruned');
    else this.reports.fail('Prune worktrees', outcome.error);
  }

  /** The repository's own checkout; a bare one has none, but other worktrees, which may stay. */
  #repositoryOf({ rows, live }: OpenProject, doomed: WorktreeRow[]): string | undefined {
    const stays = (row: WorktreeRow) => !row.prunable && !doomed.includes(row);
    const place = rows.find((row) => row.main) ?? rows.find(stays);
    return place?.path ?? (live ? this.folder.workspace?.rootPath : undefined);
  }

  async #look(rows: WorktreeRow[], repository: string): Promise<Outcome<{ all: Doomed[]; isLate: boolean }>> {
    const look = async (row: WorktreeRow) => ({ row, repository, check: await this.#check(row, repository) });
    const paths = rows.map(({ path }) => path);
    const begun = performance.now();
    this.looking = new Set([...this.looking, ...paths]);
    try {
      const all = await Promise.all(rows.map(look));
      return { ok: true, all, isLate: performance.now() - begun > LATE_MS };
    } finally {
      this.looking = without(this.looking, paths);
    }
  }

  /** What removing would cost, with the text in open tabs that is on no disk. */
  async #check({ path }: WorktreeRow, repository: string, endWork = false): Promise<WorktreeCheck> {
    if (this.saving.autoSave) await this.saving.saveWithin(path);
    const check = await tarvik.worktrees.check(path, repository, endWork);
    const unsaved = this.saving.unsavedWithin(path);
    return { ...check, changed: check.changed + unsaved, safe: check.safe && unsaved === 0 };
  }

  #removalOf({ row, check }: Doomed) {
    return removalOf(check, this.worktrees.pulls.get(row.path));
  }

  /** Answers whether it is gone: more may be lost than the developer has agreed to, and is not wanted lost. */
  #remove({ row, repository, check: agreed }: Doomed): Promise<Outcome<{ gone: boolean }>> {
    const { path } = row;
    return answered<{ gone: boolean }>(async () => {
      // Agents work on while a question stands open. Whoever thinks better of it now finds them as they were.
      const now = await this.#check(row, repository);
      if (!(await this.#agrees(now, agreed))) return { ok: true, gone: false };
      // What was written since is only certain once nothing writes any more.
      const check = await this.#check(row, repository, true);
      if (!(await this.#agrees(check, now))) return { ok: true, gone: false };
      const outcome = await tarvik.worktrees.remove(path, !check.safe, repository);
      if (!outcome.ok) return outcome;
      // Its documents have nowhere to be written to any more.
      this.saving.forgetWithin(path);
      await this.projects.dropSection(path);
      this.git.forget(path);
      this.arrangement.forget(path);
      this.devices.forget(path);
      this.comments.notes.forget(path);
      this.worktrees.forgetRow(path);
      return { ok: true, gone: true };
    });
  }

  async #agrees(now: WorktreeCheck, agreed: WorktreeCheck): Promise<boolean> {
    return !holdsMore(now, agreed) || tarvik.worktrees.confirmRemove(removalOf(now, undefined).removal, true);
  }

  async #whileRemoving(rows: WorktreeRow[], job: () => Promise<void>): Promise<void> {
    const paths = rows.map(({ path }) => path);
    this.worktrees.setBusy(true);
    this.removing = new Set([...this.removing, ...paths]);
    try {
      await job();
    } finally {
      this.worktrees.setBusy(false);
      this.removing = without(this.removing, paths);
    }
  }

  /** Takes the window out of worktrees that are about to go. False: it cannot leave. */
  async #leave(paths: string[]): Promise<boolean> {
    const standsThere = () => {
      const root = this.folder.workspace?.rootPath;
      return root !== undefined && paths.some((path) => inside(root, path));
    };
    if (!standsThere()) return true;
    const main = this.worktrees.rows.find((row) => row.main);
    if (main) await this.moves.goTo(main.path, main, null);
    else this.notice.refuse('There is nowhere to move to before discarding this worktree.');
    return !standsThere();
  }

  async #refresh(): Promise<void> {
    await Promise.all([this.worktrees.refreshWorktrees(), this.worktrees.refreshOtherProjects()]);
  }
}

const without = (all: ReadonlySet<string>, paths: string[]) =>
  new Set([...all].filter((path) => !paths.includes(path)));
