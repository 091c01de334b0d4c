import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { JsonFile } from '../profile/json-file.ts';

const MAX_RECENT = 10;

/** The folders that the welcome screen offers: those opened last, and the starred ones. */
export class FolderLists {
  #recent: JsonFile<string[]>;
  #favourites: JsonFile<string[]>;

  constructor(profile: string) {
    this.#recent = new JsonFile(join(profile, 'recent-folders.json'), foldersIn);
    this.#favourites = new JsonFile(join(profile, 'favourite-folders.json'), foldersIn);
  }

  recent(): Promise<string[]> {
    return change(this.#recent, (folders) => folders);
  }

  favourites(): Promise<string[]> {
    return change(this.#favourites, (folders) => folders);
  }

  remember(folder: string): Promise<string[]> {
    return change(this.#recent, (folders) => [folder, ...without(folders, folder)].slice(0, MAX_RECENT));
  }

  async forget(folder: string): Promise<string[]> {
    const recent = await change(this.#recent, (folders) => without(folders, folder));
    await this.setFavourite(folder, false);
    return recent;
  }

  setFavourite(folder: string, on: boolean): Promise<string[]> {
    return change(this.#favourites, (folders) => {
      if (!on) return without(folders, folder);
      return folders.includes(folder) ? folders : [...folders, folder];
    });
  }

  /** Makes this the one folder ever opened. */
  async begin(folder: string): Promise<void> {
    await this.#recent.update(() => [folder]);
  }
}

const foldersIn = (found: unknown): string[] =>
  Array.isArray(found) ? found.filter((entry) => typeof entry === 'string') : [];

const without = (folders: string[], folder: string): string[] => folders.filter((other) => other !== folder);

/** Changes a list after it lost the folders that are gone. A list that cannot be written still answers. */
async function change(list: JsonFile<string[]>, how: (folders: string[]) => string[]): Promise<string[]> {
  let next: string[] = [];
  const written = list.update(async (old) => {
    const exist = await Promise.all(old.map(isFolder));
    return (next = how(exist.includes(false) ? old.filter((_, at) => exist[at]) : old));
  });
  await written.catch(() => {});
  return next;
}

export const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
