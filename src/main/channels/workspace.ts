import { dirname } from 'node:path';
import type { workspace } from '../../shared/channels/workspace.ts';
import { isOn } from './arguments.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';
import type { Root } from '../root.ts';

export function workspaceHandlers({ desktop, native, folder, folderLists }: Root): Handlers<typeof workspace> {
  return {
    async openFolderDialog() {
      const [last] = await folderLists.recent();
      const chosen = await desktop.dialogs.files({
        title: 'Open Folder',
        button: 'Open',
        pick: 'folder',
        folder: last ? dirname(last) : desktop.folders.home,
      });
      return chosen?.[0] ? folder.open(chosen[0]) : null;
    },
    openFolder: (path) => folder.open(path),
    syncWorkspace: cannotYet('read build files again'),
    getToolchains: () => native().workspaceToolchains(),
    getDevices: notYet([]),
    getRunningDevices: notYet([]),
    getVariants: notYet([]),
    getTasks: notYet([]),
    getRecentFolders: () => folderLists.recent(),
    forgetFolder: (path) => folderLists.forget(path),
    getFavouriteFolders: () => folderLists.favourites(),
    setFavourite: (path, on: unknown) => folderLists.setFavourite(path, isOn(on)),
  };
}
