import type { Terminal } from '@xterm/xterm';

/** The host lets a shell run ahead by far more: what is not confirmed yet holds up nothing. */
const CONFIRM_EVERY = 16 * 1024;
/** From a first move towards older lines to the next, which finds them. */
const TURN_MS = 1_000;

const isMove = (key: string) => /^(Arrow|Page|Home|End)/.test(key);

/**
 * Tells the host how far a terminal has come with its shell's output, and whether somebody reads there: then the
 * shell waits for it, and no line of a flood is left out.
 */
export class Progress {
  #parsed = 0;
  #turnedAt = -Infinity;

  constructor(
    private terminal: Terminal,
    host: HTMLElement,
    private tell: (characters: number, reading: boolean) => void,
  ) {
    host.addEventListener('wheel', (event) => event.deltaY < 0 && this.#turn(), { capture: true, passive: true });
    host.addEventListener('mousedown', () => this.#turn(), true);
    host.addEventListener('keydown', (event) => event.shiftKey && isMove(event.key) && this.#turn(), true);
  }

  parsed(characters: number): void {
    this.#parsed += characters;
    if (this.#parsed >= CONFIRM_EVERY) this.#confirm();
  }

  /** What the terminal still parses is nobody's: the shell's next one counts from its own first character. */
  end(): void {
    this.#parsed = -Infinity;
  }

  get #reading(): boolean {
    const { viewportY, baseY } = this.terminal.buffer.active;
    return viewportY < baseY || this.terminal.hasSelection() || performance.now() < this.#turnedAt + TURN_MS;
  }

  /** Somebody turns to older lines, which a flood may have kept from coming here. */
  #turn(): void {
    const told = this.#reading;
    this.#turnedAt = performance.now();
    if (!told) this.#confirm();
  }

  #confirm(): void {
    this.tell(this.#parsed, this.#reading);
    this.#parsed = 0;
  }
}
