import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ResetMode } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { BadArgument, pathsInput, refArgument } from './arguments.ts';
import { needBranch } from './current-branch.ts';
import { filesInTheWay } from './in-the-way.ts';
import { copyIndex } from './index-lock.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';
import { GitError, saidByGit } from './run-git.ts';
import { submodulesFollow } from './submodules.ts';

const HAS_MOVED: Outcome = { ok: false, error: 'Somebody has committed meanwhile. Nothing was changed.' };
const MODES: readonly unknown[] = ['soft', 'mixed', 'keep', 'hard'] satisfies ResetMode[];

/**
 * A hard reset answers with what it threw away that no commit holds, for `git stash apply`; '' when there was none.
 * @param from where the branch has to stand: whatever somebody has committed on top would be lost
 * @param shown the branch that somebody had before them; refused where another one is checked out
 */
export async function reset(
  repository: Repository,
  mode: ResetMode,
  ref: string,
  from?: string,
  shown?: string,
): Promise<Outcome<{ discarded?: string }>> {
  if (!MODES.includes(mode)) throw new BadArgument(`${JSON.stringify(mode)} is no way to reset.`);
  // git would take a file that was only touched for a changed one.
  if (mode === 'keep') await repository.change(['update-index', '-q', '--refresh']);
  const discarded = mode === 'hard' ? await uncommitted(repository, refArgument(ref)) : undefined;
  const own = (await submodulesFollow(repository)) ? [] : ['--no-recurse-submodules'];
  if (from !== undefined && (await revParse(repository, 'HEAD')) !== from) return HAS_MOVED;
  await needBranch(repository, shown);
  const outcome = await repository.change(['reset', `--${mode}`, ...own, refArgument(ref), '--']);
  // What a hard one has thrown away would be in the way back.
  if (outcome.ok && from !== undefined && mode !== 'hard') {
    const left = await leftBy(repository, ref);
    // Committed in the instant before git began: nobody else could have stopped it.
    if (left !== null && left !== from) {
      const back = await repository.change(['reset', `--${mode}`, ...own, left, '--']);
      return back.ok ? HAS_MOVED : back;
    }
  }
  return outcome.ok && discarded !== undefined ? { ok: true, discarded } : outcome;
}

/** Where the branch stood when it was reset to `ref`; null where git keeps no record of that. */
async function leftBy(repository: Repository, ref: string): Promise<string | null> {
  const past = ['log', '--walk-reflogs', '--no-show-signature', '--format=%H %gs', '--max-count=100', 'HEAD', '--'];
  const moves = (await repository.read(past, { none: /^/ })).split('\n');
  const at = moves.findIndex((move) => move.endsWith(` reset: moving to ${ref}`));
  return at < 0 ? null : moves[at + 1]?.split(' ')[0] || null;
}

/** Keeps the changes of files that git knows, and what stands in the way of those that `ref` brings back. */
async function uncommitted(repository: Repository, ref: string): Promise<string> {
  const covered = (await filesInTheWay(repository, ref)).map(({ path }) => path);
  const inner = covered.find((name) => name.endsWith('/'));
  // No commit of this repository could hold it.
  if (inner) throw new GitError(`A repository has taken the place of ${inner.slice(0, -1)}. Move it away first.`);
  // Of these git knows only the name, and would keep nothing at all.
  const announced = await repository.readNames(['diff', '--name-only', '--no-renames', '--diff-filter=A', '-z']);
  // A clash cannot be kept as one: what stands in the file is.
  const clashing = await repository.readNames(['diff', '--name-only', '--diff-filter=U', '-z']);
  const unknown = [...new Set([...covered, ...announced, ...clashing])];
  const index = join(repository.gitFolder, 'index.tarvik-discarded.lock');
  const env = { GIT_INDEX_FILE: index };
  try {
    await copyIndex(repository, index);
    if (unknown.length > 0) {
      const add = ['update-index', '--add', '--remove', '--replace', '-z', '--stdin'];
      const added = await repository.change(add, { env, input: pathsInput(unknown) });
      if (!added.ok) throw new GitError(added.error);
    }
    const kept = await repository.run(['stash', 'create'], { kind: 'change', env });
    if (kept.code === 0) return kept.stdout.toString().trim();
    const text = saidByGit(kept);
    throw new GitError(`What is not committed could not be kept, so nothing was reset.\n\n${text}`);
  } catch (error) {
    // Before the first file is staged there is no index, and nothing to keep.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
    throw error;
  } finally {
    await rm(index, { force: true });
  }
}
