/** A line in which jobs wait for those before them, whether these succeed or not. */
export class Turns {
  #last: Promise<unknown> = Promise.resolve();

  next<T>(job: () => Promise<T>): Promise<T> {
    const mine = this.#last.then(job);
    this.#last = mine.catch(() => {});
    return mine;
  }
}

/**
 * Something that is read again and again, and never twice at a time. Whoever asks during a reading shares the one
 * after it, which sees all that was there when they asked.
 */
export class Readings<T> {
  #current: Promise<T> | null = null;
  #next: Promise<T> | null = null;

  constructor(private read: () => Promise<T>) {}

  fresh(): Promise<T> {
    if (!this.#current) return this.#start();
    const ended = () => {};
    return (this.#next ??= this.#current.then(ended, ended).then(() => this.#start()));
  }

  #start(): Promise<T> {
    this.#next = null;
    const current = this.read();
    this.#current = current;
    const end = () => {
      if (this.#current === current) this.#current = null;
    };
    current.then(end, end);
    return current;
  }
}
