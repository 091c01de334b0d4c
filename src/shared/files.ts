import type { Outcome } from './outcome.ts';

export type MediaKind = 'image' | 'video' | 'audio';
/** Which text a file held at one moment. */
export type TextStamp = { len: number; modifiedMs: number; hash: string };
/** What others wrote behind a text, and the stamp of both together. */
export type Added = { text: string; stamp: TextStamp };
export type FileContent = {
  path: string;
  content: string;
  languageId: string;
  media?: { kind: MediaKind; mime: string; size: number; version: string; url?: string }; // url: for the page
  stamp?: TextStamp; // of a text
  record?: string; // git's, of the linked worktree in which it lies
  error?: string;
};
/**
 * `changed`: the file held another text than the one that was to be replaced, and still does. `late`: what another
 * program wrote into the old file in the moment in which the new one took its place.
 */
export type Saved = Outcome<{ stamp: TextStamp; late?: string; changed?: true }>;
/** Of a missing file `len` is 0, and `isAway` tells that it went with its disk. */
export type FileStamp = { path: string; exists: boolean; len: number; modifiedMs?: number; isAway?: true };
export type DirectoryEntry = { name: string; path: string; isDirectory: boolean; isHidden: boolean };
export type DiskChanges = { paths: string[]; bulk: boolean; count: number };
export type FileMatch = { path: string; relative: string; name: string };
export type TextSearchOptions = {
  query: string;
  caseSensitive: boolean;
  wholeWord: boolean;
  regex: boolean;
  fileMask: string;
};
export type TextSearchResult = {
  results: {
    path: string;
    relative: string;
    name: string;
    languageId: string;
    matches: { line: number; column: number; length: number; text: string; start: number }[];
  }[]; // line, column from 1; start from 0, in text
  fileCount: number;
  matchCount: number;
  filesScanned: number;
  truncated: boolean;
  elapsedMs: number;
  error?: string;
};

/** The answer of a search that found nothing, or failed. */
export const nothingFound = (error?: string): TextSearchResult => ({
  results: [],
  fileCount: 0,
  matchCount: 0,
  filesScanned: 0,
  truncated: false,
  elapsedMs: 0,
  ...(error === undefined ? {} : { error }),
});
