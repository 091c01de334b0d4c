import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import { folderOf } from '../files/paths.ts';
import { platform } from '../platform.ts';
import { app } from '../state/app.ts';
import type { TreeRow } from '../state/tree.svelte.ts';

const isMac = platform === 'mac';
const withCommand = (letter: string) => (isMac ? `⌘${letter}` : `Ctrl+${letter}`);

/** What a right-click offers, on an entry of the tree or on the empty ground under it. */
export function treeMenu(row: TreeRow | null): ContextMenuItem[] {
  const directory = row ? (row.isDirectory ? row.path : folderOf(row.path)) : (app.workspace?.rootPath ?? '');
  const create: ContextMenuItem[] = [
    { label: 'New File…', run: () => app.beginCreate(false, directory) },
    { label: 'New Folder…', run: () => app.beginCreate(true, directory) },
  ];
  const paste = { label: 'Paste', shortcut: withCommand('V'), run: () => app.pasteFiles(directory) };
  if (!row) return [...create, { ...paste, separatorBefore: true }];

  const { path, isDirectory } = row;
  return [
    ...create,
    { label: 'Cut', shortcut: withCommand('X'), separatorBefore: true, run: () => app.cutFiles([path]) },
    { label: 'Copy', shortcut: withCommand('C'), run: () => app.copyFiles([path]) },
    paste,
    { label: 'Duplicate', shortcut: withCommand('D'), run: () => app.duplicate(path) },
    {
      label: isDirectory ? 'Expand' : 'Open',
      shortcut: 'F4',
      separatorBefore: true,
      run: () => app.activateSelection(),
    },
    { label: isMac ? 'Reveal in Finder' : 'Show in Explorer', run: () => tarvik.files.reveal(path) },
    { label: 'Copy Path', separatorBefore: true, run: () => app.copyPath(path, false) },
    { label: 'Copy Relative Path', run: () => app.copyPath(path, true) },
    { label: 'Rename…', shortcut: '⇧F6', separatorBefore: true, run: () => app.beginRename(path) },
    {
      label: 'Delete…',
      shortcut: isMac ? '⌘⌫' : 'Del',
      danger: true,
      run: () => app.confirmTrash(path, isDirectory),
    },
  ];
}
