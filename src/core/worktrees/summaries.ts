import type { GitStatus } from '../../shared/git.ts';
import { Turns } from '../../shared/turns.ts';
import type { WorktreeSummary } from '../../shared/worktrees.ts';
import { checkoutMarks } from '../git/checkout-marks.ts';
import { knownRepository, type Repository } from '../git/repository.ts';
import { readStatus } from '../git/status.ts';

/** Nobody tells of edits in a checkout that is listed but not open. */
const STALE_AFTER = 10_000;

/** One status at a time, however many checkouts are listed. */
const turns = new Turns();
const reading = new Set<string>();
/** When a checkout could not be read, by its folder: it is tried again as if its summary had grown old. */
const unreadable = new Map<string, number>();

/**
 * What stands out in a checkout. The first answer is waited for; later ones come from the status read last, whoever
 * read it, while a newer one is fetched behind them where it could have changed.
 */
export async function summaryOf(path: string, open: boolean): Promise<WorktreeSummary | undefined> {
  const failedAt = unreadable.get(path);
  if (failedAt !== undefined && Date.now() - failedAt < STALE_AFTER) return undefined;
  const repository = await knownRepository(path).catch(() => null);
  if (repository?.root !== path) return undefined;

  if (!repository.lastStatus) await refresh(repository);
  else if (await isStale(repository, open)) void refresh(repository);
  return repository.lastStatus ? summarise(repository.lastStatus.status) : undefined;
}

async function isStale(repository: Repository, open: boolean): Promise<boolean> {
  const { status, marks, readAt } = repository.lastStatus!;
  // The open checkout is watched, and its status read after every change.
  const aged = !open && Date.now() - readAt > STALE_AFTER;
  return aged || (await checkoutMarks(repository, status)) !== marks;
}

async function refresh(repository: Repository): Promise<void> {
  if (reading.has(repository.root)) return;
  reading.add(repository.root);
  try {
    await turns.next(() => readStatus(repository));
    unreadable.delete(repository.root);
  } catch {
    repository.lastStatus = null;
    unreadable.set(repository.root, Date.now());
  } finally {
    reading.delete(repository.root);
  }
}

function summarise(status: GitStatus): WorktreeSummary {
  const { ahead, behind, upstream = null, operation, conflicted } = status;
  const summary = { changed: changedFiles(status), conflicted: conflicted.length, ahead, behind, upstream };
  return operation ? { ...summary, operation } : summary;
}

/** Files, not entries: one that was staged and changed again has two. */
export function changedFiles({ staged, unstaged }: GitStatus): number {
  return new Set([...staged, ...unstaged].map(({ path }) => path)).size;
}
