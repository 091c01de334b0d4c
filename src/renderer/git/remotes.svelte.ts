/** Fetch, pull and push. */
import { STOPPED } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { answered } from '../failure.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import { type Checkout, hasOwnClash } from './checkout.svelte.ts';
import type { Instead } from './git-actions.svelte.ts';
import { divergedPull, fetchMessage, pullMessage, pushMessage, rejectedPush } from './git-messages.ts';
import type { Git } from './git.svelte.ts';
import type { OfferedAction, Reports } from './reports.svelte.ts';

export class Remotes {
  constructor(
    private folder: Folder,
    private docks: Docks,
    private reports: Reports,
    private git: Git,
  ) {}

  /** Both this branch and its upstream have moved on: who can bring them together offers to. */
  readonly diverged = new Listeners<[upstream: string], OfferedAction>();

  /**
   * Runs what waits on a network, announced as `running`; `instead` offers a way on for some failures. Everything
   * else goes on meanwhile: a remote may never answer.
   * @returns what git said; null: it refused, and the window says why
   */
  async #run(
    checkout: Checkout,
    running: string,
    action: () => Promise<Outcome<{ output: string }>>,
    instead?: Instead,
  ): Promise<string | null> {
    this.reports.clear();
    const end = checkout.work.announce(running);
    try {
      const outcome = await answered(action);
      if (outcome.ok) {
        await checkout.refresh();
        return outcome.output;
      }
      this.reports.fail(running, outcome.error, await instead?.(outcome.error), checkout.requests);
      void checkout.refresh();
      return null;
    } finally {
      await end();
    }
  }

  /**
   * False: it failed, and the window says why.
   * @param remote instead of the one that the branch belongs to
   */
  async fetch(remote?: string): Promise<boolean> {
    const checkout = this.git.here;
    const output = await this.#run(checkout, 'Fetching', () => checkout.git.fetch(remote));
    if (output === null) return false;
    const { behind = 0, ahead = 0 } = checkout.status ?? {};
    this.reports.show(fetchMessage(behind, ahead, output), false, output, undefined, checkout.requests);
    return true;
  }

  /** A key that is held, or pressed again, means the one on its way. */
  pull(): Promise<void> {
    const checkout = this.git.here;
    checkout.pulling ??= this.#pull(checkout).finally(() => (checkout.pulling = null));
    return checkout.pulling;
  }

  async #pull(checkout: Checkout): Promise<void> {
    const { git, requests, work } = checkout;
    const { branch: name = '', detached = false, upstream } = checkout.status ?? {};
    const branch = detached ? '' : name;
    const pull = async () => {
      const fetched = await git.fetch();
      if (!fetched.ok) return fetched;
      // Saved only now: whoever waits for a slow remote types on.
      return work.whileBusy(() => this.folder.changing(() => git.pull(branch)));
    };
    const mergeInstead = (error: string) =>
      upstream && this.folder.isHere(requests) && divergedPull(error) ? this.diverged.tell(upstream) : [];
    const asked = performance.now();
    const output = await this.#run(checkout, 'Pulling', pull, mergeInstead);
    if (output === null) {
      await checkout.refresh();
      // It has stopped half way: there one goes on.
      if (checkout.hasConflicts && this.folder.isHere(requests)) this.docks.show('commit', asked);
      return;
    }
    const clashes = hasOwnClash(checkout.status);
    const text = clashes ? 'Pulled, but your own changes are in conflict with it.' : pullMessage(output);
    this.reports.show(text, clashes, output, undefined, requests);
  }

  /** The pull that was offered for a branch: another one may be checked out by now. */
  async #pullInto(branch: string, checkout: Checkout): Promise<void> {
    await checkout.refresh();
    const isSame = checkout === this.git.here && checkout.status?.branch === branch;
    if (isSame) return this.pull();
    this.reports.show(`You have left ${branch} since. Nothing was pulled.`, true);
  }

  /**
   * The remote refuses two at a time, so the next commit's waits for the one before; whoever stops that one wants neither.
   * @param meant the branch that it was asked or offered for: another one may be checked out by now
   */
  async push(force = false, checkout = this.git.here, meant?: string): Promise<void> {
    const push = () => this.#push(force, checkout, meant);
    const pushing = checkout.pushing?.then((goesOn) => goesOn && push()) ?? push();
    checkout.pushing = pushing;
    try {
      await pushing;
    } finally {
      if (checkout.pushing === pushing) checkout.pushing = null;
    }
  }

  /** False: somebody has stopped it. */
  async #push(force: boolean, checkout: Checkout, meant?: string): Promise<boolean> {
    const { git, status, requests } = checkout;
    const isOther = meant !== undefined && meant !== status?.branch;
    const { branch = '', upstream: before, detached } = isOther ? { branch: meant } : (status ?? {});
    if (detached) {
      this.reports.show('You are on no branch. Make one to push these commits.', true);
      return true;
    }
    let isStopped = false;
    const pull = { label: 'Pull', danger: false, run: () => this.#pullInto(branch, checkout) };
    const forcePush = { label: 'Force Push', danger: true, run: () => this.push(true, checkout, branch) };
    const instead = async (error: string) => {
      isStopped = error.startsWith(STOPPED);
      if (!rejectedPush(error)) return [];
      // What nobody here has fetched yet would be refused once more.
      const canForce = !force && /non-fast-forward/.test(error) && (await git.canForce(branch));
      return canForce ? [pull, forcePush] : [pull];
    };
    const output = await this.#run(
      checkout,
      force ? 'Force pushing' : 'Pushing',
      () => git.push(!before && !isOther, branch, force),
      instead,
    );
    if (output === null) return !isStopped;
    const upstream = checkout.status?.upstream;
    const tracks = isOther || upstream === before ? null : { branch, upstream: upstream ?? '' };
    this.reports.show(pushMessage(output, tracks, force), false, output, undefined, requests);
    return true;
  }
}
