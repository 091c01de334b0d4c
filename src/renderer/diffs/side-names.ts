import type { GitOperation } from '../../shared/git.ts';

/** What the two sides of a conflict are to the person, and what the buttons say that take one whole. */
const MERGING = {
  ours: { title: 'Yours', note: 'local', take: 'Keep Yours', who: 'us' },
  theirs: { title: 'Theirs', note: 'incoming', take: 'Take Theirs', who: 'them' },
};

/** A rebase puts the person's own commits back on top: to git these are what comes in. */
const REBASING: typeof MERGING = {
  ours: { title: 'New base', note: 'upstream', take: 'Take New Base', who: 'the new base' },
  theirs: { title: 'Yours', note: 'your commit', take: 'Keep Yours', who: 'you' },
};

/** So are changes that were put aside. */
const RESTORING: typeof MERGING = {
  ours: { title: 'Branch', note: 'committed', take: 'Take Branch', who: 'the branch' },
  theirs: { title: 'Yours', note: 'put aside', take: 'Keep Yours', who: 'you' },
};

/** Git is in no operation when changes that were put aside no longer fit. */
export const sideNames = (operation: GitOperation | undefined) =>
  operation === undefined ? RESTORING : operation === 'rebase' ? REBASING : MERGING;

/** What happened to a file in conflict, in the words of its sides: git's "deleted by us" may be by the new base. */
export function clashWords(kind: string, { ours, theirs }: ReturnType<typeof sideNames>): string {
  return kind.replace(/\b(us|them)$/, (side) => (side === 'us' ? ours : theirs).who);
}
