import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { FoundRepository } from '../../shared/worktrees.ts';
import { repositoryOf } from '../folder/repository-of.ts';

const MOST_CHECKOUTS = 64;
/** What builds and package managers fill. A repository may well be called "vendor" or "bin". */
const PASSED_OVER = new Set(['node_modules', 'build', 'dist', 'out', 'target', 'Pods', 'DerivedData']);

/** The git checkouts directly inside a folder, by the repository they belong to. */
export async function findRepositories(folder: string): Promise<FoundRepository[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter(
    (entry) => entry.isDirectory() && !entry.name.startsWith('.') && !PASSED_OVER.has(entry.name),
  );
  const found = await Promise.all(folders.map((entry) => repositoryOf(join(folder, entry.name))));
  const checkouts = new Map<string, string[]>();
  for (const { repository, checkout } of found.filter((one) => one !== null).slice(0, MOST_CHECKOUTS)) {
    checkouts.set(repository, [...(checkouts.get(repository) ?? []), checkout]);
  }
  return [...checkouts]
    .map(([repository, own]) => ({ repository, checkouts: own.sort() }))
    .sort((a, b) => basename(a.repository).localeCompare(basename(b.repository)));
}
