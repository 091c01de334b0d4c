import { join } from 'node:path';
import { loadSharp } from '../../desktop/load-sharp.ts';
import { type clipboard, documents, type files, type images } from '../../shared/channels/files.ts';
import { nothingFound } from '../../shared/files.ts';
import { messageOf } from '../../shared/outcome.ts';
import { copiedFiles } from '../clipboard/copied-files.ts';
import { savePicture } from '../clipboard/pasted-pictures.ts';
import type { Root } from '../root.ts';
import { isOn, placeIn, textOf, textsOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

/** A page may look up this many names at once, and gets this many files of each. */
const MAX_NAMES = 64;
const PER_NAME = 5;

export function documentHandlers({ native, workspace, media, keeper }: Root): Handlers<typeof documents> {
  /** What is searched: the open folder, or nothing. */
  const roots = () => (workspace.rootPath === null ? null : [workspace.rootPath]);
  return {
    searchFiles: (query, limit) => (roots() ? native().searchFiles(roots()!, query, limit) : []),
    findFilesNamed: (names: unknown) =>
      roots() ? native().findFilesNamed(roots()!, textsOf(names).slice(0, MAX_NAMES), PER_NAME) : [],
    async searchText(options) {
      const show = (found: string) => this.page.send(documents.onTextFound.channel, options, found);
      try {
        return roots() ? await native().searchText(roots()!, options, show) : JSON.stringify(nothingFound());
      } catch (error) {
        return JSON.stringify(nothingFound(messageOf(error)));
      }
    },
    warmSearch: () => void (roots() && native().searchWarm(roots()!)),
    listDirectory: (directory) => native().listDirectory(directory),
    async readFile(filePath, asText: unknown, place: unknown) {
      const found = await native().readFile(filePath, isOn(asText), placeIn(place));
      return found.media ? { ...found, media: { ...found.media, path: found.path, url: media.of(found.path) } } : found;
    },
    readAdded: (filePath, before, place: unknown) => native().readAdded(filePath, before, placeIn(place)),
    fileStamps: (paths) => native().fileStamps(paths),
    saveFile: (filePath, content, over: unknown, place: unknown) =>
      keeper.files.save(filePath, () =>
        native().saveFile(filePath, content, textOf(over) ?? undefined, placeIn(place)),
      ),
    async saveTyped(filePath, print: unknown, over: unknown, place: unknown) {
      const [made, known] = [textOf(print), textOf(over)];
      if (made === null || known === null) return null;
      return keeper.files.saveTyped(filePath, made, (text) => native().saveFile(filePath, text, known, placeIn(place)));
    },
  };
}

export function fileHandlers({ native, desktop }: Root): Handlers<typeof files> {
  return {
    createFile: (filePath) => native().createFile(filePath),
    createDirectory: (dirPath) => native().createDirectory(dirPath),
    rename: (from, to) => native().rename(from, to),
    paste: (sources, destination, move: unknown) => native().paste(sources, destination, isOn(move)),
    async trash(target) {
      if (!native().holdsEntry(target)) return { ok: false, error: 'That path is outside the open workspace.' };
      let canRestore;
      try {
        // A file that cannot be read can still be deleted.
        canRestore = await native()
          .keepDeleted(target)
          .catch(() => false);
        await desktop.trash(target);
      } catch (error) {
        return { ok: false, error: messageOf(error) || 'Could not move to trash.' };
      }
      // It has gone, whatever the search makes of the news.
      try {
        native().searchTouched([target]);
      } catch (error) {
        console.error('The search by name was not told of a deleted file:', error);
      }
      return { ok: true, canRestore };
    },
    usedSince: (paths) => native().usedSince(paths),
    restore: (target) => native().restoreDeleted(target),
    async confirmDelete(name, isFolder: unknown) {
      const answer = await desktop.dialogs.message({
        kind: 'warning',
        message: `Delete ${isOn(isFolder) ? 'folder' : 'file'} "${name}"?`,
        detail: isOn(isFolder)
          ? 'The folder and everything inside it will be moved to the Trash.'
          : 'It will be moved to the Trash.',
        buttons: ['Move to Trash', 'Cancel'],
        standard: 0,
        cancel: 1,
      });
      return answer === 0;
    },
    reveal: (target) => void (native().isAllowed(target) && desktop.reveal(target)),
  };
}

/** Pictures that a link names. Only one that was previewed may be copied or opened. */
export function imageHandlers({ desktop, linkedPictures, media }: Root): Handlers<typeof images> {
  const allowed = (path: unknown) => typeof path === 'string' && linkedPictures.has(path);
  return {
    async preview(link: unknown) {
      const picture = await linkedPictures.allow(textOf(link) ?? '');
      return picture && { ...picture, url: media.of(picture.path) };
    },
    async copy(path) {
      if (!allowed(path)) return false;
      // Other programs read pictures from the clipboard as PNG alone.
      const sharp = await loadSharp();
      const png = await sharp(path)
        // A camera notes how it was held instead of turning the picture.
        .autoOrient()
        .png()
        .toBuffer()
        .catch(() => null);
      if (png) await desktop.clipboard.writeImage(png);
      return png !== null;
    },
    open: (path) => void (allowed(path) && desktop.openFile(path)),
  };
}

export function clipboardHandlers({ desktop }: Root): Handlers<typeof clipboard> {
  const shared = desktop.clipboard;
  return {
    readText: () => shared.readText(),
    writeText: (text: unknown) => void shared.writeText(textOf(text) ?? '').catch(console.error),
    readFilePaths: () => copiedFiles(shared),
    async readForPaste() {
      const copied = await copiedFiles(shared);
      const text = await shared.readText();
      const isEmpty = copied.length === 0 && text === '';
      const image = isEmpty && (await shared.formats()).some((format) => format.startsWith('image/'));
      return { text, files: copied, image };
    },
    saveImage: () => savePicture(shared, join(desktop.folders.profile, 'pasted')),
  };
}
