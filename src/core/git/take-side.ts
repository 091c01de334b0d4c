import { unlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import { pathArgument } from './arguments.ts';
import { SUBMODULE } from './file-versions.ts';
import { restoreEntries } from './index-entries.ts';
import type { Repository } from './repository.ts';
import { inTheWay, writeFromIndex } from './rollback.ts';

/**
 * Settles a conflict with the whole version of one side, in the index and on disk: 2 is ours, 3 theirs. `versions` are
 * those that somebody chose between; a rebase may stop at the same file again with others.
 */
export async function takeSide(
  repository: Repository,
  path: string,
  stage: 2 | 3,
  versions: string[],
): Promise<Outcome> {
  const name = pathArgument(repository.root, path);
  const chosen = versions.find((version) => version.endsWith(` ${stage}`));
  const isSubmodule = chosen?.startsWith(SUBMODULE) ?? false;
  const blocked = chosen && !isSubmodule ? await inTheWay(repository, [name]) : null;
  if (blocked) return blocked;

  const settled = chosen ? [`${chosen.slice(0, -1)}0`] : [];
  const outcome = await restoreEntries(repository, [{ path: name, versions }], [{ path: name, versions: settled }]);
  if (!outcome.ok) return outcome;
  if (isSubmodule) return moveSubmodule(repository, name);
  if (chosen) return writeFromIndex(repository, [name]);
  // A folder stays: it is a repository of its own, or has taken the name since.
  await unlink(join(repository.root, name)).catch(() => {});
  return outcome;
}

/** Git says that a submodule has changed as long as its folder stands on another commit. */
async function moveSubmodule(repository: Repository, name: string): Promise<Outcome> {
  const moved = await repository.change(['submodule', '--quiet', 'update', '--checkout', '--no-fetch', '--', name]);
  return moved.ok ? moved : { ok: false, error: `${name} is settled, but stays on its commit: ${moved.error}` };
}
