/** The folders opened lately, and those with a star. */
import type { Notice } from '../frame/notice.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { folderName } from './project-list.ts';

export class RecentFolders {
  recent = $state.raw<string[]>([]);
  favourites = $state.raw<string[]>([]);

  constructor(
    private notice: Notice,
    private folder: Folder,
  ) {}

  async load(): Promise<void> {
    const [recent, favourites] = await Promise.all([tarvik.getRecentFolders(), tarvik.getFavouriteFolders()]);
    this.recent = recent;
    this.favourites = favourites;
  }

  async toggleFavourite(folder: string): Promise<void> {
    this.favourites = await tarvik.setFavourite(folder, !this.favourites.includes(folder));
  }

  /** Takes a folder off the lists; the folder itself is left alone. */
  async forget(folder: string): Promise<void> {
    if (folder === this.folder.workspace?.rootPath) {
      this.notice.refuse('That project is open. Open another one first.');
      return;
    }
    this.recent = await tarvik.forgetFolder(folder);
    this.favourites = await tarvik.getFavouriteFolders();
    this.notice.flash(`Removed ${folderName(folder)} from Tarvik`);
  }
}
