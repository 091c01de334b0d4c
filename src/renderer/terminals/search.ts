import type { ISearchDecorationOptions, SearchAddon } from '@xterm/addon-search';

export type SearchDirection = 'next' | 'previous';
export type SearchOptions = { caseSensitive: boolean; wholeWord: boolean; regex: boolean };
/** The match that is marked, from 0, and how many there are; a negative one means more than were counted. */
export type SearchResult = { index: number; count: number };

export const NO_MATCHES: SearchResult = { index: -1, count: 0 };

/** One step to the next or previous match; all others are marked too. */
export function searchIn(
  search: SearchAddon,
  query: string,
  direction: SearchDirection,
  options: SearchOptions,
  decorations: ISearchDecorationOptions,
): SearchResult {
  if (!query) {
    search.clearDecorations();
    return NO_MATCHES;
  }
  let found = NO_MATCHES;
  const listening = search.onDidChangeResults(({ resultIndex, resultCount }) => {
    found = { index: resultIndex, count: resultCount };
  });
  try {
    if (direction === 'next') search.findNext(query, { ...options, decorations });
    else search.findPrevious(query, { ...options, decorations });
  } catch {
    // A pattern that is still being typed may not be one yet.
    found = NO_MATCHES;
  }
  listening.dispose();
  return found;
}

export function matchSummary(query: string, { index, count }: SearchResult): string {
  if (!query) return '';
  if (count === 0) return 'No matches';
  if (count < 0 || index < 0) return 'Many matches';
  return `${index + 1} of ${count}`;
}
