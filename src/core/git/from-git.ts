import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathArgument, textArgument } from './arguments.ts';
import { storedHash } from './file-versions.ts';
import { onceUnlocked } from './index-lock.ts';
import type { Repository } from './repository.ts';

/**
 * Whether a file holds what git put there, as in going to another branch, while git also has the text that was saved
 * there before: nothing of that is lost.
 */
export async function isFromGit(repository: Repository, path: string, saved: string): Promise<boolean> {
  const name = pathArgument(repository.root, path);
  const hashOf = async (args: string[], input?: string) =>
    (await repository.read(['hash-object', ...args], input === undefined ? {} : { input })).trim();
  const before = await hashOf(['--stdin', '--path', name], textArgument(saved));
  if (!(await repository.test(['cat-file', '-e', before]))) return false;
  const now = await hashOf(['--', name]);
  // Git writes the files first, and then what it knows of them.
  const isLocked = () => existsSync(join(repository.gitFolder, 'index.lock'));
  return onceUnlocked(
    async () => (await storedHash(repository, path, '')) === now,
    (isSame) => !isSame && isLocked(),
  );
}
