/** The developer's own marks on worktrees: a shape in a colour. */
import { isRecord } from '../state/storage.ts';
import { textsOnce } from './row-order.ts';

export const WORKTREE_MARK_KEY = 'tarvik.worktrees.mark';
export const KEEP_AWAKE_KEY = 'tarvik.worktrees.awake';

export const MARK_SHAPES = ['circle', 'square', 'diamond', 'triangle'] as const;
export const MARK_COLORS = ['red', 'yellow', 'green', 'blue', 'purple', 'grey'] as const;
export type MarkStyle = { shape: (typeof MARK_SHAPES)[number]; color: (typeof MARK_COLORS)[number] };

/** The mark that a value names; null for any other. */
export function markOf(value: unknown): MarkStyle | null {
  if (!isRecord(value)) return null;
  const shape = MARK_SHAPES.find((known) => known === value.shape);
  const color = MARK_COLORS.find((known) => known === value.color);
  return shape && color ? { shape, color } : null;
}

export function readMarks(stored: unknown): Record<string, MarkStyle> {
  const entries = Object.entries(isRecord(stored) ? stored : {});
  return Object.fromEntries(
    entries.flatMap(([path, value]) => {
      const mark = markOf(value);
      return mark ? [[path, mark]] : [];
    }),
  );
}

/** The checkouts whose agents keep the computer awake. */
export const readKeptAwake = (stored: unknown): string[] => (Array.isArray(stored) ? textsOnce(stored) : []);
