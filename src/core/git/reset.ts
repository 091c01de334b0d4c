import { existsSync } from 'node:fs';
import { copyFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ResetMode } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { BadArgument, pathsInput, refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

const MODES: readonly unknown[] = ['soft', 'mixed', 'keep', 'hard'] satisfies ResetMode[];

/** A hard reset answers with what it threw away that no commit holds, for `git stash apply`; '' when there was none. */
export async function reset(
  repository: Repository,
  mode: ResetMode,
  ref: string,
): Promise<Outcome<{ discarded?: string }>> {
  if (!MODES.includes(mode)) throw new BadArgument(`${JSON.stringify(mode)} is no way to reset.`);
  // git would take a file that was only touched for a changed one.
  if (mode === 'keep') await repository.change(['update-index', '-q', '--refresh']);
  const discarded = mode === 'hard' ? await uncommitted(repository, refArgument(ref)) : undefined;
  const outcome = await repository.change(['reset', `--${mode}`, refArgument(ref), '--']);
  return outcome.ok && discarded !== undefined ? { ok: true, discarded } : outcome;
}

/** Keeps the changes of files that git knows, and new files in the place of one that `ref` brings back. */
async function uncommitted(repository: Repository, ref: string): Promise<string> {
  const missing = await repository.readNames(
    ['diff', '--cached', '--name-only', '--no-renames', '--diff-filter=D', '-z', ref, '--'],
    { none: /^/ },
  );
  const covered = missing.filter((path) => existsSync(join(repository.root, path)));
  const index = join(repository.gitFolder, 'index.tarvik-discarded.lock');
  const env = { GIT_INDEX_FILE: index };
  try {
    await copyFile(join(repository.gitFolder, 'index'), index);
    if (covered.length > 0)
      await repository.change(['update-index', '--add', '-z', '--stdin'], { env, input: pathsInput(covered) });
    const kept = await repository.run(['stash', 'create'], { kind: 'change', env });
    // In the middle of a merge git keeps nothing: its conflicts are what is thrown away.
    return kept.code === 0 ? kept.stdout.toString().trim() : '';
  } catch (error) {
    // Before the first file is staged there is no index, and nothing to keep.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
    throw error;
  } finally {
    await rm(index, { force: true });
  }
}
