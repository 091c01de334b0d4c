import type { Outcome } from '../../shared/outcome.ts';
import { LITERAL, pathArguments, PATHS_FROM_INPUT, pathsInput } from './arguments.ts';
import { inTheWay } from './in-the-way.ts';
import type { Repository } from './repository.ts';

/** Gives working files the version of the index. */
export async function discard(repository: Repository, paths: string[]): Promise<Outcome> {
  const names = pathArguments(repository.root, paths);
  const blocked = await inTheWay(repository, names);
  if (blocked) return blocked;
  return repository.change([LITERAL, 'restore', ...PATHS_FROM_INPUT], { input: pathsInput(names) });
}
