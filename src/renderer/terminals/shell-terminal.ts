import { FitAddon } from '@xterm/addon-fit';
import { SearchAddon } from '@xterm/addon-search';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { Terminal, type ITerminalOptions } from '@xterm/xterm';
import { useModernWidths } from '../../shared/character-widths.ts';
import { FlowControl } from '../../shared/flow-control.ts';
import type { TerminalSnapshot } from '../../shared/terminals.ts';
import { linkHandler, type LinkHooks } from './hyperlinks.ts';
import { attachKeyboard } from './keyboard.ts';
import { pasteInto, pasteText } from './paste.ts';
import { TERMINAL_FONT_FAMILY, TERMINAL_FONT_SIZE, TERMINAL_LINE_HEIGHT } from './text.ts';
import { repaint, shellTheme, terminalContrast } from './theme.ts';
import { attachWheel } from './wheel.ts';

const SCROLLBACK = 5_000;
const SMALLEST = 2;
const PIECE = 16_384;

/** What every terminal of the page has in common. */
export const TERMINAL_OPTIONS: ITerminalOptions = {
  fontFamily: TERMINAL_FONT_FAMILY,
  fontSize: TERMINAL_FONT_SIZE,
  lineHeight: TERMINAL_LINE_HEIGHT,
  letterSpacing: 0.2,
  cursorStyle: 'bar',
  cursorBlink: false,
  cursorInactiveStyle: 'none',
  overviewRuler: { width: 8 },
  allowProposedApi: true,
};

export type ShellHooks = LinkHooks & {
  /** Whether a coding agent runs in the shell. */
  agentIn(id: string): boolean;
  /** Opens the shell's find bar. */
  find(id: string): void;
};

/** One shell's terminal. Views lend it a place to be seen; it keeps its lines and selection when it moves. */
export class ShellTerminal {
  readonly terminal: Terminal;
  readonly search = new SearchAddon();
  /** What moves between views. */
  readonly host = document.createElement('div');
  /** Holds the shell while more is waiting than this terminal can draw. */
  readonly flow: FlowControl;
  #fit = new FitAddon();
  #observer: ResizeObserver | null = null;
  #releaseKeyboard: () => void;

  constructor(
    readonly id: string,
    private hooks: ShellHooks,
    container: HTMLElement,
  ) {
    this.terminal = new Terminal({
      ...TERMINAL_OPTIONS,
      scrollback: SCROLLBACK,
      theme: shellTheme(),
      minimumContrastRatio: terminalContrast(),
      linkHandler: linkHandler(
        () => this.terminal,
        () => hooks,
      ),
    });
    const { terminal } = this;
    useModernWidths(terminal);
    terminal.loadAddon(this.#fit);
    terminal.loadAddon(this.search);
    terminal.loadAddon(new WebLinksAddon((_, address) => tarvik.openLink(address)));
    attachWheel(terminal);

    this.host.className = 'terminal-host';
    container.append(this.host);
    terminal.open(this.host);

    const send = (data: string) => tarvik.terminal.write(id, data);
    this.#releaseKeyboard = attachKeyboard(terminal, {
      copy: (text) => tarvik.clipboard.writeText(text),
      paste: () => this.paste(),
      send,
      find: () => hooks.find(id),
    });
    // The browser's own ways to paste, such as the middle button, end up here too.
    this.host.addEventListener('paste', (event) => this.#onPaste(event), true);
    terminal.onData(send);
    // Old mouse reports are bytes; beyond column 95 they would no longer be what the program reads as text.
    terminal.onBinary((data) => /^[\0-\x7f]*$/.test(data) && send(data));
    this.flow = new FlowControl((flowing) => tarvik.terminal.flow(id, flowing));
  }

  /** In pieces, between which the page can draw and take keys. */
  write(text: string): void {
    this.flow.wrote(text.length);
    for (let at = 0; at < text.length; at += PIECE) {
      const piece = text.slice(at, at + PIECE);
      this.terminal.write(piece, () => this.flow.acknowledged(piece.length));
    }
  }

  /** Takes up the screen that the host kept, then the size of the view again. */
  catchUp({ cols, rows, data }: TerminalSnapshot): void {
    this.terminal.resize(cols, rows);
    this.flow.wrote(data.length);
    this.terminal.write(data, () => {
      this.flow.acknowledged(data.length);
      this.#fitToView();
    });
  }

  paste(): void {
    const send = (text: string) => tarvik.terminal.write(this.id, text);
    void pasteInto(this.terminal, this.hooks.agentIn(this.id), send);
  }

  type(text: string): void {
    pasteText(this.terminal, text);
  }

  edit(command: string): boolean {
    switch (command) {
      case 'copy':
      case 'cut': {
        const text = this.terminal.getSelection();
        if (text) tarvik.clipboard.writeText(text);
        return text !== '';
      }
      case 'paste':
        this.paste();
        return true;
      case 'selectAll':
        this.terminal.selectAll();
        return true;
      default:
        return false;
    }
  }

  /** The last thing seen before the tab goes. */
  end(): void {
    this.flow.reset();
    this.terminal.write('\r\n\x1b[90m[process exited]\x1b[0m\r\n');
  }

  #onPaste(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopPropagation();
    const text = event.clipboardData?.getData('text/plain');
    if (text) pasteText(this.terminal, text);
    else this.paste();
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
    this.#observer = new ResizeObserver(() => this.#fitToView());
    this.#observer.observe(container);
    requestAnimationFrame(() => {
      this.#fitToView();
      // What scrolled while the terminal was nowhere to be seen has not reached its scroll track.
      if (this.seen) this.terminal.scrollLines(0);
    });
  }

  /** Leaves a view, unless another one has already taken the terminal. */
  hide(container: HTMLElement): void {
    if (this.host.parentElement !== container) return;
    this.#observer?.disconnect();
    this.#observer = null;
    this.host.remove();
  }

  #fitToView(): void {
    const { terminal } = this;
    if (!this.#observer || !this.seen) return;
    const size = this.#fit.proposeDimensions();
    if (!size || !(size.cols >= SMALLEST && size.rows >= SMALLEST)) return;
    if (size.cols === terminal.cols && size.rows === terminal.rows) return;
    this.#fit.fit();
    // The component draws a selection that was cleared before once more when its size changes.
    if (!terminal.hasSelection()) terminal.clearSelection();
    tarvik.terminal.resize(this.id, terminal.cols, terminal.rows);
  }

  repaint(): void {
    repaint(this.terminal, shellTheme());
  }

  /** Also lets the shell go on, which nothing else would do any more. */
  dispose(): void {
    this.#observer?.disconnect();
    this.#observer = null;
    this.host.remove();
    this.flow.reset();
    this.#releaseKeyboard();
    this.terminal.dispose();
  }
}
