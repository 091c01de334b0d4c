/** Stops a producer of terminal output when too much of it is waiting to be parsed, and lets it go on later. */
export class FlowControl {
  #outstanding = 0;
  #flowing = true;

  constructor(
    private change: (flowing: boolean) => void,
    private high: number,
    private low: number,
  ) {}

  /** Text was handed to the terminal. */
  wrote(size: number): void {
    this.#outstanding += size;
    if (this.#flowing && this.#outstanding >= this.high) this.#turn(false);
  }

  /** The terminal has parsed it. */
  acknowledged(size: number): void {
    this.#outstanding = Math.max(0, this.#outstanding - size);
    if (!this.#flowing && this.#outstanding <= this.low) this.#turn(true);
  }

  /** The terminal goes: nothing will acknowledge its backlog, and its shell must not stay stopped. */
  reset(): void {
    this.#outstanding = 0;
    if (!this.#flowing) this.#turn(true);
  }

  #turn(flowing: boolean): void {
    this.#flowing = flowing;
    this.change(flowing);
  }
}
