import { expect, test } from 'vitest';
import { fetchMessage, pullMessage, pushMessage, rejectedPush, shortGitError } from './git-messages.ts';

const long = 'x'.repeat(130);

test.each([
  ['', 'Pushing', 'Pushing failed'],
  ['hint: first\nfatal: refusing to fetch\n', 'Fetching', 'Could not fetch: refusing to fetch'],
  ["Preparing worktree (new branch 'a')\nfatal: bad", 'Create worktree', 'Could not create worktree: bad'],
  ['hint: only this', 'Commit', 'Could not commit: hint: only this'],
  [long, 'Force pushing', `Could not force push: ${long.slice(0, 117)}...`],
  [
    ' ! [rejected]\nerror: Updates were rejected',
    'Pushing',
    'The remote has work this branch does not. Pull before pushing.',
  ],
  [
    'error: Your local changes to the following files would be overwritten by checkout',
    'Checkout',
    'Uncommitted changes here would be overwritten. Commit or stash them first.',
  ],
  ['FATAL: Authentication failed for x\nunable to access', 'Pulling', 'The remote refused these credentials.'],
])('%j while %s', (error, running, line) => expect(shortGitError(error, running)).toBe(line));

test('how a remote operation went', () => {
  expect([fetchMessage(0, 0), fetchMessage(2, 1)]).toEqual(['Fetched, nothing new', 'Fetched: 2 behind, 1 ahead']);
  expect([pullMessage('Already up to date.'), pullMessage('Fast-forward')]).toEqual(['Already up to date', 'Pulled']);
  expect(pushMessage('Everything up-to-date', 'a', false)).toBe('Nothing to push');
  expect(pushMessage('', 'a', false)).toBe('Pushed, and a now tracks origin');
  expect(pushMessage('', null, true)).toBe('Force pushed');
  expect([rejectedPush('! [rejected] a -> a (stale info)'), rejectedPush('remote: no')]).toEqual([true, false]);
});
