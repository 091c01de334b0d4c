/** What one write may hold, so that parsing it never takes a whole frame. */
const PIECE = 32 * 1024;
/** How much may wait before anyone looks what of it still matters. */
const CROWDED = 2 * 1024 * 1024;

/** However few lines it has. */
const LONGEST = 8 * 1024 * 1024;

/** Abandons an escape sequence that lost its end, and its colours. */
const START_AFRESH = '\x18\x1b[0m';

/**
 * Output that a terminal has not taken yet. A flood can be faster than any screen: what would have scrolled out
 * of the terminal by the time it is drawn is left out.
 */
export class Backlog {
  #pieces: string[] = [];
  #size = 0;

  constructor(private scrollback: number) {}

  get size(): number {
    return this.#size;
  }

  add(text: string): void {
    for (let at = 0; at < text.length; at += PIECE) this.#pieces.push(text.slice(at, at + PIECE));
    this.#size += text.length;
    if (this.#size > CROWDED) this.#leaveOut();
  }

  take(): string | undefined {
    const piece = this.#pieces.shift();
    this.#size -= piece?.length ?? 0;
    return piece;
  }

  clear(): void {
    this.#pieces = [];
    this.#size = 0;
  }

  #leaveOut(): void {
    let lines = 0;
    let size = 0;
    let first = this.#pieces.length;
    // A text without line ends wraps into rows all the same.
    while (first > 0 && lines <= this.scrollback && size <= LONGEST) {
      const piece = this.#pieces[--first]!;
      size += piece.length;
      for (let at = piece.indexOf('\n'); at >= 0; at = piece.indexOf('\n', at + 1)) lines += 1;
    }
    if (first === 0) return;
    this.#pieces = [START_AFRESH, ...this.#pieces.slice(first)];
    this.#size = size + START_AFRESH.length;
  }
}
