/** What git is told to do for the developer: typed text is saved first, a refusal is reported, and there is a way back. */
import type { Outcome } from '../../shared/outcome.ts';
import { answered } from '../failure.ts';
import type { Concerned, Folder } from '../state/folder.svelte.ts';
import type { OperationHistory, WayBack } from '../state/operation-history.svelte.ts';
import type { Checkout } from './checkout.svelte.ts';
import { knownGitError, switchWarning } from './git-messages.ts';
import type { Git } from './git.svelte.ts';
import type { OfferedAction, Reports } from './reports.svelte.ts';

type Action = () => Promise<Outcome<{ warning?: string }>>;
/** A way on for some failures. */
export type Instead = (error: string) => OfferedAction[] | Promise<OfferedAction[]>;

/** Asks behind what the window asks next, for which somebody waits. */
export const later = <T>(ask: () => Promise<T>): Promise<T> =>
  new Promise<void>((resolve) => setTimeout(resolve)).then(ask);

/** Refuses what nobody can mend, so that it does not bar the way to the entries below. */
export const closed = (error: string): WayBack => ({ ok: false, error, closed: true });

export class GitActions {
  constructor(
    private folder: Folder,
    private history: OperationHistory,
    private reports: Reports,
    private git: Git,
  ) {
    history.willUndo.add(() => (git.here.work.isBusy ? git.here.work.idle() : undefined));
  }

  /**
   * Runs a change in the checkout on screen, and answers whether it was made. What is typed is saved first, unless the
   * action leaves all files alone.
   * @param checkout for whoever has asked something before: the window may have moved on
   */
  run(
    label: string,
    action: Action,
    instead?: Instead,
    touchesFiles: boolean | Concerned = true,
    checkout = this.git.here,
  ): Promise<boolean> {
    return checkout.work.whileBusy(async () => {
      const concerned = typeof touchesFiles === 'function' ? touchesFiles : undefined;
      const run = () => (touchesFiles ? this.folder.changing(action, concerned) : action());
      const outcome = await checkout.work.announcedLate(label, () => answered(run));
      if (outcome.ok) {
        await checkout.refresh();
        this.#warn(outcome.warning, checkout);
        return true;
      }
      // The way on leads through the folder on screen: elsewhere there is a branch of the same name, too.
      const wayOn = this.folder.isHere(checkout.requests) ? await instead?.(outcome.error) : undefined;
      this.reports.fail(label, outcome.error, wayOn, checkout.requests);
      // It may have been done in part.
      void checkout.refresh();
      return false;
    });
  }

  /** The way back of an entry in the undo list. */
  async undo(action: () => Promise<WayBack & { warning?: string }>): Promise<WayBack> {
    const checkout = this.git.here;
    // What it says may be what is being taken back.
    this.reports.clear();
    const undo = () => answered(() => this.folder.changing(action));
    const outcome: WayBack & { warning?: string } = await checkout.work.announcedLate('Undoing', undo);
    if (!outcome.ok) return { ...outcome, error: knownGitError(outcome.error) ?? (outcome.error || 'git refused') };
    await checkout.refresh();
    this.#warn(outcome.warning, checkout);
    return { ok: true };
  }

  #warn(warning: string | undefined, { requests }: Checkout): void {
    if (warning) this.reports.show(switchWarning(warning), true, warning, undefined, requests);
  }

  /**
   * For the way back of something git is about to do here. It is open only while the checkout stands where that left
   * it: an agent may have committed since.
   * @param outlives for what leaves commits and branches alone: whether its way back is open, when somebody else has
   * committed since
   * @param tab the document in which it was done
   * @returns call it as soon as it is done: whoever takes back the newest step at once means this one. It takes the way
   * back, or why there is none, the commit that was left, where that is known, the branch that it was done on, where
   * that was looked up for it: somebody may have switched since the last reading, and when, if not now. It answers how
   * to forget the entry
   */
  recorder(
    label: string,
    detail: string,
    outlives?: () => boolean,
    tab?: string,
  ): (undo: string | (() => Promise<WayBack>), left?: string | null, branch?: string, at?: number) => () => void {
    const checkout = this.git.here;
    const { git, root: folder } = checkout;
    return (undo, left, branch = checkout.head, at = Date.now()) => {
      if (typeof undo === 'string') {
        return this.history.record({ label, detail, irreversible: undo, folder });
      }
      const ask = () => git.revParse('HEAD');
      const head = left ?? (outlives ? later(ask) : ask());
      const stands = async () => {
        const isSame = (await git.revParse('HEAD')) === (await head);
        if (!isSame && !outlives) return false;
        await checkout.refresh();
        return checkout.head === branch && (isSame || outlives!());
      };
      const back = async (): Promise<WayBack> => {
        if (await stands()) return this.undo(undo);
        return closed(`${label} cannot be undone any more: the branch has moved since.`);
      };
      return this.history.record({ label, detail, undo: back, folder, at, ...(tab !== undefined && { tab }) });
    };
  }

  /** Some paths in a few words. */
  pathSummary(paths: string[]): string {
    const [first, ...others] = paths;
    if (first === undefined) return '';
    const name = this.folder.relative(first);
    return others.length === 0 ? name : `${name} and ${others.length} more`;
  }
}
