import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import { folderOf } from '../files/paths.ts';
import { keys } from '../keymap/keys.ts';
import { platform } from '../platform.ts';
import { app } from '../state/app.ts';
import type { TreeRow } from './tree.svelte.ts';

const isMac = platform === 'mac';

/** What a right-click offers, on an entry of the tree or on the empty ground under it. */
export function treeMenu(row: TreeRow | null): ContextMenuItem[] {
  const directory = row ? (row.isDirectory ? row.path : folderOf(row.path)) : (app.folder.workspace?.rootPath ?? '');
  const create: ContextMenuItem[] = [
    { label: 'New File…', run: () => app.files.beginCreate(false, directory) },
    { label: 'New Folder…', run: () => app.files.beginCreate(true, directory) },
  ];
  const paste = { label: 'Paste', shortcut: keys('mod+v'), run: () => app.files.pasteFiles(directory) };
  if (!row) return [...create, { ...paste, separatorBefore: true }];

  const { path, isDirectory } = row;
  return [
    ...create,
    { label: 'Cut', shortcut: keys('mod+x'), separatorBefore: true, run: () => app.files.cutFiles([path]) },
    { label: 'Copy', shortcut: keys('mod+c'), run: () => app.files.copyFiles([path]) },
    paste,
    { label: 'Duplicate', shortcut: keys('mod+d'), run: () => app.files.duplicate(path) },
    {
      label: isDirectory ? 'Expand' : 'Open',
      shortcut: keys('f4'),
      separatorBefore: true,
      run: () => app.tree.activateSelection(),
    },
    { label: isMac ? 'Reveal in Finder' : 'Show in Explorer', run: () => tarvik.files.reveal(path) },
    { label: 'Copy Path', separatorBefore: true, run: () => app.folder.copyPath(path, false) },
    { label: 'Copy Relative Path', run: () => app.folder.copyPath(path, true) },
    { label: 'Rename…', shortcut: keys('shift+f6'), separatorBefore: true, run: () => app.files.beginRename(path) },
    {
      label: 'Delete…',
      shortcut: keys(isMac ? 'mod+backspace' : 'delete'),
      danger: true,
      run: () => app.files.confirmTrash(path, isDirectory),
    },
  ];
}
