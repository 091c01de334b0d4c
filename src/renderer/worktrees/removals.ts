import type { BranchPull } from '../../shared/github.ts';
import type { WorktreeCheck, WorktreeRemoval } from '../../shared/worktrees.ts';

/** What a question about a removal is worded from, and whether there is anything to ask. */
export function removalOf(
  { safe, ...check }: WorktreeCheck,
  pull: BranchPull | undefined,
): { removal: WorktreeRemoval; ask: boolean } {
  const openPull = pull && (pull.state === 'open' || pull.state === 'draft') ? pull.number : null;
  const ask = !safe || openPull !== null || check.agents > 0 || check.ignored.length > 0;
  return { removal: { ...check, openPull }, ask };
}

/** Whether more would be lost than the developer has agreed to. */
export function holdsMore(now: WorktreeCheck, agreed: WorktreeCheck): boolean {
  return (
    now.changed > agreed.changed ||
    now.unmergedCommits > agreed.unmergedCommits ||
    now.agents > agreed.agents ||
    now.ignored.some((file) => !agreed.ignored.includes(file)) ||
    (now.locked && !agreed.locked) ||
    (agreed.safe && !now.safe)
  );
}
