import type { Outcome } from '../../shared/outcome.ts';
import { bytesOf, isText } from '../files/encodings.ts';
import { NO_REVISION, type Repository } from './repository.ts';

type CommittedFile = { mode: string; blob: string };

/** Of more names than this, git would compare every one with every file. */
export const FEW = 100;

/**
 * What the last commit holds of the named files, by path. Callers know a renamed file by its new name only; its old
 * one is added to the names.
 */
export async function lastVersions(
  repository: Repository,
  names: string[],
): Promise<{ names: string[]; committed: Map<string, CommittedFile> }> {
  const committed = await committedFiles(repository, names);
  const added = names.filter((name) => !committed.has(name));
  const old = added.length > 0 ? await oldNames(repository, added) : [];
  if (old.length > 0) for (const [name, file] of await committedFiles(repository, old)) committed.set(name, file);
  return { names: [...names, ...old], committed };
}

/** Those of the named files that the last commit holds, perhaps among others; none before the first one. */
async function committedFiles(repository: Repository, names: string[]): Promise<Map<string, CommittedFile>> {
  // Only what is text can stand on a command line.
  const few = names.length <= FEW && names.every(isText) ? names : [];
  const list = ['--literal-pathspecs', 'ls-tree', '-r', '-z', 'HEAD', '--', ...few];
  const entries = await repository.readNames(list, { none: NO_REVISION });
  return new Map(
    entries.map((entry) => {
      const tab = entry.indexOf('\t');
      const [mode, , blob] = entry.slice(0, tab).split(' ') as [string, string, string];
      return [entry.slice(tab + 1), { mode, blob }];
    }),
  );
}

async function oldNames(repository: Repository, names: string[]): Promise<string[]> {
  const renames = await repository.readNames([
    'diff',
    '--cached',
    '--name-status',
    '--find-renames',
    '--diff-filter=R',
    '--no-relative',
    '-z',
  ]);
  const asked = new Set(names);
  return renames.filter((_, at) => at % 3 === 1 && asked.has(renames[at + 1]!));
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
  const nothing: CommittedFile = { mode: '0', blob: repository.noObject };
  const entries = names.map((name) => {
    const { mode, blob } = committed.get(name) ?? nothing;
    return `${mode} ${blob}\t${name}\0`;
  });
  return repository.change(['update-index', '-z', '--index-info'], { input: bytesOf(entries.join('')) });
}
