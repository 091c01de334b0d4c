import { existsSync } from 'node:fs';
import type { GitCheckout, NativeCore } from '../../core/core.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { TerminalActivity } from '../../shared/terminals.ts';
import type {
  CreateWorktreeRequest,
  NativeWorktreeRow,
  WorktreeCheck,
  WorktreeConfig,
  WorktreeRow,
} from '../../shared/worktrees.ts';
import type { TaskOutcome } from '../tasks/task-stream.ts';
import { cleanLabel, WorktreeLabels } from './labels.ts';
import { UnfinishedSetups } from './unfinished.ts';
import { WorktreeSettings } from './settings.ts';

const NO_REPOSITORY = 'This folder is not a git repository.';

type Working = Pick<TerminalActivity, 'id' | 'agent'> & Partial<TerminalActivity>;

interface Surroundings {
  native: () => NativeCore;
  /** The folder of the profile. */
  profile: string;
  tasks: {
    run(id: string, program: string, args: string[], folder: string): Promise<TaskOutcome>;
    isRunning(id: string): boolean;
    /** Ends every task whose id begins so, and waits until they have ended. */
    endAll(prefix: string): Promise<void>;
  };
  shells: {
    /** The ids of those that were started in a folder, or below it. */
    startedIn(folder: string): string[];
    /** Those whose work is there now. */
    workingIn(folder: string): Promise<Working[]>;
    /** Ends them with all that runs in them, and waits until none of it is left. */
    end(ids: string[]): Promise<void>;
  };
}

/**
 * A repository's worktrees. What git knows of them comes from the core; here it is joined with what only Tarvik
 * knows: their names, their shells, and how their set-up went. `git` is the git of any checkout of the repository.
 */
export class Worktrees {
  #settings: WorktreeSettings;
  #labels: WorktreeLabels;
  #unfinished: UnfinishedSetups;

  constructor(private surroundings: Surroundings) {
    const { native, profile } = surroundings;
    this.#settings = new WorktreeSettings(profile, (repository) => native().gitWorktreeDefaultRoot(repository));
    this.#labels = new WorktreeLabels(profile);
    this.#unfinished = new UnfinishedSetups(profile);
  }

