/**
 * What each action does, from its keys, the palette or a menu. An action whose subject Tarvik does not have yet is
 * null: it is listed, and disabled.
 */
import { app } from '../state/app.ts';
import type { SideView } from '../state/docks.svelte.ts';
import type { BottomView } from '../state/sections.ts';
import { bottomViews, sideViews } from '../views.ts';
import {
  GLOBAL_ACTIONS,
  PALETTE_ACTIONS,
  type ActionDefinition,
  type GlobalActionId,
  type PaletteActionId,
} from './actions.ts';

type Run = (() => unknown) | null;
export type RunnableAction = ActionDefinition & { run: Run };

const toggleSide = (view: SideView): Run => (sideViews[view] ? () => app.toggleSide(view) : null);
const toggleBottom = (view: BottomView): Run => (bottomViews[view] ? () => app.toggleBottom(view) : null);

/** The field for the new name stands in the tree, so the tree is shown first. */
function createInTree(isDirectory: boolean): void {
  if (!app.workspace) return;
  app.showSide('files');
  void app.beginCreate(isDirectory);
}

const globalHandlers: Record<GlobalActionId, Run> = {
  'search.everywhere': () => app.openPalette('file'),
  'search.goToFile': () => app.openPalette('file'),
  'search.findAction': () => app.openPalette('action'),
  'search.recentFiles': () => app.openPalette('recent'),
  'search.findInPath': () => app.openFindInFiles(app.editorSelection),
  'search.findNextMatch': () => app.stepMatch(1),
  'search.findPreviousMatch': () => app.stepMatch(-1),
  'edit.undo': () => app.undo(),
  'file.open': () => app.openFolderDialog(),
  'file.saveAll': () => app.saveActive(),
  'file.new': () => createInTree(false),
  'file.newFolder': () => createInTree(true),
  'file.close': () => app.closeActiveTab(),
  'file.nextTab': () => app.stepTab(1),
  'file.previousTab': () => app.stepTab(-1),
  'window.switcher': () => app.openSwitcher(),
  'window.switcherBack': () => app.openSwitcher(true),
  'pane.splitRight': () => app.splitPane('right'),
  'pane.splitDown': () => app.splitPane('bottom'),
  'pane.close': () => app.closePane(),
  'pane.focusLeft': () => app.focusPane('left'),
  'pane.focusRight': () => app.focusPane('right'),
  'pane.focusUp': () => app.focusPane('up'),
  'pane.focusDown': () => app.focusPane('down'),
  'pane.terminal': () => app.newTerminalInPane(),
  'pane.unsplit': () => app.resetPanes(),
  'pane.chat': null,
  'window.project': toggleSide('files'),
  'window.find': toggleBottom('find'),
  'window.run': toggleBottom('run'),
  'window.history': toggleSide('history'),
  'window.worktrees': toggleSide('worktrees'),
  'window.notes': toggleSide('notes'),
  'window.commit': toggleSide('commit'),
  'window.git': toggleBottom('git'),
  'window.terminal': () => app.showTerminal(),
  'window.hide': () => app.hideActiveToolWindow(),
  'window.selectOpenedFile': () => app.revealActiveFile(),
  'vcs.commit': sideViews.commit ? () => app.showSide('commit') : null,
  'vcs.push': null,
  'vcs.update': () => app.pull(),
  'vcs.rollback': null,
  'run.run': () => app.runPrimaryTask(),
  'run.stop': () => app.stopRunningTask(),
  'run.build': () => app.runBuildTask(),
  'view.settings': () => (app.settingsOpen = true),
  'help.keymap': () => (app.keymapHelpOpen = true),
};

const paletteHandlers: Record<PaletteActionId, Run> = {
  'workspace.rescan': async () => {
    if (!app.workspace) return;
    await app.openFolder(app.workspace.rootPath);
    app.flash('Workspace rescanned');
  },
  'workspace.detect': () => app.refreshToolchains(),
  'help.tour': null,
  'workspace.showTasks': () => app.showSide('tasks'),
  'pane.grid': () => app.applyGrid(2, 2),
  'file.toggleAutoSave': () => app.toggleAutoSave(),
  'file.paste': () => app.pasteFiles(),
  'device.mirror': null,
  'terminal.new': () => app.newTerminal(),
  'terminal.splitRight': () => app.splitTerminal('right'),
  'terminal.splitDown': () => app.splitTerminal('bottom'),
  'vcs.fetch': () => app.fetch(),
};

export const globalActions: readonly RunnableAction[] = GLOBAL_ACTIONS.map((action) => ({
  ...action,
  run: globalHandlers[action.id],
}));

/** What the palette lists. */
export const allActions: readonly RunnableAction[] = [
  ...globalActions,
  ...PALETTE_ACTIONS.map((action) => ({ ...action, run: paletteHandlers[action.id] })),
];

export function runGlobalAction(id: GlobalActionId): void {
  void globalHandlers[id]?.();
}
