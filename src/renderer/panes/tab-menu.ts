import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import { liesInFile } from '../editor/documents.ts';
import { actionShortcut } from '../keymap/keymap.svelte.ts';
import { app } from '../state/app.ts';
import { isPinned, itemsBeside, type PaneGroup, type PaneItem } from './layout-tree.ts';

/** What a right-click on a tab offers, as things stand now. */
export function tabMenu(group: PaneGroup, item: PaneItem): ContextMenuItem[] {
  const { id } = item;
  const pinned = isPinned(group, id);
  const menu: ContextMenuItem[] = [
    { label: 'Close', shortcut: actionShortcut('file.close'), run: () => app.tabs.requestCloseItem(group.id, id) },
  ];
  const closable = (side: 'left' | 'right') => itemsBeside(group, id, side).some((other) => !other.pinned);

  if (group.items.length > 1) {
    menu.push({ label: 'Close Others', run: () => app.tabs.closeOtherTabs(id, group.id) });
    if (closable('left')) {
      menu.push({ label: 'Close Tabs to the Left', run: () => app.tabs.closeTabsToSide(id, 'left', group.id) });
    }
    if (closable('right')) {
      menu.push({ label: 'Close Tabs to the Right', run: () => app.tabs.closeTabsToSide(id, 'right', group.id) });
    }
    menu.push({ label: 'Close All', run: () => app.tabs.closeAllTabs(group.id) });
  }
  menu.push(
    { label: pinned ? 'Unpin Tab' : 'Pin Tab', separatorBefore: true, run: () => app.panes.togglePin(group.id, id) },
    {
      label: 'Split Right',
      shortcut: actionShortcut('pane.splitRight'),
      separatorBefore: true,
      run: () => app.panes.splitPane('right', group.id),
    },
    {
      label: 'Split Down',
      shortcut: actionShortcut('pane.splitDown'),
      run: () => app.panes.splitPane('bottom', group.id),
    },
  );
  if (app.panes.isSplit) menu.push({ label: 'Close Pane', run: () => app.tabs.closePane(group.id) });

  if (item.kind === 'terminal') {
    menu.push({
      label: 'Split with a New Terminal',
      separatorBefore: true,
      run: () => app.terminals.splitTerminal('right', group.id),
    });
    return menu;
  }
  const tab = app.documents.tabs.find((tab) => tab.id === id);
  if (!tab || !liesInFile(tab)) return menu;
  const { path } = tab;
  const place = app.diffs.placeOf(tab);
  if (app.commit.rollbackable([path]).length > 0) {
    menu.push({
      label: 'Rollback…',
      shortcut: app.commit.isSelection([path]) ? actionShortcut('vcs.rollback') : undefined,
      separatorBefore: true,
      danger: true,
      run: () => app.commit.rollback([path]),
    });
  }
  menu.push(
    { label: 'Copy Path', separatorBefore: true, run: () => app.folder.copyPath(place, false) },
    { label: 'Copy Relative Path', run: () => app.folder.copyPath(place, true) },
    {
      label: 'Select in Project',
      shortcut: actionShortcut('window.selectOpenedFile'),
      separatorBefore: true,
      run: () => app.tree.revealActiveFile(),
    },
    {
      label: tarvik.platform === 'darwin' ? 'Reveal in Finder' : 'Show in Explorer',
      run: () => tarvik.files.reveal(place),
    },
  );
  return menu;
}
