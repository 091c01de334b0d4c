import { SearchAddon } from '@xterm/addon-search';
import type { Terminal } from '@xterm/xterm';
import type { SearchDirection } from '../components/FindFields.svelte';
import type { SearchOptions } from '../components/MatchToggles.svelte';
import { searchDecorations } from './theme.ts';

/** The match that is marked, from 0, and how many there are; a negative one means more than were counted. */
export type SearchResult = { index: number; count: number };

export const NO_MATCHES: SearchResult = { index: -1, count: 0 };

/** No more are counted and marked: each mark is an element of its own. */
const MOST_MATCHES = 500;

/** Who is told what a search finds: at once, and again whenever more has been printed. */
const listeners = new WeakMap<SearchAddon, (found: SearchResult) => void>();

export function newSearch(): SearchAddon {
  const search = new SearchAddon({ highlightLimit: MOST_MATCHES });
  search.onDidChangeResults(({ resultIndex, resultCount }) =>
    listeners.get(search)?.({ index: resultIndex, count: resultCount < MOST_MATCHES ? resultCount : -1 }),
  );
  return search;
}

export interface Searchable {
  terminal: Terminal;
  search: SearchAddon;
}

/** The match in front is selected: this class gives that selection its colour while the keyboard is elsewhere. */
const SEARCHED = 'searched';

export function clearSearch({ terminal, search }: Searchable): void {
  listeners.delete(search);
  search.clearDecorations();
  terminal.element?.classList.remove(SEARCHED);
}

/** One step to the next or previous match; all others are marked too. */
export function searchIn(
  searched: Searchable,
  query: string,
  direction: SearchDirection,
  options: SearchOptions,
  tell: (found: SearchResult) => void,
): void {
  const { terminal, search } = searched;
  tell(NO_MATCHES);
  if (!query) return clearSearch(searched);
  const decorations = searchDecorations();
  terminal.element?.classList.add(SEARCHED);
  listeners.set(search, tell);
  try {
    if (direction === 'next') search.findNext(query, { ...options, decorations });
    else search.findPrevious(query, { ...options, decorations });
  } catch {
    // A pattern that is still being typed may not be one yet; nor is it to be tried again with the next output.
    clearSearch(searched);
  }
}

export function matchSummary(query: string, { index, count }: SearchResult): string {
  if (!query) return '';
  if (count === 0) return 'No matches';
  if (count < 0 || index < 0) return 'Many matches';
  return `${index + 1} of ${count}`;
}
