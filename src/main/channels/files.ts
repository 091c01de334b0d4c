import type { clipboard, documents, files, images } from '../../shared/channels/files.ts';
import type { TextSearchResult } from '../../shared/files.ts';
import { isOn } from './arguments.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';
import type { Root } from '../root.ts';

const NOTHING_FOUND: TextSearchResult = {
  results: [],
  fileCount: 0,
  matchCount: 0,
  filesScanned: 0,
  truncated: false,
  elapsedMs: 0,
};

export function documentHandlers({ native }: Root): Handlers<typeof documents> {
  return {
    searchFiles: notYet([]),
    findFilesNamed: notYet([]),
    searchText: notYet(JSON.stringify(NOTHING_FOUND)),
    warmSearch: notYet(undefined),
    listDirectory: (directory) => native().listDirectory(directory),
    readFile: (filePath, asText: unknown) => native().readFile(filePath, isOn(asText)),
    fileStamps: (paths) => native().fileStamps(paths),
    saveFile: (filePath, content) => native().saveFile(filePath, content),
  };
}

export function fileHandlers({ native }: Root): Handlers<typeof files> {
  return {
    createFile: (filePath) => native().createFile(filePath),
    createDirectory: (dirPath) => native().createDirectory(dirPath),
    rename: (from, to) => native().rename(from, to),
    paste: (sources, destination, move: unknown) => native().paste(sources, destination, isOn(move)),
    trash: cannotYet('move files to the Trash'),
    confirmDelete: notYet(false),
    reveal: notYet(undefined),
  };
}

export function imageHandlers(): Handlers<typeof images> {
  return { preview: notYet(null), copy: notYet(false), open: notYet(undefined) };
}

export function clipboardHandlers(): Handlers<typeof clipboard> {
  return {
    readText: notYet(''),
    readFilePaths: notYet([]),
    readForPaste: notYet({ text: '', files: [], image: false }),
    saveImage: notYet(null),
    writeText: notYet(undefined),
  };
}
