/** A line in which jobs wait for those before them, whether these succeed or not. */
export class Turns {
  #last: Promise<unknown> = Promise.resolve();

  next<T>(job: () => Promise<T>): Promise<T> {
    const mine = this.#last.then(job);
    this.#last = mine.catch(() => {});
    return mine;
  }
}
