import { readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { recordId, worktreeRecord } from '../../core/git/checkout-folder.ts';
import { movedPath } from '../../shared/paths.ts';

/** A linked worktree, where something was written: git knows it by its record, wherever it goes. */
export type WorktreeMark = { top: string; record: string; id: string };

/** Of the one that holds a path; undefined where none does. */
export function worktreeAround(path: string): WorktreeMark | undefined {
  // A repository that lies in a worktree goes where that goes.
  for (let top = path; ; top = dirname(top)) {
    const record = worktreeRecord(top);
    if (record !== null) return { top, record, id: recordId(record) };
    if (dirname(top) === top) return undefined;
  }
}

/** What a path of then is called now; null: its worktree has been removed, and another may stand there. */
export function pathNow(path: string, mark: WorktreeMark | undefined): string | null {
  if (!mark) return path;
  try {
    if (recordId(mark.record) !== mark.id) return null;
    const link = readFileSync(join(mark.record, 'gitdir'), 'utf8').trim();
    return movedPath(path, mark.top, dirname(resolve(mark.record, link)));
  } catch {
    return null;
  }
}
