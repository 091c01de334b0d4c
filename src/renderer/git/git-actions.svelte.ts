/** What git is told to do for the developer: typed text is saved first, a refusal is reported, and there is a way back. */
import type { Outcome } from '../../shared/outcome.ts';
import { answered } from '../failure.ts';
import type { Concerned, Folder } from '../state/folder.svelte.ts';
import type { OperationHistory } from '../state/operation-history.svelte.ts';
import type { Checkout } from './checkout.svelte.ts';
import { switchWarning } from './git-messages.ts';
import type { Git } from './git.svelte.ts';
import type { OfferedAction, Reports } from './reports.svelte.ts';

type Action = () => Promise<Outcome<{ warning?: string }>>;
/** A way on for some failures. */
export type Instead = (error: string) => OfferedAction | undefined;

/** Asks behind what the window asks next, for which somebody waits. */
export const later = <T>(ask: () => Promise<T>): Promise<T> =>
  new Promise<void>((resolve) => setTimeout(resolve)).then(ask);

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
   */
  run(label: string, action: Action, instead?: Instead, touchesFiles: boolean | Concerned = true): Promise<boolean> {
    const checkout = this.git.here;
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
      const wayOn = this.folder.isHere(checkout.requests) ? instead?.(outcome.error) : undefined;
      this.reports.fail(label, outcome.error, wayOn, checkout.requests);
      // It may have been done in part.
      void checkout.refresh();
      return false;
    });
  }

  /** The way back of an entry in the undo list. */
  async undo(action: Action): Promise<Outcome> {
    const checkout = this.git.here;
    const undo = () => answered(() => this.folder.changing(action));
    const outcome = await checkout.work.announcedLate('Undoing', undo);
    if (!outcome.ok) return { ok: false, error: outcome.error || 'git refused' };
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
   * @param moves whether it may commit or change the branch
   * @returns call it as soon as it is done: whoever takes back the newest step at once means this one. It takes the way
   * back, or why there is none, and the commit that was left, where that is known
   */
  recorder(
    label: string,
    detail: string,
    moves = true,
  ): (undo: string | (() => Promise<Outcome>), left?: string | null) => void {
    const checkout = this.git.here;
    const { git, root: folder, head: branch } = checkout;
    return (undo, left) => {
      if (typeof undo === 'string') {
        this.history.record({ label, detail, irreversible: undo, folder });
        return;
      }
      const ask = () => git.revParse('HEAD');
      const head = left ?? (moves ? ask() : later(ask));
      const back = async (): Promise<Outcome> => {
        await checkout.refresh();
        if ((await git.revParse('HEAD')) === (await head) && checkout.head === branch) return this.undo(undo);
        return { ok: false, error: `${label} cannot be undone any more: the branch has moved since.` };
      };
      this.history.record({ label, detail, undo: back, folder });
    };
  }

  /** Some paths in a few words. */
  pathSummary(paths: string[]): string {
    const [first, ...others] = paths;
    if (first === undefined) return '';
    return others.length === 0
      ? this.folder.relative(first)
      : `${this.folder.relative(first)} and ${others.length} more`;
  }
}
