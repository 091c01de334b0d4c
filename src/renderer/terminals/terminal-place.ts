import { FitAddon } from '@xterm/addon-fit';
import type { Terminal } from '@xterm/xterm';
import { readAloud } from './read-aloud.ts';

const SMALLEST = 2;
/** While a seam moves, a terminal takes its new size this often: every time it and its shell draw all they show. */
const FIT_PACE_MS = 100;

/** The element in which a terminal is drawn. It moves between views and takes the size of the one it is in. */
export class TerminalPlace {
  readonly host = document.createElement('div');
  #fit = new FitAddon();
  #observer: ResizeObserver | null = null;
  #sight: IntersectionObserver | null = null;
  #isInSight = false;
  #pause: ReturnType<typeof setTimeout> | null = null;
  #waiting = false;
  /** The shell may have another size than the terminal, whatever that one has. */
  #unsure = false;

  constructor(
    private terminal: Terminal,
    /** The terminal has other columns or rows now. */
    private resized: () => void = () => {},
  ) {
    this.host.className = 'terminal-host';
    terminal.loadAddon(this.#fit);
    readAloud(terminal, this.host);
  }

  get seen(): boolean {
    return this.host.isConnected;
  }

  get focused(): boolean {
    return this.host.contains(document.activeElement);
  }

  show(container: HTMLElement): void {
    if (this.host.parentElement !== container) container.append(this.host);
    this.#observer?.disconnect();
    this.#observer = new ResizeObserver(() => this.#fitAtPace());
    this.#observer.observe(container);
    this.#follow();
  }

  /**
   * The component measures nothing while it is out of sight, and hears a moment late that it no longer is. A new size in
   * between leaves its scroll track as it was: its newest lines would stay below the edge. This is told right after it.
   */
  #follow(): void {
    this.#sight?.disconnect();
    this.#isInSight = false;
    this.#sight = new IntersectionObserver((entries) => {
      this.#isInSight = entries.at(-1)!.isIntersecting;
      this.fit();
      // What scrolled meanwhile has not reached the scroll track either.
      if (this.#isInSight) this.terminal.scrollLines(0);
    });
    this.#sight.observe(this.host);
  }

  /** Leaves a view, unless another one has already taken the terminal. */
  hide(container: HTMLElement): void {
    if (this.host.parentElement === container) this.leave();
  }

  leave(): void {
    this.#observer?.disconnect();
    this.#observer = null;
    this.#sight?.disconnect();
    this.#isInSight = false;
    this.host.remove();
  }

  /** At once, and then not again before the pause is over. */
  #fitAtPace(): void {
    this.#waiting = this.#pause !== null;
    if (this.#waiting) return;
    this.fit();
    this.#pause = setTimeout(() => {
      this.#pause = null;
      if (this.#waiting) this.#fitAtPace();
    }, FIT_PACE_MS);
  }

  /**
   * After the terminal took a size from a picture of its shell: the shell may have been given another one since that
   * was taken, and would go on writing for it.
   */
  fitAnew(): void {
    this.#unsure = true;
    this.fit();
  }

  fit(): void {
    if (!this.#observer || !this.#isInSight) return;
    const size = this.#fit.proposeDimensions();
    if (!size || !(size.cols >= SMALLEST && size.rows >= SMALLEST)) return;
    const fits = size.cols === this.terminal.cols && size.rows === this.terminal.rows;
    if (fits && !this.#unsure) return;
    this.#unsure = false;
    if (!fits) {
      this.#fit.fit();
      // The component would draw a selection that was cleared before once more.
      if (!this.terminal.hasSelection()) this.terminal.clearSelection();
    }
    this.resized();
  }
}
