import { WebLinksAddon } from '@xterm/addon-web-links';
import { Terminal, type ITerminalOptions } from '@xterm/xterm';
import { useModernWidths } from '../../shared/character-widths.ts';
import { FlowControl } from '../../shared/flow-control.ts';
import type { TerminalSnapshot } from '../../shared/terminals.ts';
import { Feed } from './feed.ts';
import { linkHandler, type LinkHooks } from './hyperlinks.ts';
import { attachKeyboard } from './keyboard.ts';
import { mentionLinks, type MentionHooks } from './mention-links.ts';
import { openTerminal } from './open-terminal.ts';
import { pasteInto, pasteText } from './paste.ts';
import { TERMINAL_FONT_FAMILY, TERMINAL_FONT_SIZE, TERMINAL_LINE_HEIGHT } from './text.ts';
import { newSearch } from './search.ts';
import { TerminalPlace } from './terminal-place.ts';
import { repaint, shellTheme, terminalContrast } from './theme.ts';
import { attachWheel } from './wheel.ts';

const SCROLLBACK = 5_000;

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
  /** Opens the shell's find bar. */
  find(id: string): void;
};

/** One shell's terminal. Views lend it a place to be seen; it keeps its lines and selection when it moves. */
export class ShellTerminal {
  readonly terminal: Terminal;
  readonly search = newSearch();
  readonly place: TerminalPlace;
  /** Holds the shell while more is waiting than this terminal can draw. */
  #flow: FlowControl;
  #feed: Feed;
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
    terminal.loadAddon(this.search);
    terminal.loadAddon(new WebLinksAddon((_, address) => tarvik.openLink(address)));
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
      send,
      find: () => hooks.find(id),
    });
    // The browser's own ways to paste, such as the middle button, end up here too.
    host.addEventListener('paste', (event) => this.#onPaste(event), true);
    terminal.onData(send);
    // Old mouse reports are bytes; beyond column 95 they would no longer be what the program reads as text.
    terminal.onBinary((data) => /^[\0-\x7f]*$/.test(data) && send(data));
    this.#flow = new FlowControl((flowing) => tarvik.terminal.flow(id, flowing));
    this.#feed = new Feed(
      terminal,
      () => this.place.focused,
      (characters) => this.#flow.acknowledged(characters),
    );
  }

  write(text: string): void {
    this.#flow.wrote(text.length);
    this.#feed.write(text);
  }

  /** Takes up the screen that the host kept, then the size of the view again. */
  catchUp({ cols, rows, data }: TerminalSnapshot): void {
    this.terminal.resize(cols, rows);
    this.#flow.wrote(data.length);
    this.terminal.write(data, () => {
      this.#flow.acknowledged(data.length);
      this.place.fit();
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
    if (command !== 'paste') return editText(this.terminal, command);
    this.paste();
    return true;
  }

  /** The last thing seen before the tab goes. */
  end(): void {
    this.#flow.reset();
    this.#feed.write('\r\n\x1b[90m[process exited]\x1b[0m\r\n');
  }

  #onPaste(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopPropagation();
    const text = event.clipboardData?.getData('text/plain');
    if (text) pasteText(this.terminal, text);
    else this.paste();
  }

  repaint(): void {
    repaint(this.terminal, shellTheme());
  }

  /** Also lets the shell go on, which nothing else would do any more. */
  dispose(): void {
    this.place.leave();
    this.#flow.reset();
    this.#feed.dispose();
    this.#releaseKeyboard();
    this.terminal.dispose();
  }
}
