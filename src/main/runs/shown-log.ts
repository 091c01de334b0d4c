const TIME = /^\d\d-\d\d \d\d:\d\d:\d\d\.\d+/;
const TO_THE_SECOND = '01-02 03:04:05'.length;
/** Logcat's own, before the first line out of each of the device's logs: every reader would say it again. */
const HEADING = /^-+ beginning of /;

/** The log from now on, instead of all that the device still has. */
export const FROM_NOW = ['-T', '1'];

/**
 * What was shown of one process's log. Logcat goes on from a time, and tells all of that millisecond again: a crash has
 * many lines in one.
 */
export class ShownLog {
  /** Of the newest line. */
  #time = '';
  /** From the first line of that time on: what another reader tells again. */
  #newest: string[] = [];
  #isRead = false;

  constructor(readonly pid: string) {}

  /** What comes until the next reader is not wanted. */
  leaveGap(): void {
    this.#isRead = false;
  }

  /**
   * Another reader goes on.
   * @param first logcat's options for a log that nobody has read yet, or not for a while
   * @returns its options, and what of its output is new
   */
  goOn(first: string[]): { from: string[]; pick: (output: string) => string } {
    // Where there was not even a newest line, whatever the process says is what comes next.
    const next = this.#time ? ['-T', this.#time] : [];
    const from = this.#isRead ? next : first;
    this.#isRead = true;
    const again = [...this.#newest];
    let begun = '';
    // A line that is cut off is told whole by the next reader.
    const pick = (output: string) => {
      const lines = (begun + output).split('\n');
      begun = lines.pop()!;
      return lines.flatMap((line) => (this.#isNew(line, again) ? `${line}\n` : [])).join('');
    };
    return { from, pick };
  }

  #isNew(line: string, again: string[]): boolean {
    if (HEADING.test(line)) return false;
    const known = again.indexOf(line);
    if (known >= 0) again.splice(known, 1);
    else this.#note(line);
    return known < 0;
  }

  #note(line: string): void {
    const time = TIME.exec(line)?.[0];
    if (time === undefined) return;
    // Two threads may come in the wrong order; in another second it is a later one, whatever the clock was set to.
    const isLate = time <= this.#time && time.startsWith(this.#time.slice(0, TO_THE_SECOND));
    if (!isLate) [this.#time, this.#newest] = [time, []];
    this.#newest.push(line);
  }
}
