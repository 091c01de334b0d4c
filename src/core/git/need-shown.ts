import type { Outcome } from '../../shared/outcome.ts';
import { needBranch } from './current-branch.ts';
import type { Repository } from './repository.ts';

/** Refuses a commit to another branch than was shown, or with files that an agent has staged since. */
export async function needShown(
  repository: Repository,
  branch: string | null,
  staged: string[] | null,
): Promise<Outcome> {
  await needBranch(repository, branch);
  if (!staged) return { ok: true };
  const known = new Set(staged);
  const names = await repository.readNames(['diff', '--cached', '--name-only', '--no-renames', '-z']);
  const [unseen, ...more] = names.filter((name) => !known.has(name));
  if (unseen === undefined) return { ok: true };
  const all = more.length > 0 ? `${unseen} and ${more.length} more have` : `${unseen} has`;
  return { ok: false, error: `${all} been staged meanwhile, and would go along. Nothing was committed.` };
}
