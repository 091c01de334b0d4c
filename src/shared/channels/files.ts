import type {
  Added,
  DirectoryEntry,
  DiskChanges,
  FileContent,
  FileMatch,
  FilePlace,
  FileStamp,
  Saved,
  TextSearchOptions,
  TextStamp,
} from '../files.ts';
import type { LinkedPicture, PasteContents } from '../folder.ts';
import type { Outcome } from '../outcome.ts';
import { event, message, request } from './kinds.ts';

export const documents = {
  searchFiles: request<(query: string, limit: number) => FileMatch[]>('files:search'),
  findFilesNamed: request<(names: string[]) => FileMatch[][]>('files:named'),
  /** Answers a `TextSearchResult` as JSON text, which the page parses only when it shows it. */
  searchText: request<(options: TextSearchOptions) => string>('files:searchText'),
  /** What a long search has found so far, in the same form, with the question that it answers. */
  onTextFound: event<(options: TextSearchOptions, found: string) => void>('files:textFound'),
  warmSearch: message<() => void>('files:warmSearch'),
  listDirectory: request<(directory: string) => DirectoryEntry[]>('files:list'),
  /** `place`, here and below: where the file was; nothing is read or written where its path leads elsewhere now. */
  readFile: request<(filePath: string, asText?: boolean, place?: FilePlace) => FileContent>(
    'files:read',
    (filePath, asText, place) => [filePath, asText === true, place],
  ),
  readAdded: request<(filePath: string, before: TextStamp, place?: FilePlace) => Added | null>('files:added'),
  fileStamps: request<(paths: string[]) => FileStamp[]>('files:stamps'),
  saveFile: request<(filePath: string, content: string, over?: string, place?: FilePlace) => Saved>('files:save'),
  /** The same for a text that the keeper has as well, told by its print. Null: it has not, and the text is to be sent. */
  saveTyped:
    request<(filePath: string, print: string, over: string, place?: FilePlace) => Saved | null>('files:saveTyped'),
  onFilesChanged: event<(changes: DiskChanges) => void>('fs:changed'),
};

export const files = {
  createFile: request<(filePath: string) => Outcome>('files:create'),
  createDirectory: request<(dirPath: string) => Outcome>('files:mkdir'),
  rename: request<(from: string, to: string) => Outcome>('files:rename'),
  paste:
    request<(sources: string[], destination: string, move: boolean) => Outcome & { created: string[] }>('files:paste'),
  trash: request<(target: string) => Outcome<{ canRestore: boolean }>>('files:trash'),
  /** Puts a deleted text file back, as it was. */
  usedSince: request<(paths: string[]) => string | null>('files:usedSince'),
  restore: request<(target: string) => Outcome>('files:restore'),
  confirmDelete: request<(name: string, isDirectory: boolean) => boolean>('files:confirmDelete'),
  reveal: message<(target: string) => void>('files:reveal'),
};

export const images = {
  preview: request<(link: string) => LinkedPicture | null>('image:preview'),
  copy: request<(target: string) => boolean>('image:copy'),
  open: message<(target: string) => void>('image:open'),
};

export const clipboard = {
  readText: request<() => string>('clipboard:readText'),
  readFilePaths: request<() => string[]>('clipboard:readFilePaths'),
  readForPaste: request<() => PasteContents>('clipboard:readForPaste'),
  saveImage: request<() => string | null>('clipboard:saveImage'),
  writeText: message<(text: string) => void>('clipboard:writeText'),
};
