import type { Outcome } from '../../shared/outcome.ts';
import { pathArguments, pathsInput } from './arguments.ts';
import { FEW, lastVersions, restoreIndex } from './last-commit.ts';
import type { Repository } from './repository.ts';

/** Puts the last commit's version back into the index; the files stay as they are. */
export async function unstage(repository: Repository, paths: string[]): Promise<Outcome> {
  const { names, committed } = await lastVersions(repository, pathArguments(repository.root, paths));
  const outcome = await restoreIndex(repository, names, committed);
  if (!outcome.ok) return outcome;

  // Without the files' dates in the index, every later status would read those files again.
  const held = names.filter((name) => committed.has(name));
  if (held.length > FEW) await repository.change(['update-index', '-q', '--refresh']);
  else if (held.length > 0) {
    const refresh = ['--literal-pathspecs', 'add', '--refresh', '--pathspec-from-file=-', '--pathspec-file-nul'];
    await repository.change(refresh, { input: pathsInput(held) });
  }
  return outcome;
}
