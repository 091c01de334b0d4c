import type { OpenFolder } from './open-folder.ts';
import { findRepository } from './repository.ts';
import { runGit } from './run-git.ts';

/** Makes a repository in the folder itself, also below another one. */
export async function initRepository(opened: OpenFolder): Promise<string | null> {
  if (opened.folder === null) return null;
  const made = await runGit(['init'], { cwd: opened.folder, kind: 'change' });
  if (made.code !== 0) return null;
  opened.repository = await findRepository(opened.folder);
  return opened.repository?.root ?? null;
}
