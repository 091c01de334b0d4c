import { Terminal } from '@xterm/xterm';
import { useModernWidths } from '../../shared/character-widths.ts';
import { FlowControl } from '../../shared/flow-control.ts';
import { linkHandler } from '../terminals/hyperlinks.ts';
import { attachKeyboard } from '../terminals/keyboard.ts';
import { openTerminal } from '../terminals/open-terminal.ts';
import { editText, TERMINAL_OPTIONS } from '../terminals/shell-terminal.ts';
import { type MentionHooks, mentionLinks } from '../terminals/mention-links.ts';
import type { FileMention } from '../terminals/mentions.ts';
import { logicalLine } from '../terminals/rows.ts';
import { newSearch } from '../terminals/search.ts';
import { TerminalPlace } from '../terminals/terminal-place.ts';
import { openWebLinks } from '../terminals/web-links.ts';
import { CONSOLE_SELECTION, consoleTheme, repaint, terminalContrast, terminalTheme } from '../terminals/theme.ts';
import { Backlog } from './backlog.ts';
import { asShown, LogLines } from './log-lines.ts';
import { findPlaces } from './places.ts';

const SCROLLBACK = 20_000;
/** Text alone takes little room: the one line that matters may lie far above what the terminal can hold. */
const KEPT_LINES = 200_000;
/** A reset that waits its turn behind what was written before it. */
const RESET = '\x1bc';

/** Above this a console no longer draws all that it is told, as long as more keeps coming. */
const FLOOD = 256 * 1024;
const QUIET_MS = 50;
/** After so long what comes is no more of the same. */
const SILENCE_MS = 1_000;
const PAUSE_MS = 250;

/** What the terminal may have to parse at a time; the rest waits where it can still be left out. */
const MOST_PARSING = 256 * 1024;
const LITTLE_PARSING = 64 * 1024;

/** One console: a terminal without a program, that can show only the lines with a certain text. */
export class ConsoleTerminal {
  readonly lines = new LogLines(KEPT_LINES, SCROLLBACK);
  readonly search = newSearch();
  readonly terminal: Terminal = new Terminal({
    ...TERMINAL_OPTIONS,
    scrollback: SCROLLBACK,
    // Programs that write to a pipe end their lines with a line feed alone.
    convertEol: true,
    disableStdin: true,
    linkHandler: linkHandler(() => this.terminal),
    theme: consoleTheme(),
    minimumContrastRatio: terminalContrast(),
  });
  #place = new TerminalPlace(this.terminal);
  #backlog = new Backlog(SCROLLBACK);
  #toldAt = 0;
  /** How long nothing must come until a flood is over: on a busy machine more of it is long on its way. */
  #patience = QUIET_MS;
  #breather: ReturnType<typeof setTimeout> | undefined;
  #flowing = true;
  #flow = new FlowControl(
    (flowing) => {
      this.#flowing = flowing;
      if (flowing) this.#pour();
    },
    MOST_PARSING,
    LITTLE_PARSING,
  );
  #releaseKeyboard = () => {};

  constructor(links: () => MentionHooks | null) {
    this.#tintSelection();
    this.#place.host.addEventListener('keydown', (event) => this.#scroll(event));
    useModernWidths(this.terminal);
    this.terminal.loadAddon(this.search);
    openWebLinks(this.terminal);
    const find = (text: string, above: Iterable<string>, row: number) => this.#findPlaces(text, above, row);
    this.terminal.registerLinkProvider(mentionLinks(this.terminal, '', links, find));
  }

  /** @param folder where whoever says it runs */
  write(text: string, folder?: string): void {
    const now = performance.now();
    const apart = now - this.#toldAt;
    // Several pieces come in one go: the gap between them says nothing.
    this.#patience = apart < SILENCE_MS ? Math.max(QUIET_MS, 3 * apart, 0.95 * this.#patience) : QUIET_MS;
    this.#toldAt = now;
    this.#draw(this.lines.feed(text, folder));
  }

  clear(): void {
    this.lines.clear();
    this.#redraw('');
  }

  filter(text: string): void {
    if (text !== this.lines.filter) this.#redraw(this.lines.setFilter(text));
  }

  show(container: HTMLElement): () => void {
    this.#place.show(container);
    if (!this.terminal.element) {
      openTerminal(this.terminal, this.#place.host);
      this.#releaseKeyboard = attachKeyboard(this.terminal, {
        copy: (text) => tarvik.clipboard.writeText(text),
        paste: () => {},
        send: () => {},
        readOnly: true,
      });
    }
    return () => this.#place.hide(container);
  }

  get shown(): boolean {
    return this.#place.seen;
  }

  get focused(): boolean {
    return this.#place.focused;
  }

  edit(command: string): boolean {
    return editText(this.terminal, command);
  }

  repaint(): void {
    repaint(this.terminal, consoleTheme());
    this.#tintSelection();
  }

  dispose(): void {
    clearTimeout(this.#breather);
    this.#backlog.clear();
    this.#place.leave();
    this.#releaseKeyboard();
    this.terminal.dispose();
  }

  /** Several programs share the log: each line's places lead from where its own runs. */
  #findPlaces(text: string, above: Iterable<string>, row: number): FileMention[] {
    const places = findPlaces(text, above);
    if (places.length === 0) return [];
    const folder = this.lines.folderOf(text, () => sameBelow(this.terminal, text, row));
    return places.map((place) => ({ ...place, folder }));
  }

  #scroll(event: KeyboardEvent): void {
    const pages = { PageUp: -1, PageDown: 1 }[event.key];
    if (pages === undefined) return;
    event.preventDefault();
    this.terminal.scrollPages(pages);
  }

  /** A selected cell takes a little of its own ink: a red line is selected in red. */
  #tintSelection(): void {
    const { focused, unfocused } = CONSOLE_SELECTION[terminalTheme()];
    this.#place.host.style.setProperty('--selected-ink', `${focused.mix}%`);
    this.#place.host.style.setProperty('--selected-ink-away', `${unfocused.mix}%`);
  }

  #draw(text: string): void {
    this.#backlog.add(text);
    this.#pour();
  }

  #redraw(text: string): void {
    this.#backlog.clear();
    this.#draw(RESET + text);
  }

  /** In a flood the page has more to do than to draw: a piece now and then is enough to see it run. */
  #pour(): void {
    while (this.#flowing && this.#breather === undefined) {
      const piece = this.#backlog.take();
      if (piece === undefined) return;
      this.#flow.wrote(piece.length);
      this.terminal.write(piece, () => this.#flow.acknowledged(piece.length));
      if (this.#backlog.size < FLOOD || performance.now() - this.#toldAt > this.#patience) continue;
      this.#breather = setTimeout(() => {
        this.#breather = undefined;
        this.#pour();
      }, PAUSE_MS);
    }
  }
}

/** How many lines with the same words stand below one. */
function sameBelow({ buffer, cols }: Terminal, text: string, row: number): number {
  const wanted = asShown(text);
  let found = 0;
  for (let y = row + 1; y < buffer.active.length; y += 1) {
    const line = buffer.active.getLine(y);
    if (!line || line.isWrapped || !wanted.startsWith(asShown(line.translateToString(true)))) continue;
    if (asShown(logicalLine(buffer.active, y, cols).text) === wanted) found += 1;
  }
  return found;
}
