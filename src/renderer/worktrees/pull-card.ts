/** What the card of a branch's pull request says, and where it stands. */
import type { IconName } from '../components/icons.ts';
import type { BranchPull } from '../../shared/github.ts';

const GAP = 6;
const EDGE = 8;

export const PULL_ICON = {
  open: 'pull-open',
  draft: 'pull-draft',
  merged: 'pull-merged',
  closed: 'pull-closed',
} as const satisfies Record<BranchPull['state'], IconName>;
export const PULL_SAID = { open: 'Open', draft: 'Draft', merged: 'Merged', closed: 'Closed' } as const;
const REVIEW = { approved: 'Approved', changes: 'Changes requested', waiting: 'Needs review' } as const;
const CHECKS = { passing: 'Checks pass', failing: 'Checks fail', running: 'Checks running' } as const;

export const pullStatus = ({ conflicts, review, checks }: BranchPull): string =>
  [conflicts && 'Has conflicts', review && REVIEW[review], checks && CHECKS[checks]].filter(Boolean).join(', ');

export const lineCount = (count: number): string => count.toLocaleString('en-US');

type Box = { left: number; top: number; right: number; bottom: number };
type Size = { width: number; height: number };

/** Above the mark when there is room, else below it; its right edge under the mark's, inside the window. */
export function placePullPopover(mark: Box, card: Size, view: Size): { left: number; top: number } {
  const above = mark.top - GAP - card.height;
  const top = above >= EDGE ? above : Math.min(mark.bottom + GAP, view.height - EDGE - card.height);
  const left = Math.min(Math.max(EDGE, mark.right - card.width), Math.max(EDGE, view.width - EDGE - card.width));
  return { left, top: Math.max(top, EDGE) };
}
