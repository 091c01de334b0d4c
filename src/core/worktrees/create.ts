import { lstat, rmdir } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import type { NativeWorktreeRow } from '../../shared/worktrees.ts';
import { realPath } from '../files/roots.ts';
import { BadArgument, branchArgument, refArgument } from '../git/arguments.ts';
import { needPrograms } from '../git/repository-programs.ts';
import type { Repository } from '../git/repository.ts';
import { revParse } from '../git/revisions.ts';
import { trackingOption } from '../git/tracking.ts';
import { listCheckouts } from './checkouts.ts';
import { rowOf } from './rows.ts';

/** Makes a checkout of `branch` at `rootFolder`/<branch>. A refusal leaves no folder, record or branch behind. */
export async function createWorktree(
  repository: Repository,
  rootFolder: string,
  branch: string,
  create: boolean,
  startPoint?: string,
): Promise<Outcome<{ worktree: NativeWorktreeRow }>> {
  if (typeof rootFolder !== 'string' || !isAbsolute(rootFolder)) throw new BadArgument('Worktrees need a folder.');
  const name = branchArgument(branch);
  const start = startPoint == null || startPoint === '' ? undefined : refArgument(startPoint);
  // git lists what it makes under its real path.
  const path = join(realPath(rootFolder), name);
  // git would fill an empty folder that somebody has made.
  if (await exists(path)) return { ok: false, error: `fatal: '${path}' already exists` };

  await needPrograms(repository);
  // Its folder may only be out of reach, on a disk that comes back.
  const hadRecord = (await listCheckouts(repository)).some((checkout) => checkout.path === path);
  const missing = await missingAbove(path);
  const hadBranch = (await revParse(repository, `refs/heads/${name}`)) !== null;
  const args =
    create === true
      ? [await trackingOption(repository, name, start), '-b', name, path, ...(start === undefined ? [] : [start])]
      : [path, name];
  const outcome = await repository.change(['worktree', 'add', ...args]);
  if (outcome.ok) {
    const made = (await listCheckouts(repository)).find((checkout) => checkout.path === path);
    if (made) return { ok: true, worktree: await rowOf(made, false) };
  }

  // Somebody else may have made the branch, or the worktree, a moment ago: theirs stay.
  const taken = outcome.ok ? '' : (/^fatal: .* already exists$/m.exec(outcome.error)?.[0] ?? '');
  // A hook that fails after the checkout leaves all of it, a start point that is missing only the branch.
  if (!hadRecord && !taken) await repository.change(['worktree', 'remove', '--force', '--force', path]);
  if (!hadBranch && !taken.startsWith('fatal: a branch ')) await repository.change(['branch', '-D', '--', name]);
  for (const folder of missing) await rmdir(folder).catch(() => {});
  return { ok: false, error: outcome.ok ? 'Git could not add the worktree.' : outcome.error };
}

const exists = (path: string) =>
  lstat(path).then(
    () => true,
    () => false,
  );

/** The folders that have to be made on the way to `path`, innermost first. */
async function missingAbove(path: string): Promise<string[]> {
  const missing: string[] = [];
  for (let folder = dirname(path); !(await exists(folder)); folder = dirname(folder)) missing.push(folder);
  return missing;
}
