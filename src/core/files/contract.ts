import type {
  Added,
  DirectoryEntry,
  DiskChanges,
  FileContent,
  FileMatch,
  FilePlace,
  FileStamp,
  MediaKind,
  Saved,
  TextSearchOptions,
  TextStamp,
} from '../../shared/files.ts';
import type { Outcome } from '../../shared/outcome.ts';

export interface FilesCore {
  /** Where lies what other programs read from us or write for us. */
  keepPrivatelyIn(folder: string): void; // sync
  setRoots(roots: string[]): void; // sync
  isAllowed(path: string): boolean; // sync
  holdsEntry(path: string): boolean; // sync; the same for a link itself, wherever it leads
  mediaFor(path: string): { kind: MediaKind; mime: string } | null; // sync
  languageFor(path: string): string; // sync

  /** `known`, here and below: the place that the file had; what the path leads to now may be another one. */
  readFile(path: string, asText?: boolean, known?: FilePlace): Promise<FileContent>;
  /** What stands behind the text that was read before; null when the file is to be read whole. */
  readAdded(path: string, before: TextStamp, known?: FilePlace): Promise<Added | null>;
  saveFile(path: string, content: string, over?: string, known?: FilePlace): Promise<Saved>;
  fileStamps(paths: string[]): Promise<FileStamp[]>;
  listDirectory(folder: string): Promise<DirectoryEntry[]>;
  createFile(path: string): Promise<Outcome>;
  createDirectory(path: string): Promise<Outcome>;
  rename(from: string, to: string): Promise<Outcome>;
  paste(sources: string[], destination: string, move: boolean): Promise<Outcome & { created: string[] }>;

  /** Why entries that were made here are no longer as they were made; null when they are. */
  usedSince(paths: string[]): Promise<string | null>;
  /** Before an entry goes to the trash: whether `restoreDeleted` can bring it back, as it can texts and links. */
  keepDeleted(path: string): Promise<boolean>;
  restoreDeleted(path: string): Promise<Outcome>;

  watchStart(folder: string): Promise<number>; // watch id; rejects when it cannot watch
  watchNext(id: number, ms: number): Promise<DiskChanges | null>; // long poll, 500
  watchStop(id: number): Promise<void>;

  searchWarm(roots: string[]): void; // sync, returns at once
  searchTouched(paths: string[]): void; // sync
  searchFiles(roots: string[], query: string, limit: number): Promise<FileMatch[]>;
  findFilesNamed(roots: string[], names: string[], perName: number): Promise<FileMatch[][]>;
  /** JSON text of a TextSearchResult; `show` gets what a long search has found so far. */
  searchText(roots: string[], options: TextSearchOptions, show?: (found: string) => void): Promise<string>;
}
