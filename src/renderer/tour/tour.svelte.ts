/** The tour of the window: offered to whoever opens a project and has not seen all of it. */
import type { Docks } from '../docks/docks.svelte.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import { readText, writeText } from '../state/storage.ts';
import { packSeen, parseSeen, TOUR_STEPS, type TourStep } from './tour-steps.ts';

const SEEN_KEY = 'tarvik.tour.seen';
const SHOWN_KEY = 'tarvik.tour.shown';
const OFFER_AFTER_MS = 900;
/** Whoever types at their first prompt must not answer a card that they have not read. */
const REST_MS = 2_000;
/** What was pressed while the window was busy is heard a moment later. */
const HEARD_MS = 100;

export class Tour {
  /** Asked before it comes up by itself: false where somebody may want to go on with what it would cover. */
  readonly mayCover = new Listeners<[], Promise<boolean>>();

  /** Those of the tour that is open. */
  steps = $state.raw<readonly TourStep[] | null>(null);
  readonly #offered = new Set<string>();
  #lastAct = -Infinity;
  /** When it was last about to come up by itself. */
  #offeredAt = Infinity;

  constructor(
    private folder: Folder,
    private panes: Panes,
    private docks: Docks,
  ) {}

  start(): void {
    const onAct = ({ timeStamp }: Event) => (this.#lastAct = timeStamp);
    for (const event of ['keydown', 'pointerdown']) addEventListener(event, onAct, { capture: true, passive: true });
    $effect.root(() => {
      $effect(() => {
        const project = this.#project;
        if (project === undefined || this.folder.target || this.steps || this.#offered.has(project)) return;
        let isOver = false;
        const offer = async () => {
          const isFree = await this.#isFree();
          if (isOver) return;
          if (isFree) void this.offerTour();
          else timer = setTimeout(offer, OFFER_AFTER_MS);
        };
        let timer = setTimeout(offer, OFFER_AFTER_MS);
        return () => {
          isOver = true;
          clearTimeout(timer);
        };
      });
    });
  }

  async #isFree(): Promise<boolean> {
    if (!this.#isQuiet() || (await Promise.all(this.mayCover.tell())).includes(false)) return false;
    await new Promise((resolve) => setTimeout(resolve, HEARD_MS));
    return this.#isQuiet();
  }

  #isQuiet(): boolean {
    const isFree =
      document.querySelector('dialog:modal, [role="menu"]:popover-open, [role="listbox"]:popover-open') === null;
    return isFree && performance.now() - this.#lastAct > REST_MS;
  }

  /** The steps that nobody has seen here, once for each project until the page is loaded anew. */
  async offerTour(): Promise<void> {
    const root = this.folder.workspace?.rootPath;
    const project = this.#project;
    if (project === undefined || this.steps || this.#offered.has(project)) return;
    this.#offered.add(project);
    const asked = performance.now();
    const seen = this.#seen;
    const unseen = TOUR_STEPS.filter(({ id }) => !seen.has(id));
    if (unseen.length === 0 || !(await tarvik.tourAllowed().catch(() => false))) return;
    if (root !== this.folder.workspace?.rootPath || this.steps) return;
    this.startTour(unseen);
    this.#offeredAt = asked;
  }

  /** Somebody has gone on working before there was anything to see: it comes another time. */
  get wasPassedBy(): boolean {
    return this.#lastAct > this.#offeredAt;
  }

  putOff(): void {
    this.#offered.delete(this.#project!);
    this.steps = null;
  }

  startTour(steps: readonly TourStep[] = TOUR_STEPS): void {
    if (!this.folder.workspace || steps.length === 0) return;
    if (steps.some(({ inProject }) => inProject)) {
      this.panes.leaveChat();
      this.docks.reveal('worktrees');
    }
    this.#offeredAt = Infinity;
    this.steps = steps;
  }

  /** @param shown what had to be shown: whoever skips the rest has seen it, too */
  closeTour(shown: readonly string[] = []): void {
    this.steps = null;
    if (shown.length > 0) writeText(SEEN_KEY, packSeen([...this.#seen, ...shown]));
  }

  /** With all its worktrees: whoever goes to one wants to see the agent there, not another card. */
  get #project(): string | undefined {
    return this.folder.workspace?.repository ?? this.folder.workspace?.rootPath;
  }

  get #seen(): Set<string> {
    return parseSeen(readText(SEEN_KEY), Boolean(readText(SHOWN_KEY)));
  }
}
