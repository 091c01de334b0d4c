import { lstat, readFile, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { isCheckout } from '../../core/git/checkout-folder.ts';

/** A checkout, and the main one of its repository: itself, unless it is a linked worktree. */
type Checkout = { checkout: string; repository: string };

/** What a checkout belongs to; null for any other folder. */
export async function repositoryOf(folder: string): Promise<Checkout | null> {
  try {
    const entry = join(folder, '.git');
    const found = await lstat(entry);
    const checkout = await realpath(folder);
    if (found.isDirectory()) return isCheckout(folder) ? { checkout, repository: checkout } : null;
    if (!found.isFile()) return null;
    const [, link] = /^gitdir:\s*(.+)$/m.exec(await readFile(entry, 'utf8')) ?? [];
    if (!link) return null;
    const gitFolder = resolve(folder, link.trim());
    const common = await readFile(join(gitFolder, 'commondir'), 'utf8').catch(() => null);
    // A git folder of its own, kept elsewhere, makes no linked worktree.
    if (common === null) return { checkout, repository: checkout };
    const shared = await realpath(resolve(gitFolder, common.trim()));
    return { checkout, repository: basename(shared) === '.git' ? dirname(shared) : shared };
  } catch {
    return null;
  }
}

/** The repository in which a folder lies, however deep; null outside of any. */
export async function repositoryAround(folder: string): Promise<string | null> {
  const found = await repositoryOf(folder);
  if (found) return found.repository;
  const above = dirname(folder);
  return above === folder ? null : repositoryAround(above);
}
