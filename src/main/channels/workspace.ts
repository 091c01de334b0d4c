import type { workspace } from '../../shared/channels/workspace.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';
import type { Root } from '../root.ts';

export function workspaceHandlers({ native }: Root): Handlers<typeof workspace> {
  return {
    openFolderDialog: notYet(null),
    openFolder: notYet(null),
    syncWorkspace: cannotYet('read build files again'),
    getToolchains: () => native().workspaceToolchains(),
    getDevices: notYet([]),
    getRunningDevices: notYet([]),
    getVariants: notYet([]),
    getTasks: notYet([]),
    getRecentFolders: notYet([]),
    forgetFolder: notYet([]),
    getFavouriteFolders: notYet([]),
    setFavourite: notYet([]),
  };
}
