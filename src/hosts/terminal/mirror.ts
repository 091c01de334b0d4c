import { SerializeAddon } from '@xterm/addon-serialize';
import { Terminal } from '@xterm/headless';
import { useModernWidths } from '../../shared/character-widths.ts';
import { FlowControl } from '../../shared/flow-control.ts';
import { noScreen, type TerminalColors, type TerminalScreen, type TerminalSnapshot } from '../../shared/terminals.ts';
import { COLOR_COMMANDS, colorAnswers } from './color-queries.ts';
import { markCells, unserialised, withLinks } from './terminal-internals.ts';

const SCROLLBACK = 5_000;
const TITLE_LENGTH = 200;
const HIGH_WATER = 256 * 1024;
const LOW_WATER = 96 * 1024;

export type MirrorCallbacks = {
  /** The answer to a query of the program; it goes to the shell as input. */
  reply: (text: string) => void;
  /** The mirror fell too far behind, or caught up. */
  flow: (flowing: boolean) => void;
  parsed?: (characters: number) => void;
};

/** A parsed copy of a shell's screen. Requests are carried out in order, each at its point of the stream. */
export interface ScreenMirror {
  write(text: string): void;
  resize(cols: number, rows: number): void;
  /**
   * From here on the terminal that takes the snapshot answers the program's queries, and this one does not. Where
   * there is much above the screen, `first` gets what can be seen at once; the snapshot then takes its place.
   */
  snapshot(first: (screen: TerminalSnapshot) => void): Promise<TerminalSnapshot>;
  /** Only what can be seen; who answers the program's queries stays as it is. */
  picture(): Promise<TerminalSnapshot>;
  screen(): Promise<TerminalScreen>;
  /** What to answer a program that asks for colours. */
  colors(colors: TerminalColors): void;
  /** Forgets the lines above the one with the cursor. */
  clear(): void;
  /** From here on this mirror answers the program's queries again. */
  release(): void;
  dispose(): void;
}

export const mirrorBacklog = (flow: (flowing: boolean) => void) => new FlowControl(flow, HIGH_WATER, LOW_WATER);

/** A mirror that parses on the thread it is made on. */
export class Mirror implements ScreenMirror {
  #terminal: Terminal;
  #serialiser = new SerializeAddon();
  #backlog: FlowControl;
  #disposed = false;
  #colors: TerminalColors | null = null;
  #title = '';
  /** What lets another terminal count cells as this one does now. */
  #countAlike: () => string;
  /** The newest text, for a snapshot that falls inside an escape sequence. */
  #tail = '';

  constructor(
    cols: number,
    rows: number,
    private callbacks: MirrorCallbacks,
    private answering = true,
  ) {
    // Cursor style and blink are those of the page's terminals: a snapshot only tells what a program changed.
    this.#terminal = new Terminal({
      cols,
      rows,
      scrollback: SCROLLBACK,
      cursorStyle: 'bar',
      cursorBlink: false,
      allowProposedApi: true,
      // What it cannot parse is told to nobody: a program that prints a picture would fill the log.
      logLevel: 'off',
    });
    this.#terminal.loadAddon(this.#serialiser as never);
    markCells(this.#terminal);
    this.#terminal.onTitleChange((title) => (this.#title = title.slice(0, TITLE_LENGTH)));
    for (const command of COLOR_COMMANDS) {
      this.#terminal.parser.registerOscHandler(command, (asked) => {
        const answer = this.answering && this.#colors ? colorAnswers(command, asked, this.#colors) : '';
        if (answer) callbacks.reply(answer);
        return false;
      });
    }
    this.#countAlike = useModernWidths(this.#terminal);
    this.#backlog = mirrorBacklog(callbacks.flow);
    this.#terminal.onData((text) => {
      if (this.answering) callbacks.reply(text);
    });
  }

  write(text: string): void {
    if (this.#disposed) return;
    this.#backlog.wrote(text.length);
    this.#terminal.write(text, () => {
      this.#tail = text.length >= TAIL ? text : (this.#tail + text).slice(-TAIL);
      this.#backlog.acknowledged(text.length);
      this.callbacks.parsed?.(text.length);
    });
  }

  resize(cols: number, rows: number): void {
    if (cols > 0 && rows > 0) void this.#cut(() => !this.#disposed && this.#terminal.resize(cols, rows));
  }

  snapshot(first: (screen: TerminalSnapshot) => void): Promise<TerminalSnapshot> {
    return this.#cut(() => {
      const { cols, rows, buffer } = this.#terminal;
      if (this.#disposed) return { cols, rows, data: '' };
      this.answering = false;
      if (buffer.normal.length > 2 * rows) first(this.#visible());
      return { cols, rows, data: this.#serialise({}, this.#tail) };
    });
  }

  picture(): Promise<TerminalSnapshot> {
    return this.#cut(() => this.#visible());
  }

  #visible(): TerminalSnapshot {
    const { cols, rows } = this.#terminal;
    if (this.#disposed) return { cols, rows, data: '' };
    return { cols, rows, data: this.#serialise({ scrollback: 0 }) };
  }

  #serialise(options: { scrollback?: number }, tail?: string): string {
    const text = withLinks(this.#terminal, this.#serialiser.serialize(options));
    return AFRESH + text + this.#countAlike() + unserialised(this.#terminal, tail);
  }

  screen(): Promise<TerminalScreen> {
    return this.#cut(() => {
      if (this.#disposed) return noScreen();
      const { cols, rows, buffer } = this.#terminal;
      const row = (_: unknown, at: number) =>
        buffer.active.getLine(buffer.active.viewportY + at)?.translateToString(true) ?? '';
      return { cols, lines: Array.from({ length: rows }, row), title: this.#title };
    });
  }

  colors(colors: TerminalColors): void {
    this.#colors = colors;
  }

  clear(): void {
    void this.#cut(() => !this.#disposed && this.#terminal.clear());
  }

  release(): void {
    void this.#cut(() => (this.answering = true));
  }

  dispose(): void {
    this.#disposed = true;
    this.#terminal.dispose();
  }

  /** Runs when everything written so far is parsed, and before anything written later is. */
  #cut<T>(act: () => T): Promise<T> {
    return new Promise((resolve) => {
      if (this.#disposed) resolve(act());
      else this.#terminal.write('', () => resolve(act()));
    });
  }
}

const TAIL = 4096;
/** Abandons a sequence that was cut in two, and resets. */
const AFRESH = '\x18\x1bc';
