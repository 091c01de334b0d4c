import { nothingFound, type TextSearchOptions, type TextSearchResult } from '../../shared/files.ts';
import { messageOf } from '../../shared/outcome.ts';

/** A search that answers within this time (ms) never shows as one: the results before it stay on screen. */
const SLOW_MS = 200;

const findKey = ({ query, caseSensitive, wholeWord, regex, fileMask }: TextSearchOptions): string =>
  JSON.stringify([query, caseSensitive, wholeWord, regex, fileMask]);

/**
 * The answer to the newest question of Find in Files. Every keystroke asks one, and answers come in any order: only
 * the newest may land, and none is asked for twice.
 */
export class FindSearch {
  /** Replaced whole: it may hold many thousands of matches. */
  result = $state.raw<TextSearchResult | null>(null);
  resultKey = $state<string | null>(null);
  busy = $state(false);
  slow = $state(false);
  /** The result is what was found until now: more may come, before it too. */
  isPart = false;

  #generation = 0;
  #current: { key: string; landed: Promise<boolean> } | null = null;
  #slowTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private search: (inputs: TextSearchOptions) => Promise<string>,
    /** Runs what puts another result in place. */
    private replace = (showResult: () => void) => showResult(),
  ) {}

  /** Whether views say so, instead of going on with the results on hand. */
  get searching(): boolean {
    return this.busy && (this.result === null || this.slow);
  }

  staleFor(inputs: TextSearchOptions): boolean {
    return this.result !== null && this.resultKey !== findKey(inputs);
  }

  /** Somebody types: the question follows in a moment, which is a long one on a busy machine. */
  awaitQuestion(): void {
    this.busy = true;
  }

  /** Never fails; true once a new answer to these inputs is the result. `again` reads the files afresh. */
  async run(inputs: TextSearchOptions, again = false): Promise<boolean> {
    const key = findKey(inputs);
    if (this.#current?.key === key) return this.#current.landed;
    if (!again && !this.#current && this.resultKey === key) return (this.busy = false);
    if (inputs.query === '') {
      this.clear();
      return false;
    }
    const generation = ++this.#generation;
    clearTimeout(this.#slowTimer);
    this.busy = true;
    this.#slowTimer = setTimeout(() => {
      if (generation === this.#generation) this.slow = true;
    }, SLOW_MS);
    const landed = this.#land(generation, key, { ...inputs });
    this.#current = { key, landed };
    return landed;
  }

  /** Shows what is found until now of the answer that is on its way. */
  showPart(inputs: TextSearchOptions, found: string): void {
    const key = findKey(inputs);
    // The whole answer of a moment ago tells more.
    if (this.#current?.key !== key || (this.resultKey === key && !this.isPart)) return;
    this.#show(JSON.parse(found), key);
    this.isPart = true;
  }

  #show(result: TextSearchResult | null, key: string | null): void {
    this.replace(() => {
      this.result = result;
      this.resultKey = key;
    });
    this.isPart = false;
  }

  clear(): void {
    this.#generation++;
    this.#settle(null, null);
  }

  async #land(generation: number, key: string, inputs: TextSearchOptions): Promise<boolean> {
    let result: TextSearchResult;
    try {
      const text = await this.search(inputs);
      if (generation !== this.#generation) return false;
      result = JSON.parse(text);
    } catch (error) {
      if (generation !== this.#generation) return false;
      result = failed(error);
    }
    this.#settle(result, key);
    return true;
  }

  #settle(result: TextSearchResult | null, key: string | null): void {
    clearTimeout(this.#slowTimer);
    this.#current = null;
    this.#show(result, key);
    this.busy = false;
    this.slow = false;
  }
}

function failed(error: unknown): TextSearchResult {
  return nothingFound(messageOf(error) || 'The search failed.');
}
