import { SearchAddon } from '@xterm/addon-search';
import type { IBuffer, IBufferRange, IDisposable, Terminal } from '@xterm/xterm';
import type { SearchDirection } from '../components/FindFields.svelte';
import type { SearchOptions } from '../components/MatchToggles.svelte';
import { searchDecorations } from './theme.ts';

/** The match that is marked, from 0, and how many there are; a negative one means more than were counted. */
export type SearchResult = { index: number; count: number };

export const NO_MATCHES: SearchResult = { index: -1, count: 0 };

/** No more are counted and marked: each mark is an element of its own. */
const MOST_MATCHES = 500;

/** A line that fills more rows than this is searched in pieces. */
const LONGEST_LINE = 40;

/**
 * The component looks for the beginning of a wrapped line from each of its rows: with one line of megabytes, whose
 * beginning the terminal has let go, it would neither end nor find anything.
 */
class Search extends SearchAddon {
  #terminal!: Terminal;
  /** The match in front, as it was selected. */
  #match: { text: string; place: IBufferRange | undefined } = { text: '', place: undefined };
  /** What is selected is somebody's own, and not to be touched. */
  #keeps = false;

  override activate(terminal: Terminal): void {
    this.#terminal = terminal;
    const select: Terminal['select'] = (column, row, length) => {
      if (this.#keeps) return;
      terminal.select(column, row, length);
      this.#match = { text: terminal.getSelection(), place: terminal.getSelectionPosition() };
    };
    const seen = seenThrough(terminal, {
      buffer: (buffer) => seenThrough(buffer, { active: inPieces }),
      select: () => select,
      clearSelection: () => () => this.#keeps || terminal.clearSelection(),
      getSelectionPosition: () => () => (this.#keeps ? this.#match.place : terminal.getSelectionPosition()),
    });
    super.activate(seen);
  }

  /**
   * The component also searches again whenever there is new output, and selects what it finds: whoever had marked lines
   * to copy them would copy the word they had searched for. Only then it gives a third argument.
   */
  override findPrevious(...given: Parameters<SearchAddon['findPrevious']>): boolean {
    const selected = this.#terminal.getSelection();
    this.#keeps = given.length > 2 && selected !== '' && selected !== this.#match.text;
    try {
      return super.findPrevious(...given);
    } finally {
      this.#keeps = false;
    }
  }
}

export const newSearch = () => new Search({ highlightLimit: MOST_MATCHES });

function inPieces(buffer: IBuffer): IBuffer {
  const isWrapped = (row: number) => buffer.getLine(row)?.isWrapped === true;
  const begins = (row: number) => {
    if (row % LONGEST_LINE !== 0 || !isWrapped(row)) return false;
    for (let above = row - 1; above > row - LONGEST_LINE && above >= 0; above--) if (!isWrapped(above)) return false;
    return true;
  };
  return seenThrough(buffer, {
    getLine: () => (row: number) => {
      const line = buffer.getLine(row);
      return line && begins(row) ? seenThrough(line, { isWrapped: () => false }) : line;
    },
  });
}

/** The same object but for some of its members. */
function seenThrough<T extends object>(object: T, changed: { [Key in keyof T]?: (value: T[Key]) => T[Key] }): T {
  return new Proxy(object, {
    get(_, key) {
      const value = object[key as keyof T];
      const change = changed[key as keyof T];
      if (change) return change(value);
      return typeof value === 'function' ? value.bind(object) : value;
    },
  });
}

interface Searchable {
  terminal: Terminal;
  search: SearchAddon;
}

/** The match in front is selected: this class gives that selection its colour while the keyboard is elsewhere. */
const SEARCHED = 'searched';

/** A terminal forgets what is selected when its height changes, and the search would go on from the end. */
const places = new WeakMap<Terminal, IDisposable>();

function letGo(terminal: Terminal): void {
  places.get(terminal)?.dispose();
  places.delete(terminal);
}

function holdPlace(terminal: Terminal): void {
  letGo(terminal);
  const found = terminal.getSelectionPosition();
  const { baseY, cursorY } = terminal.buffer.active;
  const marker = found && terminal.registerMarker(found.start.y - baseY - cursorY);
  if (!marker) return;
  const length = terminal.getSelection().length;
  const selectAgain = () => {
    if (!marker.isDisposed) terminal.select(found.start.x, marker.line, length);
  };
  const resized = terminal.onResize(() => queueMicrotask(selectAgain));
  places.set(terminal, {
    dispose() {
      resized.dispose();
      marker.dispose();
    },
  });
}

/** What was last looked for in each. */
const queries = new WeakMap<Terminal, string>();

/**
 * What is typed anew is looked for upwards from the last line one sees. Whoever searches for what they have marked
 * begins with that.
 */
function beginInView(terminal: Terminal, query: string): boolean {
  if (queries.get(terminal) === query || terminal.getSelection() === query) return false;
  const { viewportY } = terminal.buffer.active;
  terminal.select(0, viewportY + terminal.rows - 1, terminal.cols);
  return true;
}

export function clearSearch({ terminal, search }: Searchable): void {
  letGo(terminal);
  queries.delete(terminal);
  search.clearDecorations();
  terminal.element?.classList.remove(SEARCHED);
}

/** One step to the next or previous match; all others are marked too. */
export function searchIn(
  searched: Searchable,
  query: string,
  direction: SearchDirection,
  options: SearchOptions,
): SearchResult {
  const { terminal, search } = searched;
  if (!query) {
    clearSearch(searched);
    return NO_MATCHES;
  }
  const decorations = searchDecorations();
  terminal.element?.classList.add(SEARCHED);
  let found = NO_MATCHES;
  const stopListening = onFound(searched, (result) => (found = result));
  try {
    if (beginInView(terminal, query)) direction = 'previous';
    queries.set(terminal, query);
    if (direction === 'next') search.findNext(query, { ...options, decorations });
    else search.findPrevious(query, { ...options, decorations });
  } catch {
    // A pattern that is still being typed may not be one yet, and is not to be tried again with the next output.
    clearSearch(searched);
    found = NO_MATCHES;
  }
  stopListening();
  if (found.count !== 0) holdPlace(terminal);
  return found;
}

/** Also hears how the last search stands when the terminal has more to show. Answers how to stop. */
export function onFound({ search }: Searchable, hear: (found: SearchResult) => void): () => void {
  const listening = search.onDidChangeResults(({ resultIndex, resultCount }) =>
    hear({ index: resultIndex, count: resultCount < MOST_MATCHES ? resultCount : -1 }),
  );
  return () => listening.dispose();
}

export function matchSummary(query: string, { index, count }: SearchResult): string {
  if (!query) return '';
  if (count === 0) return 'No matches';
  if (count < 0 || index < 0) return 'Many matches';
  return `${index + 1} of ${count}`;
}
