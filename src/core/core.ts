import type { FilesCore } from './files/contract.ts';
import { files } from './files/files.ts';
import type { GitCore } from './git/contract.ts';
import { git } from './git/git.ts';
import type { TasksCore } from './tasks/contract.ts';
import { tasks } from './tasks/tasks.ts';
import type { WorkspaceCore } from './workspace/contract.ts';
import { workspace } from './workspace/workspace.ts';
import type { WorktreesCore } from './worktrees/contract.ts';
import { worktrees } from './worktrees/worktrees.ts';

/** All that the core does, as one flat list of operations. */
export interface NativeCore extends FilesCore, GitCore, WorktreesCore, TasksCore, WorkspaceCore {}

export const core: NativeCore = { ...files, ...git, ...worktrees, ...tasks, ...workspace };
