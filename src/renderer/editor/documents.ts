/** The open documents, whatever their kind, and the ids under which panes and stored layouts name them. */
import type { ConflictDocument, DiffDocument, MediaChange } from '../../shared/diffs.ts';
import type { FileContent, FilePlace, FileStamp, TextStamp } from '../../shared/files.ts';
import { nameOf } from '../files/paths.ts';

export type DocumentKind = 'file' | 'media' | 'diff' | 'merge' | 'note' | 'review';

export type DocumentTab = {
  /** A file's absolute path, else a prefix and a name ("note:", "diff:work:"): enough to open it again. */
  id: string;
  kind: DocumentKind;
  path: string;
  name: string;
  language: string;
  /** The text as last copied out of the editor. */
  content: string;
  /** The text as last read or written. */
  baseline: string;
  dirty: boolean;
  /** Of the file, when it held `baseline`. */
  stamp?: TextStamp;
  /** Where the file was when it was opened. Its path may lead elsewhere later. */
  place?: FilePlace;
  /** Where it leads now, while the file is `elsewhere`. */
  leadsTo?: FilePlace;
  /**
   * Why the file waits for the save key: others changed the very lines that the developer did, or deleted it, or took
   * its disk away, or put a link to another one in its place, or he took back here what they wrote.
   */
  standing?: 'conflict' | 'deleted' | 'away' | 'elsewhere' | 'undone';
  /** Why what is typed is not on disk, though it was to be written. */
  unwritten?: string | undefined;
  /** What is typed is kept by the main process until it stands where it belongs. */
  isKept?: boolean;
  /** Why there is nothing to show; such a document is never saved. */
  error?: string;
  media?: FileContent['media'];
  /** The checkout that it was built for, where its id alone does not tell. */
  root?: string;
  /** The file that is edited in it, as the right side of a diff is: it stays open as long as this. */
  file?: string;
  diff?: DiffDocument;
  /** The change at which a diff opens that was stepped to from another file. */
  diffLanding?: 'first' | 'last';
  conflict?: ConflictDocument;
  mediaChange?: MediaChange;
};

export const missingAs = ({ isAway }: FileStamp) => (isAway ? 'away' : 'deleted');
export const isMissing = ({ standing }: DocumentTab): boolean => standing === 'deleted' || standing === 'away';

/** Notes and reviews lie in no file: their path is their id. */
export const liesInFile = ({ kind }: DocumentTab): boolean => kind !== 'note' && kind !== 'review';

/**
 * A place in a file to show, and how much of it to select; lines and columns from 1. Of found text also the line that it
 * stood in, with its place there from 0: by now it may be elsewhere.
 */
export type Reveal = { line: number; column?: number; length?: number; text?: string; start?: number };

export function fileTab(file: FileContent): DocumentTab {
  const { path, content, languageId, media, stamp, place, error } = file;
  return {
    id: path,
    kind: media ? 'media' : 'file',
    path,
    name: nameOf(path),
    language: languageId,
    content,
    baseline: content,
    dirty: false,
    ...(media && { media }),
    ...(stamp && { stamp }),
    ...(place && { place }),
    ...(error !== undefined && { error }),
  };
}
