/** Worktrees whose pull request was merged are offered for removal, once for each pull request. */
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { isRecord } from '../state/storage.ts';
import type { PullsByRow } from './row-order.ts';

export const MERGED_DISMISSED_KEY = 'tarvik.worktrees.mergedAnswered';

/** By worktree: the number of the pull request that the developer has last answered about. */
export type MergedAnswers = Readonly<Record<string, number>>;

export const readAnswered = (stored: unknown): MergedAnswers =>
  Object.fromEntries(
    Object.entries(isRecord(stored) ? stored : {}).filter((entry): entry is [string, number] =>
      Number.isSafeInteger(entry[1]),
    ),
  );

/** The worktrees whose work is in, and that nobody removes yet. */
export const mergedRows = (rows: WorktreeRow[], pulls: PullsByRow, removing: ReadonlySet<string>): WorktreeRow[] =>
  rows.filter(
    (row) => !row.main && !row.prunable && !removing.has(row.path) && pulls.get(row.path)?.state === 'merged',
  );

/** Those of them that are still to be asked about. */
export const mergedUnanswered = (
  rows: WorktreeRow[],
  pulls: PullsByRow,
  answers: MergedAnswers,
  removing: ReadonlySet<string>,
): string[] =>
  mergedRows(rows, pulls, removing)
    .map(({ path }) => path)
    .filter((path) => answers[path] !== pulls.get(path)!.number);
