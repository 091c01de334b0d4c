import { dirname } from 'node:path';
import type { workspace as declared } from '../../shared/channels/workspace.ts';
import { absolutePath, isOn } from './arguments.ts';
import type { Handlers } from './handlers.ts';
import type { Root } from '../root.ts';
import { NOT_OPEN } from './runs.ts';

export function workspaceHandlers(root: Root): Handlers<typeof declared> {
  const { desktop, devices, folder, folderLists, folders, workspace, workspaceTasks } = root;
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
    syncWorkspace() {
      return folders.isOpen(this.folder) ? workspaceTasks.sync() : NOT_OPEN;
    },
    getToolchains: () => workspace.getToolchains(),
    getDevices: () => devices.getDevices(),
    getRunningDevices: () => devices.getRunningDevices(),
    getVariants: (again: unknown) => workspace.getVariantInfos(isOn(again)),
    getTasks: () => workspaceTasks.list(),
    getRecentFolders: () => folderLists.recent(),
    forgetFolder: (path) => folderLists.forget(path),
    getFavouriteFolders: () => folderLists.favourites(),
    setFavourite(path: unknown, on: unknown) {
      const starred = absolutePath(path);
      return starred === null ? folderLists.favourites() : folderLists.setFavourite(starred, isOn(on));
    },
  };
}
