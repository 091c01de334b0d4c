import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import type { Repository } from './repository.ts';

/**
 * Refuses when a file cannot come back without a loss: git deletes a folder that has taken the file's name with all
 * it holds, and a file that has taken the name of its folder.
 */
export async function inTheWay(repository: Repository, names: string[]): Promise<(Outcome & { ok: false }) | null> {
  const found = await Promise.all(
    names.map(async (name) => {
      const path = join(repository.root, name);
      try {
        return (await lstat(path)).isDirectory() && (await readdir(path)).length > 0;
      } catch (error) {
        return (error as NodeJS.ErrnoException).code === 'ENOTDIR';
      }
    }),
  );
  const blocked = names.find((_, index) => found[index]);
  if (blocked === undefined) return null;
  return { ok: false, error: `Something else has taken the place of ${blocked}. Move it away first.` };
}
