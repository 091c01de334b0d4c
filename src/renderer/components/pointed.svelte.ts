/**
 * The row of a list that the keyboard has reached while it stays in the field above: arrows move it, a new question
 * starts at its first answer. Nothing is pointed at until somebody types or takes an arrow key.
 */
export class Pointed<Row> {
  #index = $state(0);
  #byKeys = $state(false);

  constructor(
    private rows: () => readonly Row[],
    private isAsked: () => boolean,
    private reveal: (row: Row) => void,
  ) {}

  readonly row = $derived.by(() => (this.#byKeys || this.isAsked() ? this.rows()[this.#index] : undefined));

  reset(): void {
    this.#index = 0;
    this.#byKeys = false;
  }

  /** Answers whether the key moved it. */
  take({ key }: KeyboardEvent): boolean {
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    const { length } = this.rows();
    if (!step) return false;
    if (length === 0) return true;
    const from = this.row === undefined ? (step > 0 ? -1 : 0) : this.#index;
    this.#index = (from + step + length) % length;
    this.#byKeys = true;
    this.reveal(this.rows()[this.#index]!);
    return true;
  }
}
