import { existsSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { checkoutAround, inodeId, recordId, worktreeAround, worktreeRecord } from '../../core/git/checkout-folder.ts';
import { movedPath } from '../../shared/paths.ts';

/** The linked worktree in which something was written: git knows it by its record, wherever it goes. */
export type WorktreeMark = NonNullable<ReturnType<typeof worktreeAround>>;

/** Any other checkout, or folder: no record tells where it lies by now. */
export type CheckoutMark = NonNullable<ReturnType<typeof checkoutAround>> & { isFolder?: true };

/** git moves a folder first, and notes it then: on a busy machine that takes a while (ms). */
const MOVING_MS = 200;

/** Whether it was removed, or its folder deleted. Whoever keeps one on a disk that comes and goes has locked it. */
export async function isGone(mark: WorktreeMark): Promise<boolean> {
  if (stands(mark)) return false;
  await delay(MOVING_MS);
  return !stands(mark);
}

function stands({ record, id }: WorktreeMark): boolean {
  try {
    const link = readFileSync(join(record, 'gitdir'), 'utf8').trim();
    return recordId(record) === id && (existsSync(resolve(record, link)) || existsSync(join(record, 'locked')));
  } catch {
    return false;
  }
}

/** What a path of then is called now. What is left of a removed worktree is not for the one that stands in its place. */
export function pathNow(path: string, mark: WorktreeMark | undefined): string {
  if (!mark) return path;
  const { top, record, id } = mark;
  try {
    if (recordId(record) === id) {
      const link = readFileSync(join(record, 'gitdir'), 'utf8').trim();
      return movedPath(path, top, dirname(resolve(record, link)));
    }
  } catch {
    // It went in this very moment.
  }
  // With its disk the repository comes back, too.
  const isReplaced = existsSync(top) && (existsSync(record) || worktreeRecord(top) !== record);
  return isReplaced ? movedPath(path, top, `${top} (removed)`) : path;
}

/**
 * What a path of then is called now, if its checkout was renamed since: that is the one that somebody has come to, or
 * lies beside its old place.
 */
export function renamedPath(here: CheckoutMark | null, path: string, mark: CheckoutMark | undefined): string {
  if (!mark || checkoutAround(mark.top)?.id === mark.id) return path;
  const now = mark.id === here?.id ? here : besideOldPlace(mark);
  return now ? movedPath(path, mark.top, now.top) : path;
}

/** What a folder is known by while it is renamed; null where the disk does not tell. */
export function folderMark(top: string): CheckoutMark | null {
  const id = inodeId(top);
  return id === null ? null : { top, id, isFolder: true };
}

/**
 * Where a renamed checkout or folder stands; null while it is where it was, and once it is gone. What takes the place of a
 * folder may be its copy, and goes for it; another checkout is another project.
 * @param opened where else it may be: somebody has moved it far away, and opened it there
 */
export function renamedTo(mark: CheckoutMark, opened: string[] = []): string | null {
  const isThere = mark.isFolder ? existsSync(mark.top) : isAt(mark.top, mark);
  return isThere ? null : (besideOldPlace(mark)?.top ?? opened.find((top) => isAt(top, mark)) ?? null);
}

const isAt = (top: string, { id, isFolder }: CheckoutMark) => inodeId(isFolder ? top : join(top, '.git')) === id;

/** Or beside that of a folder above it, which was renamed with all that it holds. */
function besideOldPlace(mark: CheckoutMark): CheckoutMark | null {
  let gone = mark.top;
  while (!existsSync(dirname(gone))) gone = dirname(gone);
  try {
    for (const name of readdirSync(dirname(gone))) {
      const top = join(dirname(gone), name, relative(gone, mark.top));
      // Others may lead there by a link.
      if (isAt(top, mark)) return { ...mark, top: realpathSync(top) };
    }
  } catch {
    // That folder went in this very moment, or nobody may read it.
  }
  return null;
}

/** Whether nobody can come back to it: its repository is there, and does not have it any more. */
export function isRemoved({ record, id }: WorktreeMark): boolean {
  const repository = dirname(dirname(record));
  return existsSync(repository) && recordId(record) !== id;
}
