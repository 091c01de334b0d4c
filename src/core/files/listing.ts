import { readdir, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import type { DirectoryEntry } from '../../shared/files.ts';
import { failure, NO_PATH, OUTSIDE } from './failure.ts';
import { ignoredIn } from './ignored.ts';
import { byName } from './order.ts';
import type { Roots } from './roots.ts';

const NEVER_LISTED = new Set(['.git', '.DS_Store']);

/** What a folder holds, in the order in which the tree shows it. A folder that is gone holds nothing. */
export async function listDirectory(roots: Roots, folder: string): Promise<DirectoryEntry[]> {
  if (typeof folder !== 'string' || !isAbsolute(folder)) throw new Error(NO_PATH);
  if (!roots.allows(folder)) throw new Error(OUTSIDE);
  let found;
  try {
    found = await readdir(folder, { withFileTypes: true });
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code;
    if (code === 'ENOENT' || code === 'ENOTDIR') return [];
    throw new Error(failure(folder, 'listed', error));
  }
  found = found.filter((entry) => !NEVER_LISTED.has(entry.name));
  const names = found.map((entry) => entry.name);
  const ignored = await ignoredIn(folder, names);
  const entries = await Promise.all(
    found.map(async (entry) => {
      const path = join(folder, entry.name);
      const isDirectory = entry.isSymbolicLink() ? await isFolder(path) : entry.isDirectory();
      const isHidden = ignored ? ignored.has(entry.name) : entry.name.startsWith('.');
      return { name: entry.name, path, isDirectory, isHidden };
    }),
  );
  return entries.sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || byName(a.name, b.name));
}

const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
