import type { FilesCore } from './files/contract.ts';
import { files } from './files/files.ts';
import type { GitOperations } from './git/contract.ts';
import { gitIn } from './git/git.ts';
import { indexLocksEnd, type LockNames, nameLocks } from './git/index-lock.ts';
import { OpenFolder } from './git/open-folder.ts';
import { askForPrograms, type ProgramConsent } from './git/repository-programs.ts';
import type { LanguageCore } from './language/contract.ts';
import { language } from './language/language.ts';
import type { RunCore } from './runs/contract.ts';
import { runs } from './runs/runs.ts';
import type { SetupCore } from './setup/contract.ts';
import { setup } from './setup/setup.ts';
import type { TasksCore } from './tasks/contract.ts';
import { tasks } from './tasks/tasks.ts';
import type { WorkspaceCore } from './workspace/contract.ts';
import { workspace } from './workspace/workspace.ts';
import type { WorktreeOperations, WorktreesCore } from './worktrees/contract.ts';
import { worktrees, worktreesOf } from './worktrees/worktrees.ts';

/** An opened folder, for git. It stays what it is, whatever is opened after it. */
export interface GitCheckout extends GitOperations, WorktreeOperations {}

/** All that the core does, as one flat list of operations. */
export interface NativeCore
  extends FilesCore, LanguageCore, WorktreesCore, TasksCore, RunCore, WorkspaceCore, SetupCore {
  /** Without a folder, an object that finds nothing. */
  gitOpen(folder: string | null): Promise<GitCheckout>;
  /** Who says which programs may run that only a repository's own settings name; until then none may. */
  gitAskForPrograms(consent: ProgramConsent): void;
  /** Until then, no lock that was left behind is told from one that is held. */
  gitNameLocks(names: LockNames): void;
  /** Settles once no change is under way that would leave a repository locked. */
  gitLocksEnd(): Promise<void>;
}

export const core: NativeCore = {
  ...files,
  ...language,
  ...worktrees,
  ...tasks,
  ...runs,
  ...workspace,
  ...setup,
  gitAskForPrograms: askForPrograms,
  gitNameLocks: nameLocks,
  gitLocksEnd: indexLocksEnd,
  async gitOpen(folder) {
    const opened = await OpenFolder.open(folder);
    return { ...gitIn(opened), ...worktreesOf(opened) };
  },
};
