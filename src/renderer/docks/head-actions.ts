/** The buttons in the heads of the tool windows. */
import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import type { IconName } from '../components/icons.ts';
import type { Tone } from '../components/tones.ts';
import { logActions } from '../ledgra/log-view.svelte.ts';
import { proxyActions } from '../proxy/proxy-actions.ts';
import { app } from '../state/app.ts';
import type { ToolView } from './tool-windows.ts';

export type HeadAction = {
  icon: IconName;
  label: string;
  shortcut?: string;
  run?: () => unknown;
  /** What it opens, where it is no single act. */
  menu?: () => ContextMenuItem[];
  /** The same button under another label, so that the keyboard stays on it. */
  key?: string;
  pressed?: boolean;
  disabled?: boolean;
  tone?: Tone;
  /** By which it is known beside its label. */
  class?: string;
};

const actions: Partial<Record<ToolView, () => HeadAction[]>> = {
  worktrees: () => {
    if (app.panes.activeChatId !== null) return [];
    const refresh = () => Promise.all([app.worktrees.refreshWorktrees(), app.worktrees.refreshOtherProjects()]);
    return [
      {
        icon: 'settings',
        label: 'Worktree settings',
        run: () => app.worktrees.toggleSettings(),
        pressed: app.worktrees.settingsOpen,
        disabled: !app.git.here.status?.isRepository,
      },
      { icon: 'refresh', label: 'Refresh worktrees', run: refresh },
    ];
  },
  tasks: () => [{ icon: 'refresh', label: 'Reload tasks', run: () => app.tasks.refreshTasks() }],
  pulls: () => [
    {
      icon: 'refresh',
      label: 'Refresh pull requests',
      disabled: app.github.accounts.length === 0 || app.github.pullsLoading,
      run: () => app.github.refreshPulls(),
    },
  ],
  files: () => [
    { icon: 'plus', label: 'New File', run: () => app.files.beginCreate(false) },
    { icon: 'project', label: 'Select Opened File', run: () => app.tree.revealActiveFile() },
    { icon: 'collapse', label: 'Collapse All', run: () => app.tree.collapseAll() },
  ],
  commit: () => [{ icon: 'refresh', label: 'Refresh status', run: () => app.git.here.refresh() }],
  history: () => [{ icon: 'clear', label: 'Clear history', run: () => app.history.clear() }],
  notes: () => [
    { icon: 'plus', label: 'New note', disabled: app.folder.workspace === null, run: () => app.notes.create() },
  ],
  run: logActions,
  proxy: proxyActions,
  find: () => [{ icon: 'refresh', label: 'Search again', run: () => app.search.runFind(true) }],
  git: () => [
    {
      icon: 'graph',
      label: app.gitLog.logAll ? 'Show the current branch only' : 'Show all branches',
      pressed: app.gitLog.logAll,
      run: () => app.gitLog.setLogAll(!app.gitLog.logAll),
    },
    { icon: 'refresh', label: 'Refresh log', run: () => app.gitLog.refreshLog() },
  ],
};

export const headActions = (view: ToolView): HeadAction[] => actions[view]?.() ?? [];
