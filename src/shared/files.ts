export type MediaKind = 'image' | 'video' | 'audio';
export type FileContent = {
  path: string;
  content: string;
  languageId: string;
  media?: { kind: MediaKind; mime: string; size: number; version: string; url?: string }; // url: for the page
  error?: string;
};
export type FileStamp = { path: string; exists: boolean; len: number; modifiedMs?: number }; // len 0 when missing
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
