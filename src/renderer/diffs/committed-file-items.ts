import type { CommitFile } from '../../shared/git.ts';
import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import { keys } from '../keymap/keys.ts';
import { app } from '../state/app.ts';

/** The menu of a file that a commit changed. */
export function committedFileItems(hash: string, { path, status }: CommitFile): ContextMenuItem[] {
  const items: ContextMenuItem[] = [{ label: 'Show Diff', run: () => app.diffs.openCommitDiff(hash, path) }];
  if (status === 'deleted') return items;
  return [...items, { label: 'Jump to Source', shortcut: keys('f4'), run: () => app.diffs.jumpToSource(path) }];
}
