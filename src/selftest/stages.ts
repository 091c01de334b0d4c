import type { Stage } from './selftest.ts';
import { agentMoves } from './stages/agent-moves.ts';
import { agentTools } from './stages/agent-tools.ts';
import { agentsInShells } from './stages/agents-in-shells.ts';
import { autosave } from './stages/autosave.ts';
import { branchDelete } from './stages/branch-delete.ts';
import { branches } from './stages/branches.ts';
import { chats } from './stages/chats.ts';
import { commitList } from './stages/commit-list.ts';
import { commitPanel } from './stages/commit-panel.ts';
import { comparing } from './stages/comparing.ts';
import { deviceScreens } from './stages/device-screens.ts';
import { devices } from './stages/devices.ts';
import { diffArrows } from './stages/diff-arrows.ts';
import { diffMode } from './stages/diff-mode.ts';
import { editor } from './stages/editor.ts';
import { files } from './stages/files.ts';
import { findPopup } from './stages/find-popup.ts';
import { flood } from './stages/flood.ts';
import { gitOperations } from './stages/git-operations.ts';
import { gitWorkflow } from './stages/git-workflow.ts';
import { layout } from './stages/layout.ts';
import { lightTour } from './stages/light-tour.ts';
import { media } from './stages/media.ts';
import { proxy } from './stages/proxy.ts';
import { androidCertificate } from './stages/android-certificate.ts';
import { proxyFolder } from './stages/proxy-folder.ts';
import { proxyFit } from './stages/proxy-fit.ts';
import { render } from './stages/render.ts';
import { rewriting } from './stages/rewriting.ts';
import { reviewComments } from './stages/review-comments.ts';
import { rollback } from './stages/rollback.ts';
import { searchSpeed } from './stages/search-speed.ts';
import { search } from './stages/search.ts';
import { settings } from './stages/settings.ts';
import { splitting } from './stages/splitting.ts';
import { switcher } from './stages/switcher.ts';
import { buildProblems, runTask } from './stages/tasks.ts';
import { variants } from './stages/variants.ts';
import { versionControl } from './stages/version-control.ts';
import { watching } from './stages/watching.ts';
import { refusedWorktree } from './stages/refused-worktree.ts';
import { workspace } from './stages/workspace.ts';
import { worktreeOrder } from './stages/worktree-order.ts';
import { worktreeNaming } from './stages/worktree-naming.ts';
import { worktreeStatus } from './stages/worktree-status.ts';
import { branchWorktree, describedWorktree, worktreeWork } from './stages/worktrees.ts';

/** In the order in which they run, each on the window as the one before left it. */
export const stages: readonly Stage[] = [
  render,
  workspace,
  files,
  commitList,
  devices,
  variants,
  runTask,
  media,
  autosave,
  watching,
  versionControl,
  commitPanel,
  diffMode,
  search,
  searchSpeed,
  findPopup,
  gitOperations,
  editor,
  switcher,
  layout,
  splitting,
  flood,
  rewriting,
  comparing,
  diffArrows,
  rollback,
  buildProblems,
  settings,
  branches,
  branchDelete,
  branchWorktree,
  describedWorktree,
  worktreeWork,
  worktreeNaming,
  worktreeStatus,
  chats,
  proxy,
  agentMoves,
  worktreeOrder,
  refusedWorktree,
  agentsInShells,
  agentTools,
  gitWorkflow,
  reviewComments,
  proxyFolder,
  proxyFit,
  androidCertificate,
  deviceScreens,
  lightTour,
];
