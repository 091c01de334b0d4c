import { openFolder } from './open-folder.ts';
import { findRepository } from './repository.ts';
import { runGit } from './run-git.ts';

/** Makes a repository in the folder itself, also below another one. */
export async function initRepository(folder: string): Promise<string | null> {
  const made = await runGit(['init'], { cwd: folder, kind: 'change' });
  if (made.code !== 0) return null;
  const repository = await findRepository(folder);
  if (openFolder.folder === folder) openFolder.repository = repository;
  return repository?.root ?? null;
}
