/**
 * What each action does, from its keys, the palette or a menu. An action whose subject Tarvik does not have yet is
 * null: it is listed, and disabled.
 */
import { app } from '../state/app.ts';
import type { ToolView } from '../docks/tool-windows.ts';
import { PROJECT_PAGE } from '../../shared/project-page.ts';
import { inForeignBrowser } from '../foreign-browser.ts';
import { once } from '../keyboard/held-down.ts';
import { platform } from '../platform.ts';
import { toolViews } from '../views.ts';
import { shortcutLabel } from './chords.ts';
import {
  GLOBAL_ACTIONS,
  PALETTE_ACTIONS,
  type ActionDefinition,
  type GlobalActionId,
  type PaletteActionId,
} from './actions.ts';

type Run = (() => unknown) | null;
type RunnableAction = ActionDefinition & { run: Run };

const visit = (view: ToolView): Run => (toolViews[view] ? () => app.docks.visit(view) : null);

/** Behind a chat or a panel that covers them nobody would see what becomes of the panes. */
const inSight = (run: () => unknown) => () =>
  app.panes.activeChatId === null && !app.docks.panelCovers ? run() : undefined;

const closeTab = inSight(() => app.tabs.closeActiveTab());

/** The keys that go through the tabs go through the chats while one is in front. */
const orChats =
  (step: 1 | -1, run: () => unknown): Run =>
  () =>
    app.panes.activeChatId === null ? run() : app.chats.step(step);

/** The field for the new name stands in the tree, so the tree is shown first. */
function createInTree(isDirectory: boolean): void {
  if (!app.folder.workspace) return;
  app.docks.show('files');
  void app.files.beginCreate(isDirectory);
}

const globalHandlers: Record<GlobalActionId, Run> = {
  'search.everywhere': () => app.search.openPalette('file'),
  'search.goToFile': () => app.search.openPalette('file'),
  'search.findAction': () => app.search.openPalette('action'),
  'search.recentFiles': () => app.search.openPalette('recent'),
  'search.findInPath': () => app.search.openFindInFiles(app.documents.editorSelection),
  'search.findNextMatch': () => app.search.stepMatch(1),
  'search.findPreviousMatch': () => app.search.stepMatch(-1),
  'edit.undo': () => app.history.undo(),
  'file.open': () => app.moves.openFolderDialog(),
  'file.saveAll': () => app.saving.saveActive(),
  'file.new': () => createInTree(false),
  'file.newFolder': () => createInTree(true),
  'file.close': () => app.screens.hideVisited() || closeTab(),
  'file.nextTab': orChats(
    1,
    inSight(() => app.tabs.stepTab(1)),
  ),
  'file.previousTab': orChats(
    -1,
    inSight(() => app.tabs.stepTab(-1)),
  ),
  'window.switcher': orChats(1, () => app.tabs.openSwitcher()),
  'window.switcherBack': orChats(-1, () => app.tabs.openSwitcher(true)),
  'pane.splitRight': inSight(() => app.panes.splitPane('right')),
  'pane.splitDown': inSight(() => app.panes.splitPane('bottom')),
  'pane.close': inSight(() => app.tabs.closePane()),
  'pane.focusLeft': inSight(() => app.panes.focusPane('left')),
  'pane.focusRight': inSight(() => app.panes.focusPane('right')),
  'pane.focusUp': inSight(() => app.panes.focusPane('up')),
  'pane.focusDown': inSight(() => app.panes.focusPane('down')),
  'pane.terminal': () => app.terminals.newTerminalInPane(),
  'pane.unsplit': inSight(() => app.panes.resetPanes()),
  'pane.chat': () => app.chats.create(),
  'window.project': visit('files'),
  'window.find': visit('find'),
  'window.run': visit('run'),
  'window.history': visit('history'),
  'window.worktrees': visit('worktrees'),
  'window.notes': visit('notes'),
  'window.commit': visit('commit'),
  'window.git': visit('git'),
  'window.terminal': () => app.terminals.showTerminal(),
  'window.hide': () => app.docks.hideActiveToolWindow(),
  'window.selectOpenedFile': () => app.tree.revealActiveFile(),
  'vcs.commit': () => app.commit.showCommit(),
  'vcs.push': () => app.commit.reviewPush(),
  'vcs.update': () => app.remotes.pull(),
  'vcs.rollback': () => app.commit.rollbackSelection(),
  'run.run': () => app.runs.runPrimaryTask(),
  'run.stop': () => app.runs.stopRunningTask(),
  'run.build': () => app.runs.runBuildTask(),
  'view.settings': () => app.settings.open(),
  'help.keymap': () => (app.settings.keymapHelpOpen = true),
};

