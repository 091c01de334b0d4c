import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

/** The nearest folder from `path` upwards that has a ".git", found without starting git. */
export function checkoutFolder(path: string): string | null {
  for (let folder = path; ; folder = dirname(folder)) {
    if (existsSync(join(folder, '.git'))) return folder;
    if (dirname(folder) === folder) return null;
  }
}

/** Where git keeps its record of a linked worktree; null for any other checkout, whose ".git" leads elsewhere. */
export function worktreeRecord(checkout: string): string | null {
  try {
    const [, target] = /^gitdir: (.+)/.exec(readFileSync(join(checkout, '.git'), 'utf8')) ?? [];
    const record = target ? resolve(checkout, target.trimEnd()) : null;
    return record && basename(dirname(record)) === 'worktrees' ? record : null;
  } catch {
    // A folder: the repository's own checkout.
    return null;
  }
}
