/**
 * Every action that has keys, or could have. Which table an action stands in says where its keys work: anywhere in
 * the window, in a focused editor, in the project tree, or in a terminal. The order decides who wins a shared chord.
 */
import { keys } from './keys.ts';

export interface ActionDefinition {
  /** What a changed shortcut is stored under; it stays when the title changes. */
  id: string;
  title: string;
  category: string;
  /** Its chords on macOS. */
  mac: readonly string[];
  /** Its chords everywhere else. */
  win: readonly string[];
  /** For an action of the editor: the command of the editor component that it runs. */
  editorCommand?: string;
  /** One line of help. */
  note?: string;
  /** No habit from elsewhere: Tarvik's own addition. */
  tarvikSpecific?: boolean;
}

type Row<Id extends string> = Partial<ActionDefinition> & { id: Id; title: string };

function inCategory<Id extends string>(category: string, rows: readonly Row<Id>[]) {
  return rows.map((row): ActionDefinition & { id: Id } => ({ category, mac: [], win: [], ...row }));
}

export const GLOBAL_ACTIONS = [
  ...inCategory('Search', [
    { id: 'search.everywhere', title: 'Search Files', note: keys('shift shift') },
    { id: 'search.goToFile', title: 'Go to File', mac: ['shift+meta+o'], win: ['ctrl+shift+n'] },
    { id: 'search.findAction', title: 'Find Action', mac: ['shift+meta+a'], win: ['ctrl+shift+a'] },
    { id: 'search.recentFiles', title: 'Recent Files', mac: ['meta+e'], win: ['ctrl+e'] },
    { id: 'search.findInPath', title: 'Find in Files', mac: ['shift+meta+f'], win: ['ctrl+shift+f'] },
    { id: 'search.findNextMatch', title: 'Next Match in Files', mac: ['meta+alt+down'], win: ['ctrl+alt+down'] },
    { id: 'search.findPreviousMatch', title: 'Previous Match in Files', mac: ['meta+alt+up'], win: ['ctrl+alt+up'] },
  ]),
  ...inCategory('Edit', [
    {
      id: 'edit.undo',
      title: 'Undo Operation',
      mac: ['meta+z'],
      win: ['ctrl+z'],
      note: `Workspace operations. Inside an editor ${keys('mod+z')} is the editor’s own undo.`,
    },
  ]),
  ...inCategory('File', [
    {
      id: 'file.open',
      title: 'Open Folder…',
      mac: ['meta+o'],
      win: ['ctrl+o'],
      tarvikSpecific: true,
      note: 'A shortcut for opening a folder is an addition of Tarvik’s own.',
    },
    { id: 'file.saveAll', title: 'Save All', mac: ['meta+s'], win: ['ctrl+s'] },
    { id: 'file.new', title: 'New File…', mac: ['meta+n'], win: ['ctrl+n', 'alt+insert'] },
    {
      id: 'file.newFolder',
      title: 'New Folder…',
      mac: ['shift+meta+n'],
      win: ['ctrl+alt+n'],
      tarvikSpecific: true,
    },
    { id: 'file.close', title: 'Close Tab', mac: ['meta+w'], win: ['ctrl+f4', 'ctrl+w'] },
    { id: 'file.nextTab', title: 'Select Next Tab', mac: ['shift+meta+closebracket'], win: ['alt+right'] },
    { id: 'file.previousTab', title: 'Select Previous Tab', mac: ['shift+meta+openbracket'], win: ['alt+left'] },
    {
      id: 'window.switcher',
      title: 'Switcher',
      mac: ['ctrl+tab'],
      win: ['ctrl+tab'],
      note: 'Recent tabs of this worktree. Hold Ctrl, press Tab, let go to open.',
    },
    { id: 'window.switcherBack', title: 'Switcher, Backward', mac: ['ctrl+shift+tab'], win: ['ctrl+shift+tab'] },
  ]),
  ...inCategory('Panes', [
    {
      id: 'pane.splitRight',
      title: 'Split Right',
      mac: ['meta+backslash'],
      win: ['ctrl+backslash'],
      tarvikSpecific: true,
      note: 'The new pane opens on the same file.',
    },
    {
      id: 'pane.splitDown',
      title: 'Split Down',
      mac: ['shift+meta+backslash'],
      win: ['ctrl+shift+backslash'],
      tarvikSpecific: true,
    },
    {
      id: 'pane.close',
      title: 'Close Pane',
      mac: ['shift+meta+w'],
      win: ['ctrl+shift+w'],
      tarvikSpecific: true,
      note: `Closes everything in it. ${keys('mod+w')} closes one tab.`,
    },
    {
      id: 'pane.focusLeft',
      title: 'Focus Pane Left',
      mac: ['ctrl+alt+shift+left'],
      win: ['ctrl+alt+shift+left'],
      tarvikSpecific: true,
    },
    {
      id: 'pane.focusRight',
      title: 'Focus Pane Right',
      mac: ['ctrl+alt+shift+right'],
      win: ['ctrl+alt+shift+right'],
      tarvikSpecific: true,
    },
    {
      id: 'pane.focusUp',
      title: 'Focus Pane Above',
      mac: ['ctrl+alt+shift+up'],
      win: ['ctrl+alt+shift+up'],
      tarvikSpecific: true,
    },
    {
      id: 'pane.focusDown',
      title: 'Focus Pane Below',
      mac: ['ctrl+alt+shift+down'],
      win: ['ctrl+alt+shift+down'],
      tarvikSpecific: true,
    },
    {
      id: 'pane.terminal',
      title: 'New Terminal in Pane',
      mac: ['ctrl+alt+t'],
      win: ['ctrl+alt+t'],
      tarvikSpecific: true,
      note: 'A shell as a tab in the pane you are working in.',
    },
    {
      id: 'pane.unsplit',
      title: 'Unsplit All',
      tarvikSpecific: true,
      note: 'Back to one pane, keeping everything that was open.',
    },
    {
      id: 'pane.chat',
      title: 'New Chat',
      tarvikSpecific: true,
      note: 'An agent with no project, in a folder of its own.',
    },
  ]),
  ...inCategory('Tool Windows', [
    { id: 'window.project', title: 'Project Tool Window', mac: ['meta+1'], win: ['alt+1'] },
    { id: 'window.find', title: 'Find Tool Window', mac: ['meta+3'], win: ['alt+3'] },
    { id: 'window.run', title: 'Run Tool Window', mac: ['meta+4'], win: ['alt+4'] },
    { id: 'window.history', title: 'History Tool Window' },
    {
      id: 'window.worktrees',
      title: 'Workspaces Tool Window',
      mac: ['meta+2'],
      win: ['alt+2'],
      note: 'The checkouts of this repository, and what each one is doing.',
    },
    {
      id: 'window.notes',
      title: 'Notes Tool Window',
      note: 'Markdown notes, kept by Tarvik for every project and encrypted on this machine.',
    },
    { id: 'window.commit', title: 'Commit Tool Window', mac: ['meta+0'], win: ['alt+0'] },
    { id: 'window.git', title: 'Git Tool Window', mac: ['meta+9'], win: ['alt+9'] },
    {
      id: 'window.terminal',
      title: 'Terminal',
      mac: ['alt+f12', 'shift+meta+t'],
      win: ['alt+f12', 'ctrl+shift+t'],
      note: 'The shell in front, or the nearest one, or a new one.',
    },
    { id: 'window.hide', title: 'Hide Active Tool Window', mac: ['shift+escape'], win: ['shift+escape'] },
    { id: 'window.selectOpenedFile', title: 'Select Opened File', mac: ['alt+f1'], win: ['alt+f1'] },
  ]),
  ...inCategory('Version Control', [
    { id: 'vcs.commit', title: 'Commit…', mac: ['meta+k'], win: ['ctrl+k'] },
    {
      id: 'vcs.push',
      title: 'Push…',
      mac: ['shift+meta+k'],
      win: ['ctrl+shift+k'],
      note: 'Shows what is not pushed, with Push focused. Nothing leaves the machine until you press it.',
    },
    { id: 'vcs.update', title: 'Update Project', mac: ['meta+t'], win: ['ctrl+t'] },
    {
      id: 'vcs.rollback',
      title: 'Rollback…',
      mac: ['alt+meta+z'],
      win: ['ctrl+alt+z'],
      note: 'Selected changes, or the file in front. Puts them back the way they were committed.',
    },
  ]),
  ...inCategory('Run', [
    { id: 'run.run', title: 'Run', mac: ['ctrl+r'], win: ['shift+f10'] },
    { id: 'run.stop', title: 'Stop', mac: ['meta+f2'], win: ['ctrl+f2'] },
    { id: 'run.build', title: 'Build Project', mac: ['meta+f9'], win: ['ctrl+f9'] },
  ]),
  ...inCategory('View', [{ id: 'view.settings', title: 'Settings…', mac: ['meta+comma'], win: ['ctrl+alt+s'] }]),
  ...inCategory('Help', [{ id: 'help.keymap', title: 'Keyboard Shortcuts' }]),
];

