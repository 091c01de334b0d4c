import { type LineChange, lineChanges } from '../editor/line-changes.ts';
import { type ConflictRegion, parseConflicts } from './conflicts.ts';

/** Lines counted from 0, the end not among them. Without any it is the place between two lines. */
export type Lines = { start: number; end: number };

/**
 * Where a text in conflict stands on one of its two sides. Each side has lines that the other one lacks, so places are
 * told by what the lines say and not by their number.
 */
export class SidePlaces {
  /** This side's half of each conflict. */
  readonly halves: Lines[];
  #regions: ConflictRegion[];
  /** The same halves in the text as if every conflict were settled for this side: it differs from it in little. */
  #settled: Lines[] = [];
  #changes: LineChange[];

  constructor(content: string, side: string, which: 'ours' | 'theirs') {
    this.#regions = parseConflicts(content);
    const lines = content.split('\n');
    const settled: string[] = [];
    let done = 0;
    for (const region of this.#regions) {
      settled.push(...lines.slice(done, region.startLine), ...region[which]);
      this.#settled.push({ start: settled.length - region[which].length, end: settled.length });
      done = region.endLine + 1;
    }
    settled.push(...lines.slice(done));
    this.#changes = lineChanges(settled, side.split('\n'));
    this.halves = this.#settled.map(({ start, end }) => ({ start: this.#place(start), end: this.#place(end, true) }));
  }

  /** The line of this side that stands beside a line of the text. */
  beside(line: number): number {
    const at = this.#regions.findLastIndex(({ startLine }) => startLine <= line);
    if (at < 0) return this.#place(line);
    const past = line - this.#regions[at]!.endLine - 1;
    return past < 0 ? this.halves[at]!.start : this.#place(this.#settled[at]!.end + past);
  }

  /** The place in front of that line in the side's own text. What only the side has there lies between start and end. */
  #place(line: number, isEnd = false): number {
    let shift = 0;
    for (const { start, end, lines } of this.#changes) {
      const isBefore = end < line || (end === line && (start < line || isEnd));
      if (isBefore) shift += lines.length - (end - start);
      else if (start < line) return start + shift + (isEnd ? lines.length : 0);
      else break;
    }
    return line + shift;
  }
}
