/** Notices Shift pressed twice in a row. */
export class DoubleShift {
  #lastPress = -Infinity;

  constructor(private windowMs = 400) {}

  /** Takes every key press of the window; true on the second of two. */
  press(event: KeyboardEvent, inTextField: boolean): boolean {
    if (event.key !== 'Shift') {
      this.#lastPress = -Infinity;
      return false;
    }
    if (event.ctrlKey || event.altKey || event.metaKey || event.repeat || inTextField) return false;
    const now = performance.now();
    const double = now - this.#lastPress < this.windowMs;
    this.#lastPress = double ? -Infinity : now;
    return double;
  }
}
