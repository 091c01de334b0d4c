import { rmdir } from 'node:fs/promises';
import { dirname, sep } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import type { Repository } from '../git/repository.ts';
import { checkWorktree, countInSubmodules, worktreeAt } from './check.ts';
import { listCheckouts } from './checkouts.ts';
import { defaultRoot } from './default-root.ts';

/**
 * Deletes a worktree's folder and git's record of it, never its branch. Without force only when nothing would be lost
 * now; with it, a lock is no obstacle either: the developer has been asked.
 */
export async function discardWorktree(repository: Repository, path: string, force: boolean): Promise<Outcome> {
  const checkout = await worktreeAt(repository, path);
  const remove = (...options: string[]) => repository.change(['worktree', 'remove', ...options, path]);
  // git looks into no ignored folder, and another worktree may lie there.
  if (force !== true && !checkout.main && (await checkWorktree(repository, path)).changed > 0)
    return { ok: false, error: `fatal: '${path}' contains modified or untracked files, use --force to delete it` };
  let outcome = await remove(...(force === true ? ['--force', '--force'] : []));
  // git removes no worktree with submodules unless forced, however clean it is.
  if (!outcome.ok && /submodules/.test(outcome.error) && (await countInSubmodules(checkout)) === 0)
    outcome = await remove('--force');
  if (!outcome.ok) return outcome;

  const main = (await listCheckouts(repository))[0]?.path ?? repository.root;
  const suffix = `${sep}${checkout.branch}`;
  const root = path.endsWith(suffix) ? path.slice(0, -suffix.length) : defaultRoot(main);
  await removeEmptyAbove(path, root);
  return { ok: true };
}

/** "feat/login" has made a folder "feat", which goes with the last worktree in it. */
async function removeEmptyAbove(path: string, root: string): Promise<void> {
  for (let folder = dirname(path); folder.startsWith(root + sep); folder = dirname(folder))
    if (
      !(await rmdir(folder).then(
        () => true,
        () => false,
      ))
    )
      return;
}
