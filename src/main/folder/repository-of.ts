import { lstat, readFile, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { isCheckout, worktreeAround, worktreeRecord } from '../../core/git/checkout-folder.ts';
import type { Whereabouts } from '../../desktop/window-home.ts';
import { movedPath } from '../../shared/paths.ts';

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

/**
 * Whose the work in a folder is: the repository's in which it lies, however deep, else its own. Empty without a folder.
 */
export async function ownerOf(folder: string | null): Promise<string> {
  if (!folder) return '';
  for (let at = folder; ; at = dirname(at)) {
    const found = await repositoryOf(at);
    if (found) return (await isListed(found)) ? found.repository : found.checkout;
    if (at === dirname(at)) return realpath(folder).catch(() => folder);
  }
}

/** Where a window stands that has this folder open. */
export async function whereaboutsOf(folder: string): Promise<Whereabouts> {
  const root = await realpath(folder).catch(() => folder);
  const worktree = worktreeAround(root);
  const name = worktree ? movedPath(root, worktree.top, `${worktree.record} ${worktree.id}`) : root;
  return { root, name, project: await ownerOf(root) };
}

/** Whoever writes in a folder can say there that it is a worktree of any repository: that one has to know of it. */
async function isListed({ checkout, repository }: Checkout): Promise<boolean> {
  if (checkout === repository) return true;
  try {
    const record = await realpath(worktreeRecord(checkout)!);
    const listed = await realpath(resolve(record, (await readFile(join(record, 'gitdir'), 'utf8')).trim()));
    const shared = dirname(dirname(record));
    return listed === join(checkout, '.git') && [repository, join(repository, '.git')].includes(shared);
  } catch {
    return false;
  }
}
