import { begunEscape, withoutEscapes } from '../../shared/escapes.ts';
import { atLeast } from './logcat.ts';

const LONGEST_LINE = 2_000;
const LONGEST_UNFINISHED = 65_536;
/** Of long lines fewer are kept. */
const MOST_CHARACTERS = 16 * 1024 * 1024;

export interface LogQuery {
  /** How many of the matching lines to give, the newest ones. */
  count: number;
  filter?: string;
  /** Only lines with a higher number. */
  after?: number;
  /** A logcat priority letter: only log lines of that priority or above. */
  priority?: string;
  /** Leaves out the newest line until it has ended: more of it may come. */
  whole?: boolean;
}

export interface LogTail {
  lines: { number: number; text: string }[];
  matched: number;
  last: number;
  first: number;
}

/** The plain lines of one console, numbered from 1 for as long as it lives. */
export class ConsoleLog {
  #lines: string[] = [];
  #characters = 0;
  #dropped = 0;
  #unfinished = '';
  /** The unfinished line was returned to its start: what follows, unless it ends the line, overwrites it. */
  #returned = false;
  #escape = '';

  constructor(private limit: number) {}

  get droppedLines(): number {
    return this.#dropped;
  }

  reset(): void {
    this.#lines = [];
    this.#dropped = this.#characters = 0;
    this.#unfinished = this.#escape = '';
    this.#returned = false;
  }

  write(chunk: string): void {
    if (!chunk) return;
    const pieces = this.#plain(chunk).split('\n');
    const last = pieces.pop()!;
    for (const [index, piece] of pieces.entries()) {
      // In a flood most lines fall off again at once.
      if (index > 0 && pieces.length - index > this.limit) {
        this.#dropped += 1;
        continue;
      }
      this.#continue(piece);
      const line = cut(this.#unfinished);
      this.#lines.push(line);
      this.#characters += line.length;
      this.#unfinished = '';
      this.#returned = false;
    }
    this.#continue(last);
    let excess = 0;
    while (this.#lines.length - excess > this.limit || this.#characters > MOST_CHARACTERS) {
      this.#characters -= this.#lines[excess]!.length;
      excess += 1;
    }
    if (excess === 0) return;
    this.#lines.splice(0, excess);
    this.#dropped += excess;
  }

  tail({ count, filter, after = 0, priority, whole = false }: LogQuery): LogTail {
    const lines = whole || this.#returned || !this.#unfinished ? this.#lines : [...this.#lines, this.#unfinished];
    const wanted = Math.max(0, Math.trunc(count));
    const needle = filter?.toLowerCase();
    const matches: LogTail['lines'] = [];
    let matched = 0;
    for (let index = lines.length - 1; index >= Math.max(0, after - this.#dropped); index -= 1) {
      const text = lines[index]!;
      if (needle && !text.toLowerCase().includes(needle)) continue;
      if (priority && !atLeast(text, priority)) continue;
      matched += 1;
      if (matched <= wanted) matches.push({ number: this.#dropped + index + 1, text });
    }
    return { lines: matches.reverse(), matched, last: this.#dropped + lines.length, first: this.#dropped + 1 };
  }

  #plain(chunk: string): string {
    const text = this.#escape + chunk;
    this.#escape = begunEscape(text);
    return withoutEscapes(text.slice(0, text.length - this.#escape.length));
  }

  /** Adds a piece without line feeds to the unfinished line. */
  #continue(piece: string): void {
    if (!piece) return;
    let end = piece.length;
    while (piece[end - 1] === '\r') end -= 1;
    if (end > 0) {
      const start = piece.lastIndexOf('\r', end - 1) + 1;
      if (start > 0 || this.#returned) this.#unfinished = '';
      this.#unfinished += piece.slice(start, Math.min(end, start + LONGEST_UNFINISHED - this.#unfinished.length));
    }
    this.#returned = end < piece.length;
  }
}

const cut = (line: string) => copy(line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE)}…` : line);

/** A piece of a string keeps the whole of it in memory; its copy does not. */
const copy = (text: string) => Buffer.from(text, 'utf16le').toString('utf16le');
