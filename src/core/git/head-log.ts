/** What git's log of HEAD tells: where an operation has begun, and where it has left the branch. */
import type { Moving, Standing } from '../../shared/git.ts';
import { currentBranch } from './current-branch.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';

/** More than a rebase makes between its beginning and its end. */
const MOST = 10_000;

/** The newest first. */
async function headLog(repository: Repository, most: number): Promise<string[]> {
  const format = ['--no-show-signature', '--date=raw', '--format=%H %gd %gs', `--max-count=${most}`];
  const log = await repository.read(['log', '--walk-reflogs', ...format, 'HEAD', '--'], { none: /^/ });
  return log.split('\n').slice(0, -1);
}

/** Ask right before something moves HEAD. */
export async function standing(repository: Repository): Promise<Standing> {
  // First: whoever commits in between then stands in the log as somebody who came after.
  const log = await headLog(repository, 100);
  const [head, branch] = await Promise.all([revParse(repository, 'HEAD'), currentBranch(repository)]);
  const [last = ''] = log;
  return { branch: branch || 'HEAD', head, last, same: log.filter((move) => move === last).length };
}

/** The log tells times in seconds only, and git forgets its oldest lines: what has come since is counted from this one. */
function movesSince(log: string[], { last, same }: Standing): Move[] | null {
  const alike = log.flatMap((move, at) => (move === last ? at : []));
  const at = last === '' ? log.length : alike.at(-same);
  if (at === undefined) return null;
  const moves = log.slice(0, at).reverse();
  return moves.map((move) => ({ hash: move.slice(0, move.indexOf(' ')), what: move.slice(move.indexOf('} ') + 2) }));
}

type Move = { hash: string; what: string };

/** How the log names an end, where git came to it in one go, and where somebody has settled a conflict first. */
const ENDS: Record<Exclude<Moving, 'rebase'>, RegExp> = {
  merge: /^(merge |commit \(merge\))/,
  'cherry-pick': /^(cherry-pick: |commit \(cherry-pick\))/,
  revert: /^(revert|commit): /,
  reset: /^reset: /,
  squash: /^squash: /,
};

/**
 * Where an operation that is over has left HEAD, whoever ended it and whatever was done since. Where it began: it was
 * taken back, or had nothing to do. Null: it is not known, or would lead back over what somebody else has committed.
 */
export async function leftAt(repository: Repository, operation: Moving, begun: Standing): Promise<string | null> {
  if (begun.head === null) return revParse(repository, 'HEAD');
  const moves = movesSince(await headLog(repository, MOST), begun);
  if (moves?.length === 0) {
    const head = await revParse(repository, 'HEAD');
    // Git can be told to keep no such log. These two are asked about as soon as they are done, and somebody may need back
    // what a reset threw away.
    const isOwn = head === begun.head || operation === 'reset' || operation === 'squash';
    return isOwn ? head : null;
  }
  if (moves === null) return null;
  return operation === 'rebase'
    ? endOfRebase(moves, begun.head, begun.branch)
    : endOf(ENDS[operation], moves, begun.head);
}

function endOf(end: RegExp, moves: Move[], head: string): string | null {
  let from = head;
  for (const { hash, what } of moves) {
    if (end.test(what) && hash !== head) return from === head ? hash : null;
    if (/^(reset|checkout):/.test(what)) break;
    from = hash;
  }
  return head;
}

function endOfRebase(moves: Move[], head: string, branch: string): string | null {
  const stepOf = ({ what }: Move) => /^rebase(?: -i)? \((\w+)\)/.exec(what)?.[1];
  const start = moves.findIndex((move) => stepOf(move) === 'start');
  if (start === -1) return head;
  if (start > 0 && moves[start - 1]!.hash !== head) return null;
  let last = moves[start]!.hash;
  for (const move of moves.slice(start + 1)) {
    const step = stepOf(move);
    if (step === 'finish') return move.hash;
    if (step === 'abort') return head;
    if (step === 'start' || /^(reset|checkout|pull)\b/.test(move.what)) break;
    if (step) last = move.hash;
  }
  // Git tells of the end only where it puts a branch there.
  return branch === 'HEAD' ? last : head;
}
