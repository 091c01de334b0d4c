/** The checkouts that the window has stood in, and the one on screen. */
import { SvelteMap } from 'svelte/reactivity';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { brought } from '../state/keeper.ts';
import { Listeners } from '../state/listeners.ts';
import { Checkout } from './checkout.svelte.ts';
import { Draft } from './draft.svelte.ts';
import { Floor } from './floor.ts';
import type { Reports } from './reports.svelte.ts';
import type { Work } from './work.svelte.ts';

/** The least time between reads that nobody asked for. */
const REFRESH_FLOOR = 1_000;

export class Git {
  constructor(
    private folder: Folder,
    private reports: Reports,
    docks: Docks,
  ) {
    folder.setsOut.add((root) => (this.#going = this.#at(root, tarvik.at(root))));
    folder.moved.add(({ root }) => {
      this.here = this.#at(root, folder.here);
      this.here.forgetFailure();
    });
    brought.add((places) => {
      for (const { draft } of this.#checkouts.values()) draft.takeUp(places);
    });
    folder.changed.add(() => this.refreshSoon());
    docks.shown.add((view) => {
      if (view === 'commit') this.refreshSoon();
    });
  }

  /** Status and branches of a checkout have been read. */
  readonly refreshed = new Listeners<[Checkout]>();

  /** The one on screen. Whoever begins something takes it first: the window may move on meanwhile. */
  here = $state.raw(this.#new(null, tarvik));
  readonly #checkouts = new SvelteMap<string | null, Checkout>([[null, this.here]]);

  #going = $state.raw<Checkout | null>(null);
  /** The commit for which a message is written: whoever has just gone to another checkout means the one there. */
  readonly draft = $derived.by(() => ((this.folder.target && this.#going) ?? this.here).draft);

  #at(root: string | null, requests: typeof tarvik): Checkout {
    const checkout = this.#checkouts.get(root) ?? this.#new(root, requests);
    this.#checkouts.set(root, checkout);
    return checkout;
  }

  #new(root: string | null, requests: typeof tarvik): Checkout {
    return new Checkout(root, requests, (checkout, failure) => {
      if (failure === null) this.refreshed.tell(checkout);
      // Of one that was left nobody asks, and its folder may have been removed.
      else if (checkout === this.here) this.reports.fail('Read status', failure, undefined, requests);
    });
  }

  /** What git does in a checkout that the window has left; null for the one on screen, which says so itself. */
  elsewhere(root: string): Work | null {
    const checkout = this.#checkouts.get(root);
    return checkout && checkout !== this.here ? checkout.work : null;
  }

  /** Its folder was removed: another one may take its place. */
  forget(root: string): void {
    if (root === this.here.root) return;
    this.moveDraft(root, null);
  }

  #draftOf(root: string): Draft {
    // The checkout on screen may have been moved, and is still written in.
    const known = [this.here, ...this.#checkouts.values()].find(({ draft }) => draft.root === root);
    return known?.draft ?? new Draft(root);
  }

  /** A worktree stands in another folder now, which is free, or has gone: who comes there finds what was written. */
  moveDraft(from: string, to: string | null): void {
    const draft = this.#draftOf(from);
    const there = to === null ? null : this.#draftOf(to);
    if (there && there === this.here.draft) {
      // The window came there first, and somebody may write in it.
      if (!draft.isFree) there.add(draft);
      draft.moveTo(null);
      return void this.#checkouts.delete(from);
    }
    if (there && !there.isFree) draft.add(there);
    there?.moveTo(null);
    draft.moveTo(to);
    for (const root of [from, to]) if (root !== null) this.#checkouts.delete(root);
  }

  readonly #soon = new Floor(REFRESH_FLOOR, () => {
    if (this.folder.workspace) void this.here.refresh();
  });

  /** What changes on its own asks here, however often. */
  refreshSoon(): void {
    if (this.folder.workspace) this.#soon.request(this.here.readAt, this.here.readingTook);
  }
}
