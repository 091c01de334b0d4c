import type { GitOperation } from '../../shared/git.ts';

/** What the two sides of a conflict are to the person, and what the buttons say that take one whole. */
const MERGING = {
  ours: { title: 'Yours', note: 'local', take: 'Keep Yours' },
  theirs: { title: 'Theirs', note: 'incoming', take: 'Take Theirs' },
};

/** A rebase puts the person's own commits back on top: to git these are what comes in. */
const REBASING: typeof MERGING = {
  ours: { title: 'New base', note: 'upstream', take: 'Take New Base' },
  theirs: { title: 'Yours', note: 'your commit', take: 'Keep Yours' },
};

/** So are changes that were put aside. */
const RESTORING: typeof MERGING = {
  ours: { title: 'Branch', note: 'committed', take: 'Take Branch' },
  theirs: { title: 'Yours', note: 'put aside', take: 'Keep Yours' },
};

/** Git is in no operation when changes that were put aside no longer fit. */
export const sideNames = (operation: GitOperation | undefined) =>
  operation === undefined ? RESTORING : operation === 'rebase' ? REBASING : MERGING;
