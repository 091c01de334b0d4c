import { readFileSync, statSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { checkoutFolder, worktreeRecord } from '../../core/git/checkout-folder.ts';
import { folderOf } from '../../hosts/terminal/process-table.ts';

/** A folder by the name that an agent gives it, and which one that was when it was first heard of. */
type Named = { name: string; folder: string | null; worktree: { record: string; below: string } | null };

const known = new Map<number, Named>();

/**
 * Where an agent works. It may go on in another folder than its process, and names that one as it was called then,
 * whoever has moved it since and whatever stands there by now.
 */
export function folderNow(pid: number, name: string): string {
  let named = known.get(pid);
  if (named?.name !== name) {
    named = { name, folder: folderAt(name), worktree: worktreeOf(name) };
    known.set(pid, named);
  }
  if (named.folder !== null && folderAt(name) === named.folder) return name;
  return movedTo(named) ?? folderOf(pid) ?? name;
}

function worktreeOf(folder: string): Named['worktree'] {
  const checkout = checkoutFolder(folder);
  const record = checkout && worktreeRecord(checkout);
  return record ? { record, below: relative(checkout, folder) } : null;
}

/** git notes in its record of a worktree where that stands. */
function movedTo({ folder, worktree }: Named): string | null {
  if (!worktree) return null;
  try {
    const link = readFileSync(join(worktree.record, 'gitdir'), 'utf8').trimEnd();
    const place = join(dirname(link), worktree.below);
    return folderAt(place) === folder ? place : null;
  } catch {
    return null;
  }
}

function folderAt(path: string): string | null {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? `${found.dev} ${found.ino}` : null;
}
