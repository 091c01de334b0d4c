import type { Terminal } from '@xterm/xterm';

/** So much is parsed without a break in which the page could draw or take a key. */
const PIECE = 4_096;
/** How long typing counts as going on. */
const TYPING_MS = 500;
const PAUSE_MS = 8;

let keyAt = -Infinity;
window.addEventListener('keydown', () => (keyAt = performance.now()), true);

/**
 * Hands a terminal its output in order. A flood in it would make letters late that are typed elsewhere: while
 * somebody types, it gets its output with pauses.
 */
export class Feed {
  #waiting: { text: string; parsed: () => void; begin?: () => void }[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private terminal: Terminal,
    /** Whether the typing is for this terminal. */
    private focused: () => boolean,
    private parsed: (characters: number) => void,
  ) {}

  write(text: string): void {
    for (let at = 0; at < text.length; at += PIECE) {
      const piece = text.slice(at, at + PIECE);
      this.#waiting.push({ text: piece, parsed: () => this.parsed(piece.length) });
    }
    if (this.#timer === undefined) this.#hand();
  }

  /** A text that must not be seen half done, between the output before and after it. */
  writeWhole(text: string, begin: () => void, end: () => void): void {
    const parsed = () => {
      this.parsed(text.length);
      end();
    };
    this.#waiting.push({ text, parsed, begin });
    if (this.#timer === undefined) this.#hand();
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#waiting = [];
  }

  #hand(): void {
    this.#timer = undefined;
    const patient = !this.focused() && performance.now() - keyAt < TYPING_MS;
    for (const { text, parsed, begin } of this.#waiting.splice(0, patient ? 1 : Infinity)) {
      begin?.();
      this.terminal.write(text, parsed);
    }
    if (this.#waiting.length) this.#timer = setTimeout(() => this.#hand(), PAUSE_MS);
  }
}
