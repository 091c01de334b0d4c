import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import { LITERAL, pathArguments, PATHS_FROM_INPUT, pathsInput } from './arguments.ts';
import type { Repository } from './repository.ts';

/** Puts files into the index as they are on disk: changed, new, deleted, or resolved after a conflict. */
export async function stage(repository: Repository, paths: string[]): Promise<Outcome> {
  const names = pathArguments(repository.root, paths);
  const outcome = await add(repository, names);
  if (outcome.ok || !/did not match any files/.test(outcome.error)) return outcome;

  // git refuses the whole list for one file that has vanished meanwhile, and stages nothing.
  const tracked = new Set(await repository.readList(['ls-files', '-z']));
  const onDisk = (name: string) =>
    lstat(join(repository.root, name)).then(
      () => true,
      () => false,
    );
  const there = await Promise.all(names.map(async (name) => tracked.has(name) || (await onDisk(name))));
  const left = names.filter((_, index) => there[index]);
  return left.length > 0 && left.length < names.length ? add(repository, left) : outcome;
}

function add(repository: Repository, names: string[]): Promise<Outcome> {
  return repository.change([LITERAL, 'add', '--all', ...PATHS_FROM_INPUT], { input: pathsInput(names) });
}
