import { setTimeout } from 'node:timers/promises';
import type { GitStatus } from '../../shared/git.ts';
import { Turns } from '../../shared/turns.ts';
import type { WorktreeSummary } from '../../shared/worktrees.ts';
import { recordAt } from '../git/checkout-folder.ts';
import { checkoutMarks } from '../git/checkout-marks.ts';
import { forgetCheckout, listedRepository, type Repository } from '../git/repository.ts';
import { readStatus } from '../git/status.ts';
import { ListedCheckout } from './listed-checkout.ts';

/** Where nobody tells of edits. */
const STALE_AFTER = 10_000;

/** How long (ms) a list waits for summaries that nobody has read yet. */
const PATIENCE = 500;

/** A few statuses at a time, however many checkouts are listed. */
const lanes = Array.from({ length: 4 }, () => new Turns());
let lane = 0;
const reading = new Map<string, Promise<void>>();
const listed = new Map<string, ListedCheckout>();
/** When a checkout could not be read, by its folder: it is tried again as if its summary had grown old. */
const unreadable = new Map<string, { at: number; record: string | null }>();

/**
 * What stands out in a checkout, or "reading" where that takes longer than a list can wait. Later answers come from
 * the status read last, whoever read it, while a newer one is fetched behind them where it could have changed.
 */
export async function summaryOf(path: string, open: boolean): Promise<WorktreeSummary | 'reading' | undefined> {
  const failed = unreadable.get(path);
  // Another one may stand there by now.
  if (failed && performance.now() - failed.at < STALE_AFTER && failed.record === recordAt(path)) return undefined;
  const repository = await listedRepository(path).catch(() => null);
  if (repository?.root !== path) return undefined;

  if (!repository.lastStatus)
    await Promise.race([refresh(repository), setTimeout(PATIENCE, undefined, { ref: false })]);
  else if (await isStale(repository, open)) void refresh(repository);
  if (!open) watchOf(repository).listed();
  if (repository.lastStatus) return summarise(repository.lastStatus.status);
  return reading.has(path) ? 'reading' : undefined;
}

async function isStale(repository: Repository, open: boolean): Promise<boolean> {
  // Whatever changes there is read by itself.
  if (!open && listed.get(repository.root)?.isWatched) return false;
  // The open checkout is watched by others, and its status read after every change.
  const aged = !open && performance.now() - repository.lastStatus!.readAt > STALE_AFTER;
  return aged || hasMoved(repository);
}

/** Whether git has done something since the last reading. */
async function hasMoved(repository: Repository): Promise<boolean> {
  const last = repository.lastStatus;
  return !last || checkoutMarks(repository, last.status) !== last.marks;
}

function watchOf(repository: Repository): ListedCheckout {
  const { root } = repository;
  const known = listed.get(root);
  if (known) return known;
  // Whichever stands there then: worktrees change places.
  const now = () => listedRepository(root).catch(() => null);
  const made = new ListedCheckout(
    root,
    async () => refresh((await now()) ?? repository),
    async () => hasMoved((await now()) ?? repository),
    () => listed.delete(root),
  );
  listed.set(root, made);
  return made;
}

function refresh(repository: Repository): Promise<void> {
  const current = reading.get(repository.root) ?? readInTurn(repository);
  reading.set(repository.root, current);
  return current;
}

async function readInTurn(repository: Repository): Promise<void> {
  try {
    await lanes[lane++ % lanes.length]!.next(() => readStatus(repository));
    unreadable.delete(repository.root);
  } catch {
    repository.lastStatus = null;
    forgetCheckout(repository);
    unreadable.set(repository.root, { at: performance.now(), record: recordAt(repository.root) });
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
