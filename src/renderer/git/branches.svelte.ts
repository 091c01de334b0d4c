/** Switching between branches, and making, renaming and deleting them. */
import { branchName, type DeletedBranch } from '../../shared/git.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import type { OperationHistory, WayBack } from '../state/operation-history.svelte.ts';
import type { Checkout } from './checkout.svelte.ts';
import { closed, type GitActions } from './git-actions.svelte.ts';
import { heldByWorktree } from './git-messages.ts';
import type { Git } from './git.svelte.ts';
import type { Reports } from './reports.svelte.ts';

/** A whole hash leaves no room for anything beside it. */
const shown = (ref: string) => (/^[0-9a-f]{40,}$/.test(ref) ? ref.slice(0, 7) : branchName(ref));

/** What is checked out there: a branch, or a commit by its hash. An agent may have switched since the last reading. */
async function standing({ git }: Checkout): Promise<string | null> {
  const { branch, head } = await git.standing();
  return branch === 'HEAD' ? head : branch;
}

export class Branches {
  /** Somebody wants to go to the worktree that has the branch they asked for. */
  readonly elsewhere = new Listeners<[folder: string]>();

  constructor(
    private notice: Notice,
    private folder: Folder,
    private history: OperationHistory,
    private reports: Reports,
    private git: Git,
    private gitActions: GitActions,
  ) {}

  /** False: git refused, and the window says why. */
  async checkout(ref: string): Promise<boolean> {
    const checkout = this.git.here;
    const { git, root: folder } = checkout;
    this.reports.clear();
    const from = await standing(checkout);
    const instead = (error: string) => {
      const holder = heldByWorktree(error);
      return holder === null ? [] : [{ label: 'Open Worktree', danger: false, run: () => this.elsewhere.tell(holder) }];
    };
    if (!(await this.gitActions.run('Checkout', () => git.checkout(ref), instead, true, checkout))) return false;
    const landed = shown(checkout.status?.detached ? ref : (checkout.status?.branch ?? ref));
    this.notice.flash(this.folder.said(`Switched to ${landed}`, checkout.requests));
    const entry = { label: 'Checkout', detail: `${shown(from ?? '?')} → ${landed}`, folder };
    if (from === null) this.history.record({ ...entry, irreversible: 'the previous ref is unknown' });
    else {
      const to = await standing(checkout);
      const undo = async () => {
        const now = await standing(checkout);
        if (now !== to)
          return closed(`Checkout cannot be undone any more: ${shown(now ?? '?')} is checked out by now.`);
        if ((await git.revParse(from)) === null) return closed(`Checkout cannot be undone: ${shown(from)} is gone.`);
        return this.gitActions.undo(() => git.checkout(from));
      };
      this.history.record({ ...entry, undo });
    }
    return true;
  }

  /** A name that was refused has been mended. */
  #settleFailure(): void {
    if (this.reports.current?.failed) this.reports.clear();
  }

  async create(name: string, checkout: boolean, startPoint?: string): Promise<boolean> {
    const { here } = this.git;
    const { git, requests, root: folder } = here;
    const from = await standing(here);
    // Without a start it begins where the window shows that one is.
    const create = () => git.createBranch(name, checkout, startPoint, startPoint === undefined ? here.head : undefined);
    if (!(await this.gitActions.run('Create branch', create, undefined, checkout))) return false;
    this.#settleFailure();
    this.notice.flash(this.folder.said(`Created ${name}`, requests));
    const branch = `refs/heads/${name}`;
    const start = await git.revParse(branch);
    const undo = async (): Promise<WayBack> => {
      const tip = await git.revParse(branch);
      if (tip === null) return closed(`${name} is gone already.`);
      // Commits made there since then, in a terminal perhaps, would be on no branch.
      if (tip !== start) return closed(`${name} has commits of its own by now.`);
      if ((await standing(here)) === name) {
        if (from === null || (await git.revParse(from)) === null) {
          return closed(`${name} cannot be left: ${shown(from ?? 'what was there before')} is gone.`);
        }
        const left = await this.folder.changing(() => git.checkout(from));
        if (!left.ok) return { ok: false, error: left.error || 'Could not leave the branch.' };
      }
      return this.gitActions.undo(() => git.deleteBranch(name, true));
    };
    this.history.record({ label: 'Create branch', detail: name, undo, folder });
    return true;
  }

  async delete(name: string, force = false): Promise<boolean> {
    const { git, requests, root: folder } = this.git.here;
    const instead = (error: string) =>
      force || !/not fully merged/.test(error)
        ? []
        : [{ label: 'Force Delete', danger: true, run: () => this.delete(name, true) }];
    let deleted: DeletedBranch | undefined;
    const remove = async () => {
      const outcome = await git.deleteBranch(name, force);
      if (outcome.ok) ({ deleted } = outcome);
      return outcome;
    };
    if (!(await this.gitActions.run('Delete branch', remove, instead, false))) return false;
    this.notice.flash(this.folder.said(`Deleted ${name}`, requests));
    const undo = async () =>
      (await git.revParse(`refs/heads/${name}`)) === null
        ? this.gitActions.undo(() => git.restoreBranch(deleted!))
        : closed(`There is another branch ${name} by now.`);
    this.history.record({ label: 'Delete branch', detail: name, undo, folder });
    return true;
  }

  /** False: git refused, and the window says why. */
  async rename(from: string, to: string): Promise<boolean> {
    const { git, requests, root: folder } = this.git.here;
    if (!(await this.gitActions.run('Rename branch', () => git.renameBranch(from, to), undefined, false))) return false;
    this.#settleFailure();
    this.notice.flash(this.folder.said(`Renamed to ${to}`, requests));
    const undo = async () =>
      (await git.revParse(`refs/heads/${to}`)) === null
        ? closed(`${to} is gone.`)
        : this.gitActions.undo(() => git.renameBranch(to, from));
    this.history.record({ label: 'Rename branch', detail: `${from} → ${to}`, undo, folder });
    return true;
  }
}
