/** When a project's pull requests are worth asking for again. */
import { isRecent } from '../../shared/recent.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';

const PULLS_EVERY = 30_000;
/** After a push or a look elsewhere: GitHub may take a moment to know. */
const PULLS_SOONEST = 10_000;

/** What the answer depends on: the branches there are, and what has been pushed of them. */
export type PullsKey = { branches: string; pushed: string };

export function pullsKey(rows: WorktreeRow[]): PullsKey {
  const named = rows.filter((row) => row.branch !== null);
  const branches = [...new Set(named.map((row) => row.branch))].sort();
  const pushed = named.map(({ branch, summary }) => `${branch}\t${summary?.upstream ?? ''}\t${summary?.ahead ?? ''}`);
  return { branches: branches.join('\n'), pushed: pushed.sort().join('\n') };
}

export function pullsDue(
  asked: (PullsKey & { at: number }) | undefined,
  key: PullsKey,
  now: number,
  focusedAt: number,
) {
  if (!asked || asked.branches !== key.branches) return true;
  const changed = asked.pushed !== key.pushed || focusedAt > asked.at;
  return !isRecent(asked.at, changed ? PULLS_SOONEST : PULLS_EVERY, now);
}