export type GlobalActionId = (typeof GLOBAL_ACTIONS)[number]['id'];

/** Those without a command of the component run Tarvik's own, named "tarvik." and the id. */
export const EDITOR_ACTIONS: readonly ActionDefinition[] = inCategory('Editor', [
  { id: 'editor.find', title: 'Find', mac: ['meta+f'], win: ['ctrl+f'] },
  { id: 'editor.replace', title: 'Replace', mac: ['meta+r'], win: ['ctrl+r'] },
  { id: 'editor.findNext', title: 'Find Next', mac: ['meta+g'], win: ['f3'] },
  { id: 'editor.findPrevious', title: 'Find Previous', mac: ['shift+meta+g'], win: ['shift+f3'] },
  { id: 'editor.gotoLine', title: 'Go to Line/Column', mac: ['meta+l'], win: ['ctrl+g'] },
  {
    id: 'editor.duplicate',
    title: 'Duplicate Line or Selection',
    mac: ['meta+d'],
    win: ['ctrl+d'],
    editorCommand: 'editor.action.duplicateSelection',
  },
  {
    id: 'editor.deleteLine',
    title: 'Delete Line',
    mac: ['meta+backspace'],
    win: ['ctrl+y'],
    editorCommand: 'editor.action.deleteLines',
  },
  {
    id: 'editor.comment',
    title: 'Comment with Line Comment',
    mac: ['meta+slash'],
    win: ['ctrl+slash'],
    editorCommand: 'editor.action.commentLine',
  },
  {
    id: 'editor.blockComment',
    title: 'Comment with Block Comment',
    mac: ['alt+meta+slash'],
    win: ['ctrl+shift+slash'],
    editorCommand: 'editor.action.blockComment',
  },
  {
    id: 'editor.reformat',
    title: 'Reformat Code',
    mac: ['alt+meta+l'],
    win: ['ctrl+alt+l'],
    editorCommand: 'editor.action.formatDocument',
  },
  {
    id: 'editor.declaration',
    title: 'Go to Definition',
    mac: ['meta+b'],
    win: ['ctrl+b'],
    editorCommand: 'editor.action.revealDefinition',
    note: 'Where a language server is running, and for TypeScript, JSON, CSS and HTML without one.',
  },
  {
    id: 'editor.implementation',
    title: 'Go to Implementation',
    mac: ['alt+meta+b'],
    win: ['ctrl+alt+b'],
    editorCommand: 'editor.action.goToImplementation',
  },
  {
    id: 'editor.usages',
    title: 'Find Usages',
    mac: ['alt+f7'],
    win: ['alt+f7'],
    editorCommand: 'editor.action.goToReferences',
  },
  {
    id: 'editor.rename',
    title: 'Rename',
    mac: ['shift+f6'],
    win: ['shift+f6'],
    editorCommand: 'editor.action.rename',
  },
  {
    id: 'editor.extendSelection',
    title: 'Extend Selection',
    mac: ['alt+up'],
    win: ['ctrl+w'],
    editorCommand: 'editor.action.smartSelect.expand',
  },
  {
    id: 'editor.shrinkSelection',
    title: 'Shrink Selection',
    mac: ['alt+down'],
    win: ['ctrl+shift+w'],
    editorCommand: 'editor.action.smartSelect.shrink',
  },
  {
    id: 'editor.moveLineUp',
    title: 'Move Line Up',
    mac: ['alt+shift+up'],
    win: ['ctrl+shift+up'],
    editorCommand: 'editor.action.moveLinesUpAction',
  },
  {
    id: 'editor.moveLineDown',
    title: 'Move Line Down',
    mac: ['alt+shift+down'],
    win: ['ctrl+shift+down'],
    editorCommand: 'editor.action.moveLinesDownAction',
  },
  {
    id: 'editor.completion',
    title: 'Basic Completion',
    mac: ['ctrl+space'],
    win: ['ctrl+space'],
    editorCommand: 'editor.action.triggerSuggest',
  },
  {
    id: 'editor.parameterInfo',
    title: 'Parameter Info',
    mac: ['meta+p'],
    win: ['ctrl+p'],
    editorCommand: 'editor.action.triggerParameterHints',
  },
  {
    id: 'editor.quickDoc',
    title: 'Quick Documentation',
    mac: ['f1'],
    win: ['ctrl+q'],
    editorCommand: 'editor.action.showHover',
  },
  {
    id: 'editor.toggleCase',
    title: 'Toggle Case',
    mac: ['shift+meta+u'],
    win: ['ctrl+shift+u'],
    editorCommand: 'editor.action.transformToUppercase',
    note: 'The code editor has no single case toggle: this upper-cases the selection.',
  },
]);

