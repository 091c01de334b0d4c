/** How a part of the store tells of something without knowing whom it concerns. Told in the order they joined. */
export class Listeners<Told extends unknown[] = [], Answer = unknown> {
  readonly #listeners = new Set<(...told: Told) => Answer>();

  /** Answers how to leave again. */
  add(listener: (...told: Told) => Answer): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  tell(...told: Told): Answer[] {
    return [...this.#listeners].map((listener) => listener(...told));
  }
}
