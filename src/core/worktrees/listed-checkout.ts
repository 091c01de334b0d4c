import { join, sep } from 'node:path';
import { FolderWatch } from '../files/watch.ts';

/** A checkout that nobody has listed for so long (ms) is not looked at any more. */
const FORGOTTEN_AFTER = 60_000;
/** A list that is on screen is asked for again within this time (ms). */
const SEEN = 5_000;
/** The least time (ms) between two readings, however much an agent writes. */
const PAUSE = 1_000;

/** One after another: a large checkout has thousands of folders. */
let starting: Promise<unknown> = Promise.resolve();

/** Notices what is changed in a checkout as long as it is listed, whoever changes it. */
export class ListedCheckout {
  #watch: FolderWatch | null = null;
  #isForgotten = false;
  #changed = false;
  #listedAt = -Infinity;
  #readAt = -Infinity;
  #reading: NodeJS.Timeout | null = null;
  #end: NodeJS.Timeout;

  constructor(
    private folder: string,
    private read: () => Promise<void>,
    /** Whether what git has written concerns this checkout: the repository's other ones write there too. */
    private concerned: () => Promise<boolean>,
    private forgotten: () => void,
  ) {
    this.#end = setTimeout(() => this.#forget(), FORGOTTEN_AFTER).unref();
    starting = starting.then(() => this.#start()).catch(() => {});
  }

  /** False while it is not, or not all of it, watched: changes may go by unseen. */
  isWatched = false;

  listed(): void {
    this.#listedAt = performance.now();
    this.#end.refresh();
    if (this.#changed) this.#readSoon();
  }

  async #start(): Promise<void> {
    if (this.#isForgotten) return;
    this.#watch = await FolderWatch.start(this.folder, () => {}, 0.5);
    if (this.#isForgotten) return this.#watch.stop();
    void this.#follow(this.#watch);
    this.isWatched = await this.#watch.isWhole();
    // What was written until now may have gone by unseen.
    this.#notice();
  }

  async #follow(watch: FolderWatch): Promise<void> {
    const own = join(this.folder, '.git') + sep;
    while (!this.#isForgotten) {
      const changes = await watch.next(FORGOTTEN_AFTER);
      if (!changes) continue;
      const isEdited = changes.bulk || changes.paths.some((path) => !path.startsWith(own));
      if (isEdited || (await this.concerned())) this.#notice();
    }
  }

  #notice(): void {
    this.#changed = true;
    // Else the next listing will ask.
    if (performance.now() - this.#listedAt < SEEN) this.#readSoon();
  }

  #readSoon(): void {
    this.#reading ??= setTimeout(
      () => {
        this.#changed = false;
        this.#readAt = performance.now();
        void this.read().finally(() => {
          this.#reading = null;
          if (this.#changed) this.#notice();
        });
      },
      Math.max(0, this.#readAt + PAUSE - performance.now()),
    ).unref();
  }

  #forget(): void {
    this.#isForgotten = true;
    this.#watch?.stop();
    this.forgotten();
  }
}