/** These need more than an editor yet: no keys, no row in the lists. */
export const PAUSED_EDITOR_ACTIONS: ReadonlySet<string> = new Set([
  'editor.declaration',
  'editor.implementation',
  'editor.usages',
]);

/** The project tree takes these keys itself; they are listed to be looked up. */
export const TREE_ACTIONS: readonly ActionDefinition[] = inCategory('Project View', [
  { id: 'tree.open', title: 'Jump to Source', mac: ['enter', 'f4'], win: ['enter', 'f4'] },
  { id: 'tree.rename', title: 'Rename…', mac: ['shift+f6'], win: ['shift+f6'] },
  { id: 'tree.delete', title: 'Delete…', mac: ['meta+backspace'], win: ['delete'] },
  { id: 'tree.expand', title: 'Expand / Collapse', mac: ['right', 'left'], win: ['right', 'left'] },
]);

/** So do the terminals. */
export const TERMINAL_ACTIONS = inCategory('Terminal', [
  {
    id: 'terminal.copy',
    title: 'Copy Selection',
    mac: ['meta+c'],
    win: ['ctrl+shift+c'],
    note: `With nothing selected the chord goes to the shell, so ${keys('ctrl+c')} still interrupts.`,
  },
  { id: 'terminal.paste', title: 'Paste', mac: ['meta+v'], win: ['ctrl+shift+v'] },
  { id: 'terminal.find', title: 'Find in Terminal', mac: ['meta+f'], win: ['ctrl+alt+f'] },
  {
    id: 'terminal.selectAll',
    title: 'Select Whole Buffer',
    mac: ['meta+a'],
    note: 'Windows and Linux use Ctrl+Shift+Home and Ctrl+Shift+End: Ctrl+Shift+A is Find Action.',
  },
  {
    id: 'terminal.selectChar',
    title: 'Extend Selection by Character',
    mac: ['shift+left', 'shift+right'],
    win: ['shift+left', 'shift+right'],
  },
  {
    id: 'terminal.selectLine',
    title: 'Extend Selection by Line',
    mac: ['shift+up', 'shift+down'],
    win: ['shift+up', 'shift+down'],
  },
  {
    id: 'terminal.selectWord',
    title: 'Extend Selection by Word',
    mac: ['alt+shift+left', 'alt+shift+right'],
    win: ['ctrl+shift+left', 'ctrl+shift+right'],
  },
  {
    id: 'terminal.selectToLineEnd',
    title: 'Extend Selection to Line Start / End',
    mac: ['shift+home', 'shift+end'],
    win: ['shift+home', 'shift+end'],
  },
  {
    id: 'terminal.selectToBufferEnd',
    title: 'Extend Selection to Buffer Start / End',
    mac: ['shift+meta+up', 'shift+meta+down'],
    win: ['ctrl+shift+home', 'ctrl+shift+end'],
  },
  {
    id: 'terminal.clearSelection',
    title: 'Clear the Selection',
    mac: ['escape'],
    win: ['escape'],
    note: 'Only while something is selected; otherwise Escape belongs to the shell.',
  },
]).map((action) => ({ ...action, tarvikSpecific: true }));

