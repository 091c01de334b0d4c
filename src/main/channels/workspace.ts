import type { workspace as declared } from '../../shared/channels/workspace.ts';
import { isOn } from './arguments.ts';
import { type Handlers, notYet } from './handlers.ts';
import type { Root } from '../root.ts';

export function workspaceHandlers({ folder, folderLists, workspace, workspaceTasks }: Root): Handlers<typeof declared> {
  return {
    openFolderDialog: notYet(null),
    openFolder: (path) => folder.open(path),
    syncWorkspace: () => workspaceTasks.sync(),
    getToolchains: () => workspace.getToolchains(),
    getDevices: () => workspace.getDevices(),
    getRunningDevices: () => workspace.getRunningDevices(),
    getVariants: () => workspace.getVariantInfos(),
    getTasks: () => workspaceTasks.list(),
    getRecentFolders: () => folderLists.recent(),
    forgetFolder: (path) => folderLists.forget(path),
    getFavouriteFolders: () => folderLists.favourites(),
    setFavourite: (path, on: unknown) => folderLists.setFavourite(path, isOn(on)),
  };
}
