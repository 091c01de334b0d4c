/** What can be done with a worktree, in the menu of its card. */
import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { app } from '../state/app.ts';
import type { Panel } from './panel.svelte.ts';
import { blockOf, pinnedBlocks, type RowBlock } from './row-order.ts';
import type { OpenProject } from './worktrees.svelte.ts';

const isMac = () => tarvik.platform === 'darwin';
export const computer = () => (isMac() ? 'Mac' : 'Computer');

export function cardMenu(
  row: WorktreeRow,
  { entry }: OpenProject,
  blocks: RowBlock[],
  panel: Panel,
  at: { x: number; y: number },
) {
  const { path } = row;
  const discard = () => app.removals.discard(path);
  if (row.prunable) return [{ label: 'Remove Worktree', danger: true, run: discard }];

  const { arrangement } = app;
  const awake = arrangement.keptAwake.includes(path);
  const index = blockOf(blocks, path);
  const pinned = pinnedBlocks(blocks);
  const move = (label: string, to: number) => ({
    label,
    run: () => arrangement.moveBlock(blocks, entry.repository, index, to),
  });
  const items: (ContextMenuItem | false)[] = [
    { label: 'Rename…', run: () => (panel.renaming = row) },
    row.label !== undefined && { label: 'Show Branch Name', run: () => rename(row, '') },
    { label: arrangement.marks[path] ? 'Change Mark…' : 'Add Mark…', run: () => (panel.markFor = { row, at }) },
    {
      label: awake ? `Let ${computer()} Sleep` : `Keep ${computer()} Awake`,
      run: () => arrangement.setKeptAwake(path, !awake),
    },
    index > pinned && move('Move Up', index - 1),
    index >= pinned && index < blocks.length - 1 && move('Move Down', index + 1),
    row.setupFailed && app.worktrees.isLive(path) && { label: 'Run Setup Again', run: () => setUpAgain(path) },
    { label: 'History…', run: () => (panel.history = { row, anchor: new DOMRect(at.x, at.y, 0, 0) }) },
    {
      label: isMac() ? 'Reveal in Finder' : 'Show in Explorer',
      run: () => tarvik.worktrees.reveal(path),
    },
    !row.main && { label: 'Remove Worktree and Its Folder', separatorBefore: true, danger: true, run: discard },
  ];
  return items.filter((item) => item !== false);
}

/** In the worktree itself, where its output is. */
async function setUpAgain(path: string): Promise<void> {
  await app.moves.goTo(path);
  await app.worktrees.setupWorktree(path);
}

/** An empty name shows the branch again. */
export async function rename(row: WorktreeRow, label: string): Promise<void> {
  const outcome = await tarvik.worktrees.rename(row.path, label);
  if (!outcome.ok) return app.notice.refuse(outcome.error || 'The worktree could not be renamed.');
  await Promise.all([app.worktrees.refreshWorktrees(), app.worktrees.refreshOtherProjects()]);
}
