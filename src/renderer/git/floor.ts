type Timer = ReturnType<typeof setTimeout>;
interface Clock {
  now(): number;
  setTimeout(run: () => void, ms: number): Timer;
  clearTimeout(timer: Timer): void;
}

const system: Clock = {
  now: () => performance.now(),
  setTimeout: (run, ms) => setTimeout(run, ms),
  clearTimeout: (timer) => clearTimeout(timer),
};

/** A job rests this many times as long as it has worked. */
const REST = 4;

/** Keeps a job that many ask for from running more often than once per interval. */
export class Floor {
  #timer: Timer | null = null;

  constructor(
    private ms: number,
    private run: () => void,
    private clock: Clock = system,
  ) {}

  get pending(): boolean {
    return this.#timer !== null;
  }

  /**
   * Requests until the next run are one.
   * @param last when the job ran last, for whatever reason
   * @param took how long it went on then: what takes long runs rarely, and leaves the machine to others
   */
  request(last: number, took = 0): void {
    const wait = last + Math.max(this.ms, REST * took) - this.clock.now();
    if (wait <= 0) {
      this.cancel();
      this.run();
    } else {
      this.#timer ??= this.clock.setTimeout(() => {
        this.#timer = null;
        this.run();
      }, wait);
    }
  }

  cancel(): void {
    if (this.#timer !== null) this.clock.clearTimeout(this.#timer);
    this.#timer = null;
  }
}
