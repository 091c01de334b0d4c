import type { Outcome } from '../../shared/outcome.ts';
import { NO_REVISION, type Repository } from './repository.ts';

export type CommittedFile = { mode: string; blob: string };

/** Every file of the last commit by its path; none before the first one. */
export async function committedFiles(repository: Repository): Promise<Map<string, CommittedFile>> {
  const entries = await repository.readList(['ls-tree', '-r', '-z', 'HEAD'], { none: NO_REVISION });
  return new Map(
    entries.map((entry) => {
      const tab = entry.indexOf('\t');
      const [mode, , blob] = entry.slice(0, tab).split(' ') as [string, string, string];
      return [entry.slice(tab + 1), { mode, blob }];
    }),
  );
}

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

/**
 * Gives the index the last commit's versions, and takes out what the commit does not hold. `git reset` does this too,
 * but compares every name given with every file.
 */
export function restoreIndex(
  repository: Repository,
  names: string[],
  committed: Map<string, CommittedFile>,
): Promise<Outcome> {
  // As long as this repository's hashes are.
  const [any] = committed.values();
  const nothing: CommittedFile = { mode: '0', blob: '0'.repeat(any?.blob.length ?? 40) };
  const entries = names.map((name) => {
    const { mode, blob } = committed.get(name) ?? nothing;
    return `${mode} ${blob}\t${name}\0`;
  });
  return repository.change(['update-index', '-z', '--index-info'], { input: entries.join('') });
}
