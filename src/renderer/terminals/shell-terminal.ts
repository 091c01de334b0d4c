import { Terminal, type ITerminalOptions } from '@xterm/xterm';
import { useModernWidths } from '../../shared/character-widths.ts';
import type { TerminalSnapshot } from '../../shared/terminals.ts';
import { Feed } from './feed.ts';
import { linkHandler, type LinkHooks } from './hyperlinks.ts';
import { attachKeyboard } from './keyboard.ts';
import { mentionLinks, type MentionHooks } from './mention-links.ts';
import { openTerminal } from './open-terminal.ts';
import { pasteInto, pasteText } from './paste.ts';
import { TERMINAL_FONT_FAMILY, TERMINAL_FONT_SIZE, TERMINAL_LINE_HEIGHT } from './text.ts';
import { Progress } from './progress.ts';
import { newSearch } from './search.ts';
import { TerminalPlace } from './terminal-place.ts';
import { repaint, shellTheme, terminalContrast } from './theme.ts';
import { TypedLines } from './typed-lines.ts';
import { openWebLinks } from './web-links.ts';
import { attachWheel } from './wheel.ts';

const SCROLLBACK = 5_000;
const MIDDLE = 1;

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
  logLevel: 'off',
  allowProposedApi: true,
};

/** Commands of the Edit menu that change nothing; false when there is nothing to do. */
export function editText(terminal: Terminal, command: string): boolean {
  if (command === 'selectAll') {
    terminal.selectAll();
    return true;
  }
  const text = command === 'copy' || command === 'cut' ? terminal.getSelection() : '';
  if (text) tarvik.clipboard.writeText(text);
  return text !== '';
}

export type ShellHooks = LinkHooks & {
  /** Whether a coding agent runs in the shell. */
  agentIn(id: string): boolean;
  /** What links to files do; null: there are none. */
  mentions(): MentionHooks | null;
  /** Somebody begins to type a line. */
  onTyping(): void;
  /** Somebody typed, or pasted. */
  onKeys(id: string, data: string): void;
  /** Whether what is typed waits for the program that is about to be started. */
  keepEarly(id: string, data: string): boolean;
  /** A line was typed and run. */
  onCommand(id: string, line: string): void;
  /** Opens the shell's find bar. */
  find(id: string): void;
};

/** One shell's terminal. Views lend it a place to be seen; it keeps its lines and selection when it moves. */
export class ShellTerminal {
  readonly terminal: Terminal;
  readonly search = newSearch();
  readonly place: TerminalPlace;
  readonly typed: TypedLines;
  #feed: Feed;
  #progress: Progress;
  #releaseKeyboard: () => void;
  #middleClick = false;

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
    terminal.loadAddon(this.search);
    openWebLinks(terminal);
    terminal.registerLinkProvider(mentionLinks(terminal, id, () => hooks.mentions()));
    attachWheel(terminal);

    this.place = new TerminalPlace(terminal, () => tarvik.terminal.resize(id, terminal.cols, terminal.rows));
    const { host } = this.place;
    container.append(host);
    openTerminal(terminal, host);

    const send = (data: string) => tarvik.terminal.write(id, data);
    this.#releaseKeyboard = attachKeyboard(terminal, {
      copy: (text) => tarvik.clipboard.writeText(text),
      paste: () => this.paste(),
      send: (data) => {
        if (hooks.keepEarly(id, data)) return;
        hooks.onKeys(id, data);
        send(data);
      },
      async sendToReader(shell, program) {
        if (hooks.keepEarly(id, shell || program)) return false;
        const isShell = await tarvik.terminal.writeToReader(id, shell, program);
        if (!isShell) hooks.onKeys(id, program);
        return isShell;
      },
      find: () => hooks.find(id),
      hasAgent: () => hooks.agentIn(id),
    });
    // The browser's own ways to paste, such as the middle button, end up here too.
    host.addEventListener('paste', (event) => this.#onPaste(event), true);
    host.addEventListener('mouseup', (event) => this.#onMouseUp(event), true);
    this.typed = new TypedLines(
      terminal,
      (line) => hooks.onCommand(id, line),
      () => {
        hooks.onTyping();
        return tarvik.terminal.writeToReader(id, '', '');
      },
    );
    terminal.onData((data) => {
      // A pointer held while the shell left the screen is nowhere; programs take a report of that for typed letters.
      if (/^\x1b\[<\d+;NaN/.test(data)) return;
      if (hooks.keepEarly(id, data)) return;
      this.typed.typed(data);
      hooks.onKeys(id, data);
      send(data);
    });
    // Old mouse reports are bytes; beyond column 95 they would no longer be what the program reads as text.
    terminal.onBinary((data) => /^[\0-\x7f]*$/.test(data) && send(data));
    this.#progress = new Progress(terminal, host, (characters, reading) =>
      tarvik.terminal.parsed(id, characters, reading),
    );
    this.#feed = new Feed(
      terminal,
      () => this.place.focused,
      (characters) => this.#progress.parsed(characters),
    );
  }

  write(text: string): void {
    this.#feed.write(text);
  }

  /** Takes up the screen that the host kept, then the size of the view again. */
  catchUp({ cols, rows, data }: TerminalSnapshot): void {
    const { terminal, place } = this;
    const sized = () => cols === terminal.cols && rows === terminal.rows;
    this.#feed.writeWhole(
      data,
      () => !sized() && terminal.resize(cols, rows),
      () => place.fitAnew(),
    );
  }

  paste(): void {
    const send = (text: string) => tarvik.terminal.write(this.id, text);
    void pasteInto(this.terminal, this.hooks.agentIn(this.id), send);
  }

  type(text: string): void {
    pasteText(this.terminal, text);
  }

  edit(command: string): boolean {
    if (command !== 'paste') return editText(this.terminal, command);
    this.paste();
    return true;
  }

  /** Leaves the line with the cursor. */
  clear(): void {
    this.terminal.clear();
    tarvik.terminal.clear(this.id);
  }

  /** The last thing seen before the tab goes. */
  end(): void {
    this.#feed.write('\r\n\x1b[90m[process exited]\x1b[0m\r\n');
  }

  /** Whether the program hears of a click, which then has no other meaning. */
  takesClick({ shiftKey }: MouseEvent): boolean {
    return this.terminal.modes.mouseTrackingMode !== 'none' && !shiftKey;
  }

  /** The browser pastes on release what is selected. */
  #onMouseUp(event: MouseEvent): void {
    if (event.button !== MIDDLE) return;
    if (this.takesClick(event)) event.preventDefault();
    this.#middleClick = true;
    setTimeout(() => (this.#middleClick = false));
  }

  #onPaste(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopPropagation();
    const text = event.clipboardData?.getData('text/plain');
    if (text) pasteText(this.terminal, text);
    // With nothing selected a middle click pastes nothing; the clipboard is something else.
    else if (!this.#middleClick) this.paste();
  }

  repaint(): void {
    repaint(this.terminal, shellTheme());
  }

  dispose(): void {
    this.#progress.end();
    this.place.leave();
    this.#feed.dispose();
    this.#releaseKeyboard();
    this.terminal.dispose();
  }
}
