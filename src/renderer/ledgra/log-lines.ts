import { withoutEscapes } from '../../shared/escapes.ts';
import { LogcatLines, mayBeLogcat } from './logcat-lines.ts';
import { highlight, namesOf, packageOf } from './package-names.ts';

/** Dropping the oldest lines one by one would move all others each time. */
const TRIM = 1_000;
/** Of a longer line only this much is drawn again when the filter changes. */
const LONGEST_LINE = 65_536;

/** However many lines they are, more characters than these are kept only of what is drawn. */
const MOST_CHARACTERS = 64 * 1024 * 1024;

/** `plain` is what a filter compares; made when one first asks. */
type Line = { text: string; plain: string | null; folder: string | undefined };

/** The newest lines of a console, and what of them its terminal should show. */
export class LogLines {
  #lines: Line[] = [];
  #pending = '';
  #pendingShown = false;
  /** Of whoever began it. */
  #pendingFolder: string | undefined;
  #filter = '';
  #names: string[] = [];
  #logcat = new LogcatLines();
  #visible = 0;
  #characters = 0;

  /** @param drawn how many the terminal holds; a filter finds the older ones too */
  constructor(
    private limit: number,
    private drawn = limit,
  ) {}

  get filter(): string {
    return this.#filter;
  }

  get counts(): { total: number; visible: number } {
    return { total: this.#lines.length, visible: this.#visible };
  }

  /**
   * Takes output as it comes; answers what to write to the terminal.
   * @param folder where whoever says it runs
   */
  feed(text: string, folder?: string): string {
    const pieces = text.split('\n');
    const last = pieces.pop()!;
    const announces = (this.#pending + text).includes('▸ Log for ');
    const isLog = mayBeLogcat(this.#pending + text);
    const asItIs = !this.#filter && this.#names.length === 0 && !announces && !isLog;
    let output = '';
    for (const piece of pieces) {
      const whole = cut(this.#pending + piece);
      const line: Line = {
        text: isLog ? this.#logcat.dress(whole) : whole,
        plain: null,
        folder: this.#pending ? this.#pendingFolder : folder,
      };
      const unshown = this.#pendingShown ? piece : line.text;
      this.#pending = '';
      this.#pendingShown = false;
      const app = announces && packageOf(line.text);
      if (app) this.#names = namesOf(app);
      this.#lines.push(line);
      this.#characters += line.text.length;
      if (!this.#passes(line)) continue;
      this.#visible += 1;
      if (!asItIs) output += `${highlight(unshown, this.#names)}\n`;
    }
    this.#trim();
    if (!this.#pending) this.#pendingFolder = folder;
    this.#pending = cut(this.#pending + last);
    // A line of an app's log is dressed when it is complete.
    if (last) this.#pendingShown = !this.#filter && !mayBeLogcat(this.#pending);
    if (asItIs) return text;
    return this.#pendingShown ? output + last : output;
  }

  /** Answers what to write after the terminal was reset. */
  setFilter(filter: string): string {
    this.#filter = filter;
    return this.render();
  }

  /** Everything the terminal should hold, from the top. */
  render(): string {
    const shown = this.#lines.filter((line) => this.#passes(line));
    this.#visible = shown.length;
    this.#pendingShown = !this.#filter && this.#pending !== '' && !mayBeLogcat(this.#pending);
    const output = shown
      .slice(-this.drawn)
      .map((line) => `${highlight(line.text, this.#names)}\n`)
      .join('');
    return this.#pendingShown ? output + this.#pending : output;
  }

  clear(): void {
    this.#lines = [];
    this.#characters = 0;
    this.#pending = '';
    this.#pendingShown = false;
    this.#names = [];
    this.#visible = 0;
  }

  /** Whether any line would pass that filter, also one that the terminal has let go. */
  holds(filter: string): boolean {
    const needle = filter.toLowerCase();
    return this.#lines.some((line) => contains(line, needle));
  }

  /** Whether that many of the lines that can be drawn would pass another filter; the newest are looked at first. */
  matchesAtLeast(filter: string, enough: number): boolean {
    const needle = filter.toLowerCase();
    const oldest = Math.max(0, this.#lines.length - this.drawn);
    let found = 0;
    for (let index = this.#lines.length - 1; index >= oldest && found < enough; index -= 1) {
      if (contains(this.#lines[index]!, needle)) found += 1;
    }
    return found >= enough;
  }

  /**
   * Where a line that the terminal shows was said. The same words may come from several: then it counts how many lines
   * with them stand below.
   */
  folderOf(text: string, below: () => number): string | undefined {
    const wanted = asShown(text);
    // Nearly all lines lack it, and this is asked while the pointer moves.
    const longest = wanted.split(' ').reduce((one, other) => (other.length > one.length ? other : one), '');
    const unfinished: Line = { text: this.#pending, plain: null, folder: this.#pendingFolder };
    const same = [...this.#lines.slice(-this.drawn), unfinished].filter(
      (line) => contains(line, longest) && asShown(plainOf(line)) === wanted,
    );
    const isOne = same.every(({ folder }) => folder === same[0]?.folder);
    return same.at(isOne ? -1 : -1 - below())?.folder;
  }

  #passes(line: Line): boolean {
    return !this.#filter || contains(line, this.#filter.toLowerCase());
  }

  #trim(): void {
    const isHeavy = this.#characters > MOST_CHARACTERS && this.#lines.length > this.drawn + TRIM;
    if (this.#lines.length <= this.limit + TRIM && !isHeavy) return;
    const dropped = this.#lines.splice(0, this.#lines.length - (isHeavy ? this.drawn : this.limit));
    for (const { text } of dropped) this.#characters -= text.length;
    this.#visible -= dropped.filter((line) => this.#passes(line)).length;
  }
}

function contains(line: Line, needle: string): boolean {
  return plainOf(line).includes(needle);
}

const plainOf = (line: Line) => (line.plain ??= withoutEscapes(line.text).toLowerCase());

/** A terminal fills a tab with blanks, and shows what follows the last return. */
export const asShown = (text: string) => text.trimEnd().split('\r').at(-1)!.replace(/\s+/g, ' ').toLowerCase();

const cut = (line: string) => (line.length > LONGEST_LINE ? line.slice(0, LONGEST_LINE) : line);
