import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { FILLED_FOLDERS } from '../../shared/filled-folders.ts';
import type { FoundRepository } from '../../shared/worktrees.ts';
import { repositoryOf } from '../folder/repository-of.ts';

const MOST_CHECKOUTS = 64;

/** The git checkouts directly inside a folder, by the repository they belong to. */
export async function findRepositories(folder: string): Promise<FoundRepository[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter(
    (entry) => entry.isDirectory() && !entry.name.startsWith('.') && !FILLED_FOLDERS.has(entry.name),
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
