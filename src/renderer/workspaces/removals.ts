import type { BranchPull } from '../../shared/github.ts';
import type { WorktreeCheck, WorktreeRemoval } from '../../shared/worktrees.ts';

/** What a question about a removal is worded from, and whether there is anything to ask. */
export function removalOf(
  { safe, ...check }: WorktreeCheck,
  pull: BranchPull | undefined,
  agents: number,
): { removal: WorktreeRemoval; ask: boolean } {
  const openPull = pull && (pull.state === 'open' || pull.state === 'draft') ? pull.number : null;
  return { removal: { ...check, openPull, agents }, ask: !safe || openPull !== null || agents > 0 };
}

/** Whether more would be lost than the developer has agreed to. */
export function holdsMore(now: WorktreeCheck, agreed: WorktreeCheck): boolean {
  return (
    now.changed > agreed.changed ||
    now.unmergedCommits > agreed.unmergedCommits ||
    (now.locked && !agreed.locked) ||
    (agreed.safe && !now.safe)
  );
}
