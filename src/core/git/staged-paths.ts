import type { Repository } from './repository.ts';

/** The names with the old ones of staged renames: callers know a renamed file by its new name only. */
export async function withOldNames(repository: Repository, names: string[]): Promise<string[]> {
  const renames = await repository.readList([
    'diff',
    '--cached',
    '--name-status',
    '--find-renames',
    '--diff-filter=R',
    '--no-relative',
    '-z',
  ]);
  const asked = new Set(names);
  const all = [...names];
  for (let at = 0; at < renames.length; at += 3) if (asked.has(renames[at + 2]!)) all.push(renames[at + 1]!);
  return all;
}
