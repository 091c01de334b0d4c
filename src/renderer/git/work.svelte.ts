/** What git does in one checkout for the developer: whether its buttons rest, and what is said of it meanwhile. */
import { Listeners } from '../state/listeners.ts';

/** An operation that takes no time is announced this long all the same, so that the announcement can be read. */
const LONG_ENOUGH_TO_SEE = 600;

/** What takes longer than this is announced, so that somebody can stop it: a hook may hang. */
const WORTH_TELLING = 1_500;

/** How often it is looked whether git waits for a hook. */
const LOOK_AGAIN = 500;

type Stop = () => unknown;
type Announced = { text: string; stop: Stop };

export class Work {
  /** @param canStopGit whether git waits for something that `stopGit` would end: it does not stop half way by itself */
  constructor(
    private stopGit: Stop,
    private canStopGit: () => Promise<boolean>,
  ) {}

  #running = $state(0);
  readonly isBusy = $derived(this.#running > 0);
  #announced = $state.raw<Announced[]>([]);
  /** The operation that goes on, as the window names it: "Pushing". */
  readonly announced = $derived(this.#announced.at(-1)?.text ?? null);
  #gitWaits = $state(false);
  readonly canStop = $derived.by(() => this.#announced.at(-1)?.stop !== this.stopGit || this.#gitWaits);
  readonly #idled = new Listeners();

  /** The git buttons rest while a job runs, until the last of several has ended. */
  async whileBusy<T>(job: () => Promise<T>): Promise<T> {
    this.#running += 1;
    try {
      return await job();
    } finally {
      this.#running -= 1;
      if (this.#running === 0) this.#idled.tell();
    }
  }

  /** An undo in the middle of an action would wait in line behind it, and take it back with the one before. */
  async idle(): Promise<void> {
    while (this.#running > 0) {
      let leave = () => {};
      await new Promise<void>((resolve) => (leave = this.#idled.add(resolve)));
      leave();
      // Whoever waited for the action notes it in the history now.
      await new Promise((resolve) => setTimeout(resolve));
    }
  }

  /** Says what goes on until the answer is called, which settles when it could be read. */
  announce(text: string, stop = this.stopGit): () => Promise<void> {
    const announced = { text, stop };
    const startedAt = performance.now();
    this.#announced = [...this.#announced, announced];
    if (stop === this.stopGit) void this.#lookForHooks(announced);
    return async () => {
      const left = startedAt + LONG_ENOUGH_TO_SEE - performance.now();
      if (left > 0) await new Promise((resolve) => setTimeout(resolve, left));
      this.#announced = this.#announced.filter((other) => other !== announced);
    };
  }

  /** A hook comes and goes: as long as its operation is on show. */
  async #lookForHooks(announced: Announced): Promise<void> {
    while (this.#announced.includes(announced)) {
      this.#gitWaits = await this.canStopGit().catch(() => false);
      await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN));
    }
  }

  /** Announces a job only when it takes long. */
  async announcedLate<T>(text: string, job: () => Promise<T>, after = WORTH_TELLING, stop?: Stop): Promise<T> {
    let end: (() => Promise<void>) | undefined;
    const timer = setTimeout(() => (end = this.announce(text, stop)), after);
    try {
      return await job();
    } finally {
      clearTimeout(timer);
      await end?.();
    }
  }

  /** Ends what the operation on show waits for: a remote, or a hook. */
  async stop(): Promise<void> {
    await this.#announced.at(-1)?.stop();
  }
}