/** No page can do it: whoever finds it here learns the key. */
const leftToBrowser = (id: PaletteActionId): Run => {
  const keys = shortcutLabel(
    PALETTE_ACTIONS.find((action) => action.id === id)!,
    platform,
    {},
  );
  return () => app.notice.flash(`The browser does this itself: press ${keys}`);
};

function toggleFullScreen(): Promise<void> {
  return document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen();
}

const paletteHandlers: Record<PaletteActionId, Run> = {
  'workspace.rescan': async () => {
    if (!app.folder.workspace) return;
    await app.moves.openFolder(app.folder.workspace.rootPath);
    app.notice.flash('Workspace rescanned');
  },
  'workspace.detect': async () => {
    await Promise.all([app.devices.refreshToolchains(), app.devices.refreshDevices()]);
    const names = app.devices.toolchains.map(({ name }) => name);
    app.notice.flash(names.length > 0 ? `Found ${names.join(', ')}` : 'No toolchain was found');
  },
  'help.tour': () => app.tour.startTour(),
  'workspace.showTasks': () => app.docks.show('tasks'),
  'pane.grid': inSight(() => app.panes.applyGrid(2, 2)),
  'file.toggleAutoSave': () => app.saving.toggleAutoSave(),
  'file.paste': () => app.files.pasteFiles(),
  'device.mirror': () => app.screens.openSelected(),
  'terminal.new': () => app.terminals.newTerminalInPane(),
  'terminal.splitRight': inSight(() => app.terminals.splitTerminal('right')),
  'terminal.splitDown': inSight(() => app.terminals.splitTerminal('bottom')),
  'vcs.fetch': () => app.remotes.fetch(),
  'vcs.pulls': () => app.docks.show('pulls'),
  // All that is being written is there again afterwards.
  'menu.reload': () => location.reload(),
  'menu.fullScreen': toggleFullScreen,
  'menu.zoomIn': leftToBrowser('menu.zoomIn'),
  'menu.zoomOut': leftToBrowser('menu.zoomOut'),
  'menu.zoomReset': leftToBrowser('menu.zoomReset'),
  'menu.developerTools': leftToBrowser('menu.developerTools'),
  'menu.minimize': inForeignBrowser ? null : () => tarvik.window.minimize(),
  'menu.close': inForeignBrowser ? null : () => tarvik.window.close(),
  'menu.projectPage': () => tarvik.openLink(PROJECT_PAGE),
};

/** Steps that a held key goes on with. All else it does once: it would take back every step, and close every tab. */
const STEPS: ReadonlySet<GlobalActionId> = new Set([
  'search.findNextMatch',
  'search.findPreviousMatch',
  'file.nextTab',
  'file.previousTab',
  'window.switcher',
  'window.switcherBack',
]);

const runOf = (id: GlobalActionId): Run => {
  const run = globalHandlers[id];
  return run && !STEPS.has(id) ? once(run) : run;
};

export const globalActions: readonly RunnableAction[] = GLOBAL_ACTIONS.map((action) => ({
  ...action,
  run: runOf(action.id),
}));

/** What the palette lists. */
export const allActions: readonly RunnableAction[] = [
  ...globalActions,
  ...PALETTE_ACTIONS.map((action) => ({ ...action, run: paletteHandlers[action.id] })),
];

export function runGlobalAction(id: GlobalActionId): void {
  void runOf(id)?.();
}
