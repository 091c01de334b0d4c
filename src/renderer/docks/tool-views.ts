/** The tool windows by name: what they are called, and the buttons in their heads. */
import type { IconName } from '../components/icons.ts';
import type { Tone } from '../components/tones.ts';
import { logActions } from '../consoles/log-view.svelte.ts';
import { app } from '../state/app.ts';
import type { SideView } from './docks.svelte.ts';
import type { BottomView } from '../panes/section.ts';

export const bottomTitles: Record<BottomView, string> = { run: 'Ledgra', proxy: 'Proxy', find: 'Find', git: 'Git' };

const sideTitles: Record<SideView, string> = {
  worktrees: 'Workspaces',
  tasks: 'Tasks',
  pulls: 'Pull Requests',
  files: 'Project',
  commit: 'Commit',
  history: 'History',
  notes: 'Notes',
};

/** The same view lists the projects, and the chats while one is in front. */
export function sideTitle(view: SideView): string {
  return view === 'worktrees' && app.panes.activeChatId !== null ? 'Chats' : sideTitles[view];
}

export type HeadAction = {
  icon: IconName;
  label: string;
  run: () => unknown;
  pressed?: boolean;
  disabled?: boolean;
  tone?: Tone;
};

export function headActions(view: SideView): HeadAction[] {
  switch (view) {
    case 'files':
      return [
        { icon: 'plus', label: 'New File', run: () => app.files.beginCreate(false) },
        { icon: 'project', label: 'Select Opened File', run: () => app.tree.revealActiveFile() },
        { icon: 'collapse', label: 'Collapse All', run: () => app.tree.collapseAll() },
      ];
    case 'tasks':
      return [{ icon: 'refresh', label: 'Reload tasks', run: () => app.tasks.refreshTasks() }];
    case 'commit':
      return [{ icon: 'refresh', label: 'Refresh status', run: () => app.git.refreshGit() }];
    case 'history':
      return [{ icon: 'clear', label: 'Clear history', run: () => app.history.clear() }];
    case 'worktrees': {
      if (app.panes.activeChatId !== null) return [];
      const refresh = () => Promise.all([app.worktrees.refreshWorktrees(), app.worktrees.refreshOtherWorkspaces()]);
      return [
        {
          icon: 'settings',
          label: 'Worktree settings',
          run: () => app.worktrees.toggleSettings(),
          pressed: app.worktrees.settingsOpen,
          disabled: !app.git.git?.isRepository,
        },
        { icon: 'refresh', label: 'Refresh worktrees', run: refresh },
      ];
    }
    case 'pulls':
    case 'notes':
      return [];
  }
}

export function bottomActions(view: BottomView): HeadAction[] {
  switch (view) {
    case 'run':
      return logActions();
    case 'find':
      return [{ icon: 'refresh', label: 'Search again', run: () => app.search.runFind(true) }];
    case 'git':
      return [
        {
          icon: 'graph',
          label: app.log.logAll ? 'Show the current branch only' : 'Show all branches',
          pressed: app.log.logAll,
          run: () => app.log.setLogAll(!app.log.logAll),
        },
        { icon: 'refresh', label: 'Refresh log', run: () => app.log.refreshLog() },
      ];
    case 'proxy':
      return [];
  }
}
