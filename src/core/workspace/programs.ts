import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { absoluteFolders } from '../tasks/search-path.ts';

/** A folder of that name can be entered, which looks the same as being allowed to run it. */
export async function isProgram(path: string): Promise<boolean> {
  const file = await stat(path).catch(() => null);
  if (!file?.isFile()) return false;
  return access(path, constants.X_OK).then(
    () => true,
    () => false,
  );
}

/** Where a program lies that the developer could start by its name. */
export async function findProgram(name: string, searchPath = process.env['PATH']): Promise<string | null> {
  for (const folder of absoluteFolders(searchPath)) {
    if (await isProgram(join(folder, name))) return join(folder, name);
  }
  return null;
}
