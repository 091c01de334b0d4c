import { setTimeout as sleep } from 'node:timers/promises';
import type { GitOperation } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { gitAtWork } from './git-at-work.ts';
import { stopOf } from './operation-in-progress.ts';
import { named, overlooked } from './overlooked.ts';
import { replay } from './replay.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';
import { GitError } from './run-git.ts';

const SETTLING_MS = 500;

/**
 * Goes on with whatever git is part-way through.
 * @param accepted what `overlooked` has said before, where somebody wants it all the same
 * @param shown the `stop` that somebody had before them: an agent may have ended it, and begun another
 */
export async function continueOperation(repository: Repository, accepted?: string, shown?: string): Promise<Outcome> {
  const operation = openOperation(repository, shown);
  await needRest(repository, operation);
  const error = await overlooked(repository);
  if (error !== null && error !== accepted) return { ok: false, error };
  const outcome = await goOn(repository, [operation, '--continue']);
  const isPick = operation === 'cherry-pick' || operation === 'revert';
  // Settled as the branch has it anyway, there is nothing left to commit: git would wait for somebody to say so.
  if (outcome.ok || !isPick || !(await repository.test(['diff', '--cached', '--quiet']))) return outcome;
  return goOn(repository, [operation, '--skip']);
}

/**
 * What is in progress, if that is what was shown.
 * @param isAtCommit the commit at which it stopped is meant, too
 */
function openOperation(repository: Repository, shown?: string | null, isAtCommit = false): GitOperation {
  const stop = stopOf(repository);
  if (stop === undefined) throw new GitError('No operation is in progress.');
  const [operation, which, commit] = stop.split(' ') as [GitOperation, string, string];
  if (shown == null) return operation;
  const [before, whichBefore, commitBefore] = shown.split(' ');
  const isOther = operation !== before || which !== whichBefore;
  if (isOther)
    throw new GitError(`The ${before} has ended, and another ${operation} is open by now. Nothing was changed.`);
  if (isAtCommit && commit !== commitBefore)
    throw new GitError(`The ${operation} has gone on, and stopped at another commit. Nothing was changed.`);
  return operation;
}

/** Takes it back; without force only while that throws away nothing but the operation itself. */
export async function abortOperation(repository: Repository, force = false, shown?: string): Promise<Outcome> {
  const operation = openOperation(repository, shown);
  await needRest(repository, operation);
  const made = operation === 'rebase' && force !== true ? await madeMeanwhile(repository) : [];
  return unlessLost(repository, operation, force, made, () => repository.change([operation, '--abort']));
}

/** Leaves out the commit that the rebase stopped at; force as for an abort. */
export async function rebaseSkip(repository: Repository, force = false, shown?: string): Promise<Outcome> {
  openOperation(repository, shown, true);
  await needRest(repository, 'rebase');
  return unlessLost(repository, 'rebase', force, [], () => goOn(repository, ['rebase', '--skip']));
}

/** Two gits at one list of commits would each pick what the other one has already done. */
async function needRest(repository: Repository, operation: GitOperation): Promise<void> {
  // What a git leaves behind as it ends, to tidy up, goes by its words for a moment.
  const busy = (await gitAtWork(repository)) && (await sleep(SETTLING_MS), await gitAtWork(repository));
  if (busy)
    throw new GitError(`Git is still at work on this ${operation}, in process ${busy}. Wait until it has ended.`);
}

export const end = (operation: GitOperation, option: '--continue' | '--abort') => (repository: Repository) =>
  goOn(repository, [operation, option]);

/** A rebase that comes to its next conflict has gone on, though git ends as if it had failed. */
async function goOn(repository: Repository, args: string[]): Promise<Outcome> {
  const outcome = await replay(repository, args);
  return !outcome.ok && /^CONFLICT \(/m.test(outcome.error) ? { ok: true } : outcome;
}

async function unlessLost(
  repository: Repository,
  operation: GitOperation,
  force: boolean,
  commits: string[],
  job: () => Promise<Outcome>,
): Promise<Outcome> {
  const files = force === true ? [] : await writtenMeanwhile(repository, operation);
  const lost = [...files, ...commits];
  if (lost.length === 0) return job();
  return { ok: false, error: named('this would throw away what was written meanwhile in', lost) };
}

/** What a rebase did not put together by itself: commits with a settled conflict in them, and whole new ones. */
async function madeMeanwhile(repository: Repository): Promise<string[]> {
  const format = ['--walk-reflogs', '--no-show-signature', '--format=%gs', '--max-count=1000'];
  const moves = (await repository.read(['log', ...format, 'HEAD', '--'])).split('\n');
  const start = moves.findIndex((move) => /^rebase.*\(start\)/.test(move));
  const subjects = moves
    .slice(0, Math.max(0, start))
    .map((move) => /^(rebase.*\(continue\)|commit.*?): (.*)/.exec(move));
  return subjects.flatMap((subject) => (subject ? `"${subject[2]}"` : []));
}

/**
 * The files that somebody has changed since git stopped, also to settle a conflict: that may be the work of hours. A
 * rebase takes them all back; the others only what is staged. What is still in conflict is git's own, and so is the
 * version of one side that was taken whole.
 */
async function writtenMeanwhile(repository: Repository, operation: GitOperation): Promise<string[]> {
  const [changed, open, settled] = await Promise.all([
    changedSinceStop(repository, operation),
    repository.readNames(['ls-files', '--unmerged', '-z']),
    repository.readNames(['ls-files', '--resolve-undo', '-z']),
  ]);
  const conflicts = new Set(open.map((entry) => entry.slice(entry.indexOf('\t') + 1)));
  const sides = new Set(settled.map((entry) => entry.replace(/^\d+ (\w+) \d/, '$1')));
  return changed.flatMap(({ path, id }) => (conflicts.has(path) || sides.has(`${id}\t${path}`) ? [] : path));
}

/** With the id of what each file holds now, where git knows it. */
type Changed = { path: string; id: string };

async function changedSinceStop(repository: Repository, operation: GitOperation): Promise<Changed[]> {
  const isRebase = operation === 'rebase';
  const changedSince = async (ref: string): Promise<Changed[]> => {
    const since = ['--raw', '--no-abbrev', '--no-renames', '--diff-filter=d', '-z', ref, '--'];
    const told = await repository.readNames(['diff', ...(isRebase ? [] : ['--cached']), ...since], { none: /^/ });
    // By turns what has changed, and the name.
    return told.flatMap((path, at) => (at % 2 === 0 ? [] : { path, id: told[at - 1]!.split(' ')[3]! }));
  };
  // git keeps there what it left in the files itself.
  if (!isRebase || (await revParse(repository, 'AUTO_MERGE')) !== null) return changedSince('AUTO_MERGE');
  // It has stopped at a commit, or somebody has committed since. What a hook kept from being committed is git's own.
  const [own, picked] = await Promise.all([changedSince('HEAD'), changedSince('REBASE_HEAD')]);
  const names = new Set(picked.map(({ path }) => path));
  return own.filter(({ path }) => names.has(path));
}
