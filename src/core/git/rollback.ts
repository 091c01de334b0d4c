import type { Outcome } from '../../shared/outcome.ts';
import { LITERAL, pathArguments, PATHS_FROM_INPUT, pathsInput } from './arguments.ts';
import { inTheWay } from './in-the-way.ts';
import { NO_REVISION, type Repository } from './repository.ts';
import { withOldNames } from './staged-paths.ts';
import { resetInIndex } from './unstage.ts';

/**
 * Puts files back to the last commit's version, in the index and on disk. One that the commit does not hold only
 * leaves the index: git would delete it, and nobody has another copy.
 */
export async function rollback(repository: Repository, absolutePaths: string[]): Promise<Outcome> {
  const names = await withOldNames(repository, pathArguments(repository.root, absolutePaths));
  const held = await committedKinds(repository);
  const committed = names.filter((name) => held.has(name));
  const blocked = await inTheWay(
    repository,
    committed.filter((name) => held.get(name) === 'blob'),
  );
  if (blocked) return blocked;

  if (committed.length < names.length) {
    const outcome = await resetInIndex(
      repository,
      names.filter((name) => !held.has(name)),
    );
    if (!outcome.ok || committed.length === 0) return outcome;
  }
  return repository.change([LITERAL, 'restore', '--source=HEAD', '--staged', '--worktree', ...PATHS_FROM_INPUT], {
    input: pathsInput(committed),
  });
}

/** What the last commit holds: a "blob" for a file, a "commit" for the folder of a submodule. */
async function committedKinds(repository: Repository): Promise<Map<string, string>> {
  const entries = await repository.readList(['ls-tree', '-r', '-z', 'HEAD'], { none: NO_REVISION });
  return new Map(
    entries.map((entry) => {
      const tab = entry.indexOf('\t');
      return [entry.slice(tab + 1), entry.slice(0, tab).split(' ')[1]!];
    }),
  );
}
