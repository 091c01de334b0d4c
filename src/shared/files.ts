import type { Outcome } from './outcome.ts';
import { movedPath } from './paths.ts';

export type MediaKind = 'image' | 'video' | 'audio';
/** Which text a file held at one moment. */
export type TextStamp = { len: number; modifiedMs: number; hash: string };
/**
 * Where a path led when its file was opened, as the paths of the project name it. `top`: the folder above which links may
 * change, for they are not the project's own; null for a file that belongs to none. `record`: git's, of the linked worktree
 * in which the file lies, wherever somebody moves that.
 */
export type FilePlace = { path: string; top: string | null; record?: string | undefined };
/** The place of the file at `path` once that, or a folder around it, has moved. */
export function movedPlace(place: FilePlace, path: string, from: string, to: string): FilePlace {
  const folder = from.slice(0, from.lastIndexOf('/'));
  const within = path.slice(folder.length);
  // The folder in which it moved may itself be a link.
  const real = place.path.endsWith(within) ? place.path.slice(0, -within.length) : folder;
  return {
    ...place,
    path: movedPath(place.path, real + from.slice(folder.length), movedPath(to, folder, real)),
    top: place.top && movedPath(place.top, from, to),
  };
}
/** What others wrote behind a text, and the stamp of both together. */
export type Added = { text: string; stamp: TextStamp };
export type FileContent = {
  path: string;
  content: string;
  languageId: string;
  media?: { kind: MediaKind; mime: string; size: number; version: string; url?: string }; // url: for the page
  stamp?: TextStamp; // of a text
  place?: FilePlace;
  /** It led to another one before, and nothing was read there. */
  isElsewhere?: true;
  error?: string;
};
/**
 * `changed`: the file held another text than the one that was to be replaced, and still does. `late`: what another
 * program wrote into the old file in the moment in which the new one took its place. `place`: the path leads there now,
 * and nothing was written.
 */
export type Saved = Outcome<{ stamp: TextStamp; late?: string; changed?: true; place?: FilePlace }>;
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
