import { dirname, isAbsolute } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { TextSearchOptions } from '../../shared/files.ts';
import { inside } from '../../shared/paths.ts';
import { createDirectory, createFile, paste, rename, usedSince } from './changes.ts';
import type { FilesCore } from './contract.ts';
import { keepDeleted, restoreDeleted } from './deleted.ts';
import { fileStamps, readAdded, readFile, saveFile } from './documents.ts';
import { OUTSIDE } from './failure.ts';
import { languageFor, mediaFor } from './kinds.ts';
import { listDirectory } from './listing.ts';
import { OutsideFiles } from './outside.ts';
import { noteOpened } from './places.ts';
import { keepPrivatelyIn } from './private-folder.ts';
import { realPath, Roots } from './roots.ts';
import { FileNames } from './search/file-names.ts';
import { TextSearch } from './search/text.ts';
import { FolderWatch } from './watch.ts';

const roots = new Roots();
const watches = new Map<number, FolderWatch>();
let lastWatch = 0;
const names = new FileNames((root) => [...watches.values()].some((watch) => watch.root === root));
const text = new TextSearch();

const follow = (folder: string) => watches.forEach((watch) => watch.follow(folder));

const outside = new OutsideFiles((paths) => watches.forEach((watch) => watch.tell(paths)));

/** A link and what it leads to may both be changed. */
function followFile(path: string): void {
  follow(dirname(path));
  try {
    const real = realPath(path);
    const holders = [...watches.values()].filter((watch) => inside(real, watch.root));
    if (holders.length === 0) outside.follow(real);
    else if (real !== path) holders.forEach((watch) => watch.follow(dirname(real)));
  } catch {
    // A link that leads nowhere has nothing to follow.
  }
}

/** What the page sends reaches us unchecked. */
const texts = (list: unknown): string[] => (Array.isArray(list) ? list.filter((item) => typeof item === 'string') : []);
const textIn = (value: unknown): string => (typeof value === 'string' ? value : '');

export const files: FilesCore = {
  keepPrivatelyIn,
  setRoots(folders) {
    roots.set(folders);
    noteOpened(folders);
  },
  isAllowed: (path) => roots.allows(path),
  holdsEntry: (path) => roots.holds(path),
  mediaFor,
  languageFor,

  async readFile(path, asText, known) {
    // Whoever reads a file wants to see it change, from this moment on.
    if (typeof path === 'string' && isAbsolute(path)) followFile(path);
    return readFile(path, asText, known);
  },
  async readAdded(path, before, known) {
    const isAsked = typeof path === 'string' && isAbsolute(path) && typeof before?.hash === 'string' && before.len >= 0;
    return isAsked ? readAdded(path, before, known).catch(() => null) : null;
  },
  saveFile,
  fileStamps,
  async listDirectory(folder) {
    if (roots.allows(folder)) follow(folder);
    return listDirectory(roots, folder);
  },
  createFile: (path) => createFile(roots, path),
  createDirectory: (path) => createDirectory(roots, path),
  rename: (from, to) => rename(roots, from, to),
  paste: (sources, destination, move) => paste(roots, sources, destination, move),
  usedSince: (paths) => usedSince(texts(paths)),
  keepDeleted,
  restoreDeleted: async (path) => (roots.holds(path) ? restoreDeleted(path) : { ok: false, error: OUTSIDE }),

  async watchStart(folder) {
    const watch = await FolderWatch.start(folder, (paths) => names.touched(paths));
    watches.set(++lastWatch, watch);
    return lastWatch;
  },
  async watchNext(id, ms) {
    const watch = watches.get(id);
    // The caller asks again at once: without the wait it would never come to rest.
    return watch ? watch.next(ms) : delay(ms, null);
  },
  async watchStop(id) {
    watches.get(id)?.stop();
    watches.delete(id);
  },

  searchWarm: (folders) => names.warm(texts(folders)),
  searchTouched: (paths) => names.touched(texts(paths)),
  async searchFiles(folders, query, limit) {
    return textIn(query) === '' || !(limit > 0) ? [] : names.search(texts(folders), query, limit);
  },
  async findFilesNamed(folders, wanted, perName) {
    return names.named(texts(folders), texts(wanted), perName);
  },
  async searchText(folders, options, show) {
    const { query, fileMask, caseSensitive, wholeWord, regex } = (options ?? {}) as Partial<TextSearchOptions>;
    const question = {
      query: textIn(query),
      fileMask: textIn(fileMask),
      caseSensitive: caseSensitive === true,
      wholeWord: wholeWord === true,
      regex: regex === true,
    };
    return JSON.stringify(await text.run(texts(folders), question, (found) => show?.(JSON.stringify(found))));
  },
};
