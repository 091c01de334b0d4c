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

export const sideNames = (operation: string | undefined) => (operation === 'rebase' ? REBASING : MERGING);