  /** One list for each root, its main checkout first. `openRoot` is the folder that the window stands in. */
  async listFor(roots: string[], openRoot: string): Promise<WorktreeRow[][]> {
    if (roots.length === 0) return [];
    const lists = await this.surroundings.native().gitWorktreeRowsFor(roots, openRoot);
    return Promise.all(lists.map((rows) => Promise.all(rows.map((row) => this.#dressed(row)))));
  }

  async #dressed({ branch, summary, ...row }: NativeWorktreeRow): Promise<WorktreeRow> {
    const label = (await this.#labels.all())[row.path];
    const unfinished = await this.#unfinished.all();
    const settingUp = this.surroundings.tasks.isRunning(`${row.taskPrefix}setup`);
    return {
      ...row,
      ...(label !== undefined && { label }),
      branch: branch ?? null,
      summary: summary ?? null,
      terminals: this.surroundings.shells.startedIn(row.path).length,
      settingUp,
      setupFailed: !settingUp && unfinished.has(row.path),
    };
  }

  async rename(path: string, label: string): Promise<Outcome> {
    try {
      await this.#labels.set(path, label);
      return { ok: true };
    } catch {
      return { ok: false, error: 'The name could not be saved.' };
    }
  }

  /**
   * Somebody else has moved and removed worktrees: what is known of them goes along.
   * @param now by the folder in which one stood, where it is, or null once it is gone
   */
  async follow(now: ReadonlyMap<string, string | null>): Promise<void> {
    const place = (path: string) => (now.has(path) ? now.get(path)! : path);
    await Promise.all([this.#labels.move(place), this.#unfinished.move(place)]);
  }

  /** Somebody has renamed the folder of a repository. */
  moved(from: string, to: string): Promise<void> {
    return this.#settings.move(from, to);
  }

  /** The repository's own checkout, whose settings count for all of them; null outside a repository. */
  async repositoryOf(git: GitCheckout): Promise<string | null> {
    const root = git.gitRoot();
    if (root === null) return null;
    return (await git.gitWorktrees()).find((checkout) => checkout.main)?.path ?? root;
  }

  /** All fields are empty outside a repository. */
  async config(git: GitCheckout): Promise<WorktreeConfig> {
    const repository = await this.repositoryOf(git);
    return repository === null ? { root: '', setup: '', agent: '' } : this.#settings.read(repository);
  }

  async setConfig(git: GitCheckout, changes: Partial<WorktreeConfig>): Promise<WorktreeConfig> {
    const repository = await this.repositoryOf(git);
    if (repository === null) return this.config(git);
    try {
      return await this.#settings.change(repository, changes);
    } catch (error) {
      throw new Error('The settings could not be saved.', { cause: error });
    }
  }

  async create(git: GitCheckout, request: CreateWorktreeRequest): Promise<Outcome<{ worktree: WorktreeRow }>> {
    const { root, setup } = await this.config(git);
    if (!root) return { ok: false, error: NO_REPOSITORY };
    const { branch, create, startPoint, label = '' } = request;
    const made = await git.gitWorktreeCreate(root, branch, create, startPoint);
    if (!made.ok) return { ok: false, error: made.error || 'Git could not add the worktree.' };
    const { path } = made.worktree;
    // A name that cannot be stored is no reason to undo the worktree.
    if (cleanLabel(label)) await this.rename(path, label);
    if (request.setup !== false && setup.trim()) void this.#runSetup(path, setup);
    return { ok: true, worktree: await this.#dressed(made.worktree) };
  }

  async setup(git: GitCheckout, path: string): Promise<Outcome> {
    const { root, setup } = await this.config(git);
    if (!root) return { ok: false, error: NO_REPOSITORY };
    if (!setup.trim()) return { ok: false, error: 'No setup command is configured for this project.' };
    if (this.surroundings.tasks.isRunning(this.#setupTask(path))) {
      return { ok: false, error: 'Setup is already running in this worktree.' };
    }
    void this.#runSetup(path, setup);
    return { ok: true };
  }

  #setupTask(path: string): string {
    return `${this.surroundings.native().gitWorktreeTaskPrefix(path)}setup`;
  }

  /** The line is the developer's own, for their own project: it runs as if they had typed it. */
  async #runSetup(path: string, line: string): Promise<void> {
    const hasEnded = this.#unfinished.begin(path);
    const [shell, args] =
      process.platform === 'win32'
        ? [process.env.COMSPEC || 'cmd.exe', ['/c', line]]
        : [process.env.SHELL || '/bin/bash', ['-lc', line]];
    const outcome = await this.surroundings.tasks.run(this.#setupTask(path), shell, args, path).catch(() => null);
    if (outcome && (outcome.code === 0 || outcome.cancelled)) await hasEnded();
  }

  quit(): void {
    this.#unfinished.quit();
  }

  /** What removing a worktree would cost. */
  async check(git: GitCheckout, path: string): Promise<WorktreeCheck> {
    const { branch = null, ...check } = await git.gitWorktreeCheck(path);
    const shells = await this.surroundings.shells.workingIn(path);
    return { ...check, branch, terminals: shells.length, agents: shells.filter(({ agent }) => agent).length };
  }

  /** Ends what could still write in a worktree: its set-up, builds, shells and the agents in them. */
  async endWork(git: GitCheckout, path: string): Promise<void> {
    const linked = (await git.gitWorktrees()).some((checkout) => checkout.path === path && !checkout.main);
    if (!linked) return;
    const { native, tasks, shells } = this.surroundings;
    const prefix = native().gitWorktreeTaskPrefix(path);
    // A removed folder lends its name to what still works in it, and another one may stand there by now.
    const isThere = ({ isStranded, folder }: Working) => !isStranded || !folder || !existsSync(folder);
    const working = (await shells.workingIn(path)).filter(isThere);
    await Promise.all([prefix && tasks.endAll(prefix), shells.end(working.map(({ id }) => id))]);
  }

  /** Deletes a worktree's folder, never its branch. Without `force` only when nothing would be lost. */
  async remove(git: GitCheckout, path: string, force: boolean): Promise<Outcome> {
    await this.endWork(git, path);
    const outcome = await git.gitWorktreeDiscard(path, force);
    if (!outcome.ok) return { ok: false, error: outcome.error || 'Git could not remove the worktree.' };
    await this.#unfinished.forget(path);
    if ((await this.#labels.all())[path] !== undefined) await this.rename(path, '');
    return { ok: true };
  }

  async prune(git: GitCheckout): Promise<Outcome> {
    const outcome = await git.gitWorktreePrune();
    return outcome.ok ? { ok: true } : { ok: false, error: outcome.error || 'Git could not prune the worktrees.' };
  }
}
