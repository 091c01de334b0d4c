/** How an Android app's log reads in a console: when, how grave, who and what, in columns. */

/** Date, time, process, thread, priority, tag and message, as the device prints them. */
const LINE = /^\d\d-\d\d (\d\d:\d\d:\d\d\.\d{3})\d*\s+\d+\s+\d+ ([VDIWEFA]) (.*?)\s*: ?(.*?)\r?$/;
const BEGINNING = /^\d\d-\d\d \d\d:/m;

const QUIET = '\x1b[38;5;245m';
const TAG = '\x1b[36m';
const PLAIN = '\x1b[0m';
const COLOURS: Record<string, string> = { V: QUIET, W: '\x1b[33m', E: '\x1b[31m', F: '\x1b[31m', A: '\x1b[31m' };

const NARROWEST = 10;
const WIDEST = 24;

/** Whether a text may hold lines of such a log; the begun last one counts too. */
export const mayBeLogcat = (text: string) => BEGINNING.test(text);

export class LogcatLines {
  /** As wide as the longest name so far: columns stay in line, and short names cost no room. */
  #width = NARROWEST;

  /** Any other line stays as it is. */
  dress(line: string): string {
    const [, time, priority, tag, message] = LINE.exec(line) ?? [];
    if (time === undefined) return line;
    this.#width = Math.min(WIDEST, Math.max(this.#width, tag!.length));
    const colour = COLOURS[priority!] ?? '';
    const words = colour ? `${colour}${message}${PLAIN}` : message;
    return `${QUIET}${time}${PLAIN} ${colour}${priority}${PLAIN} ${TAG}${tag!.padEnd(this.#width)}${PLAIN}  ${words}`;
  }
}
