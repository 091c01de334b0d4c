import type { LineChange } from './line-changes.ts';

/** So many words tell a place from others. */
const TELLING = 3;
/** So many tell that some lines are the copy of others. */
const COPIED = 12;
/** So many lines are looked at for them. */
const AROUND = 50;
/** Of so many places that read alike none is sought out: a log may say the same for ever. */
const MANY = 1_000;

/** Where some lines are now, and one of them, or one beside them, as it would be indented there. */
type Place = { line: number; indent: (line: string) => string };

/**
 * Lines that others left as they were, wherever these stand now: in a function that they moved, in a new one, or in a
 * block that they put around them. Line by line such ones seem to be gone, or to be others that read alike; so they are
 * known by their words, and by those beside them where that takes more.
 */
export class KnownLines {
  readonly #old: ByWords;
  readonly #now: ByWords;

  /** @param keyOf what a line says, by which it is known */
  constructor(
    private old: string[],
    private now: string[],
    private changes: LineChange[],
    keyOf: (line: string) => string,
  ) {
    [this.#old, this.#now] = [new ByWords(old.map(keyOf)), new ByWords(now.map(keyOf))];
  }

  /** Null: they changed these, or it cannot be told which they are. */
  placeOf(start: number, end: number): Place | null {
    return this.#placeNow(start, end) ?? this.#placeInCopy(start, end);
  }

  #placeNow(start: number, end: number): Place | null {
    let [from, to] = [start, end];
    const isThere = (from: number, to: number) =>
      from >= 0 && to <= this.old.length && this.#now.has(this.#old.lines.slice(from, to));
    if (start < end && !isThere(start, end)) return null;
    // A new line that ends a paragraph goes with the line above, and not with the next paragraph when that is gone.
    const isLast = start === end && this.#old.lines[start - 1] !== '' && this.#old.lines[end] === '';
    const bottom = isLast && !isThere(start - 1, start) ? end : this.#endOfBlock(start, end);
    while (to - from < end - start + AROUND) {
      const part = this.#old.lines.slice(from, to);
      const [place, ...others] = countWords(part) >= TELLING ? this.#now.placesOf(part) : [];
      const isOne = place !== undefined && others.length === 0 && this.#old.placesOf(part).length === 1;
      if (isOne) return this.#within(start, from, place);
      if (others.length > MANY) return null;
      if (isThere(from - 1, to)) from--;
      else if (to < bottom && isThere(from, to + 1)) to++;
      else return null;
    }
    return null;
  }

  /** Whoever moves a function may write it a second time before they take it away where it was. */
  #placeInCopy(start: number, end: number): Place | null {
    const gone = this.changes.find((change) => change.start <= start && change.end >= end && change.lines.length === 0);
    const part = gone ? this.#old.lines.slice(gone.start, gone.end) : [];
    const [place, ...others] = countWords(part) >= COPIED ? this.#now.placesOf(part) : [];
    return gone && place !== undefined && others.length === 0 ? this.#within(start, gone.start, place) : null;
  }

  /** @param from where lines with words began that begin at `place` now */
  #within(start: number, from: number, place: number): Place {
    let said = 0;
    while (this.#old.lines[from + said] === '') said++;
    return { line: place + start - from, indent: indentedAs(this.old[from + said]!, this.now[place + said]!) };
  }

  /** What stands below less deep is of something else, which is there also when all of this is gone. */
  #endOfBlock(start: number, end: number): number {
    const isBlank = (at: number) => this.#old.lines[at] === '';
    const depthAt = (at: number) => indentationOf(this.old[at] ?? '').length;
    let [above, below] = [start - 1, end];
    while (isBlank(above)) above--;
    while (isBlank(below)) below++;
    const depth = Math.max(depthAt(above), depthAt(below));
    while (below < this.old.length && (isBlank(below) || depthAt(below) >= depth)) below++;
    return below;
  }
}

class ByWords {
  readonly #places = new Map<string, number[]>();

  constructor(readonly lines: string[]) {
    for (const [at, line] of lines.entries()) {
      const places = this.#places.get(line);
      if (places) places.push(at);
      else this.#places.set(line, [at]);
    }
  }

  placesOf(part: string[]): number[] {
    const { places, behind } = this.#rarestOf(part);
    return places.map((at) => at - behind).filter((at) => this.#isAt(part, at));
  }

  has(part: string[]): boolean {
    const { places, behind } = this.#rarestOf(part);
    return places.some((at) => this.#isAt(part, at - behind));
  }

  #isAt(part: string[], at: number): boolean {
    return part.every((line, behind) => line === this.lines[at + behind]);
  }

  /** Where the line stands that is there least often, and how far behind the first one it is. */
  #rarestOf(part: string[]): { places: number[]; behind: number } {
    let [behind, places] = [0, this.#placesOf(part[0])];
    for (const [at, line] of part.entries()) {
      const others = this.#placesOf(line);
      if (others.length < places.length) [behind, places] = [at, others];
    }
    return { places, behind };
  }

  #placesOf(line = ''): number[] {
    return this.#places.get(line) ?? [];
  }
}

const countWords = (lines: string[]): number => lines.join('\n').match(/[\p{L}\p{N}]+/gu)?.length ?? 0;
export const indentationOf = (line: string): string => line.match(/^\s*/)![0];

const indentedAs = (old: string, now: string) => {
  const [before, after] = [old, now].map(indentationOf) as [string, string];
  const [more, less] = [after.slice(before.length), before.slice(after.length)];
  return (line: string) => {
    if (after === before + more) return line && more + line;
    return before === after + less && line.startsWith(less) ? line.slice(less.length) : line;
  };
};