/** Found in the palette alone. */
export const PALETTE_ACTIONS = [
  ...inCategory('Workspace', [
    { id: 'workspace.rescan', title: 'Rescan Workspace' },
    { id: 'workspace.detect', title: 'Re-detect Toolchains' },
  ]),
  ...inCategory('Help', [{ id: 'help.tour', title: 'Show Tour' }]),
  ...inCategory('Workspace', [{ id: 'workspace.showTasks', title: 'Show Tasks' }]),
  ...inCategory('Panes', [{ id: 'pane.grid', title: 'Arrange Panes in a Grid' }]),
  ...inCategory('File', [
    { id: 'file.toggleAutoSave', title: 'Toggle Autosave' },
    { id: 'file.paste', title: 'Paste Files into Project' },
  ]),
  ...inCategory('Workspace', [{ id: 'device.mirror', title: 'Mirror Device Screen' }]),
  ...inCategory('Panes', [
    { id: 'terminal.new', title: 'New Terminal' },
    { id: 'terminal.splitRight', title: 'Split Terminal Right' },
    { id: 'terminal.splitDown', title: 'Split Terminal Down' },
  ]),
  ...inCategory('Version Control', [
    { id: 'vcs.fetch', title: 'Fetch' },
    { id: 'vcs.pulls', title: 'Show Pull Requests' },
  ]),
  // The menus of a program, which no menu bar shows here. Their keys are the browser's.
  ...inCategory('Window', [
    { id: 'menu.reload', title: 'Reload Window' },
    { id: 'menu.fullScreen', title: 'Toggle Full Screen', win: ['f11'] },
    { id: 'menu.zoomIn', title: 'Zoom In', mac: ['meta+equals'], win: ['ctrl+equals'] },
    { id: 'menu.zoomOut', title: 'Zoom Out', mac: ['meta+minus'], win: ['ctrl+minus'] },
    { id: 'menu.zoomReset', title: 'Reset Zoom', mac: ['meta+0'], win: ['ctrl+0'] },
    { id: 'menu.developerTools', title: 'Developer Tools', mac: ['meta+alt+i'], win: ['ctrl+shift+i'] },
    { id: 'menu.minimize', title: 'Minimize Window' },
    { id: 'menu.close', title: 'Close Window' },
  ]),
  ...inCategory('Help', [{ id: 'menu.projectPage', title: 'Tarvik on GitHub' }]),
];

export type TerminalActionId = (typeof TERMINAL_ACTIONS)[number]['id'];
export type PaletteActionId = (typeof PALETTE_ACTIONS)[number]['id'];
