import type { MediaKind } from './files.ts';

/** The two sides of a text diff. */
export type DiffDocument = {
  path: string;
  languageId: string;
  original: string;
  modified: string;
  originalLabel: string;
  modifiedLabel: string;
  /** This side has no such file: that is more than an empty one. */
  noOriginal?: true;
  noModified?: true;
  /** A side is no text, only words for it: the file can be taken as a whole and not otherwise. */
  whole?: true;
  /** The file is in conflict: a change taken into the index would settle it, markers and all. */
  conflicted?: true;
};

export type MediaSide = { url: string; label: string };
/** The two sides of a changed picture, video or sound; a side that does not exist is null. */
export type MediaChange = { path: string; kind: MediaKind; before: MediaSide | null; after: MediaSide | null };

/** A side of a file that is no text: a picture's address, or the words that stand for it, such as a link's target. */
export type WholeSide = { url: string; kind: MediaKind } | { text: string };

export type WholeConflict = {
  ours: WholeSide | null;
  theirs: WholeSide | null;
  /** What lies on disk is neither of the two: somebody made a third version, and `ours` is that one. */
  made?: true;
  /** As the index names them. */
  versions: string[];
};

/** A file in conflict: its three stages and the working file with its markers. */
export type ConflictDocument = {
  path: string;
  languageId: string;
  base: string;
  ours: string;
  theirs: string;
  merged: string;
  conflictKind?: string;
  /** It is no text, and one side is taken as it is; a side that deleted it is null. */
  whole?: WholeConflict;
};
