import { app } from '../state/app.ts';

/** Long enough to swallow a burst of letters, too short to be felt. */
const DEBOUNCE_MS = 30;

/** Typing into a find field, in the popup or the tool window. */
export class FindTyping {
  #timer: ReturnType<typeof setTimeout> | undefined;

  get pending(): boolean {
    return this.#timer !== undefined;
  }

  typed(): void {
    app.search.find.awaitQuestion();
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.search(), DEBOUNCE_MS);
  }

  search(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return app.search.runFind();
  }

  /** What was typed last is still asked when the field goes away. */
  end(): void {
    if (this.pending) void this.search();
  }

  /**
   * Enter means the answer to what is typed now, however old the list on screen is. True once the chosen row
   * belongs to it; a list without rows is searched for again instead.
   */
  async settled(): Promise<boolean> {
    if (this.pending || app.search.findStale || !app.search.find.result) {
      await this.search();
      return !app.search.findStale;
    }
    if (app.search.findRows.length > 0) return true;
    await app.search.runFind(true);
    return false;
  }
}
