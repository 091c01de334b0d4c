import type { workspace } from '../../shared/channels/workspace.ts';
import { isOn } from './arguments.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';
import type { Root } from '../root.ts';

export function workspaceHandlers({ native, folder, folderLists }: Root): Handlers<typeof workspace> {
  return {
    openFolderDialog: notYet(null),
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
