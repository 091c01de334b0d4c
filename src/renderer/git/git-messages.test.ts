import { expect, test } from 'vitest';
import { fetchMessage, pullMessage, pushMessage, rejectedPush, shortGitError, switchWarning } from './git-messages.ts';

const long = 'x'.repeat(130);

test.each([
  ['', 'Pushing', 'Pushing failed'],
  ['hint: first\nfatal: refusing to fetch\n', 'Fetching', 'Could not fetch: refusing to fetch'],
  ["Preparing worktree (new branch 'a')\nfatal: bad", 'Create worktree', 'Could not create worktree: bad'],
  ["warning: refname 'a' is ambiguous.\nerror: bad", 'Checkout', 'Could not checkout: bad'],
  ['warning: only this', 'Checkout', 'Could not checkout: only this'],
  [
    "error: Entry 'lib/a' not uptodate. Cannot merge.\nerror: Cannot update submodule:\n\tlib\n\nAborting",
    'Checkout',
    'Uncommitted changes inside a submodule are in the way. Commit or stash them there first.',
  ],
  ['hint: only this', 'Commit', 'Could not commit: hint: only this'],
  ['formatting...\nno ticket number\n', 'Continue', 'Could not continue: no ticket number'],
  [
    '│ subject › exit status 1\n  Begin with a type.\n\n│ slow\n  done\n\n────\n✗ 1 failed · 8ms\n  ✗ subject  · 8ms',
    'Commit',
    'Could not commit: Begin with a type.',
  ],
  ['formatting...\n[error] a.js: bad\n[error] > 1 | (\nb.js 7ms (unchanged)', 'Commit', 'Could not commit: a.js: bad'],
  [
    '  1:1  error  bad\n\n✖ 1 problem (1 error, 0 warnings)\n  1 error and 0 warnings potentially fixable with the `--fix` option.\n\nhusky - pre-commit script failed (code 1)',
    'Commit',
    'Could not commit: ✖ 1 problem (1 error, 0 warnings)',
  ],
  ["12 passing\n1 failing\nerror: failed to push some refs to '/a'", 'Pushing', 'Could not push: 1 failing'],
  ["error: failed to push some refs to '/a'", 'Pushing', "Could not push: failed to push some refs to '/a'"],
  [
    '⧗   input: Improve\n✖   type may not be empty [type-empty]\n\n✖   found 1 problems, 0 warnings\nⓘ   Get help: https://a.test/',
    'Commit',
    'Could not commit: ✖   type may not be empty [type-empty]',
  ],
  [
    'Trim blanks.........Failed\n- hook id: blanks\n- files were modified by this hook\nCheck Yaml..........Passed',
    'Commit',
    'Could not commit: Trim blanks: Failed',
  ],
  ['On branch main\nnothing to commit, working tree clean', 'Revert', 'Revert: this branch has none of those changes.'],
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
  [
    'From /remote\n   0123456..789abcd  main -> origin/main\nfatal: bad object',
    'Pulling',
    'Could not pull: bad object',
  ],
  ['Auto-merging a\nCONFLICT (content): in a', 'Pulling', 'Stopped at conflicts. Resolve them to continue.'],
  [
    'remote: \nremote: error: Protected branch.\nTo example.test:a\n ! [remote rejected] main -> main',
    'Pushing',
    'Could not push: Protected branch.',
  ],
  [
    'error: cannot rebase: You have unstaged changes.\nerror: Please commit or stash them.',
    'Rebase',
    'Uncommitted changes are in the way. Commit or stash them first.',
  ],
  ['The operation was stopped.\n\nfatal: early EOF', 'Fetching', 'Stopped.'],
  ['The commit was stopped.\n\nlinting', 'Commit', 'Stopped.'],
  [
    "fatal: Unable to create '/a/index.lock': File exists.\n\nremove the file manually to continue.",
    'Commit',
    'Another program is at work in this repository, or has left its lock there. The details name the file.',
  ],
  [
    'You must edit all merge conflicts and then\nmark them as resolved using git add',
    'Continue',
    'There are changes that are not staged. Tick those that belong here, and roll back the others.',
  ],
  [
    'On branch main\nUntracked files:\n\ta\n\nnothing added to commit but untracked files present',
    'Commit',
    'Nothing is staged any more. Somebody else may have committed it.',
  ],
  [
    "linted\nfatal: cannot lock ref 'HEAD': is at ae6dd3 but expected a37144",
    'Commit',
    'Somebody has switched or committed in that moment. Try again.',
  ],
  ['ENOSPC: no space left on device, write', 'Merge', 'The disk is full. Make room, and try again.'],
  [
    '*** Please tell me who you are.\n\nRun\n\n  git config\n\nfatal: no email was given',
    'Commit',
    'Git does not know your name and e-mail yet. The details say how to tell it.',
  ],
  ["fatal: 'a' is already used by worktree at '/b'", 'Checkout', 'That branch is checked out in another worktree.'],
  ['error: open("a"): Permission denied', 'Stage', 'Could not stage: open("a"): Permission denied'],
  ['FATAL: Authentication failed for x\nunable to access', 'Pulling', 'The remote refused these credentials.'],
])('%j while %s', (error, running, line) => expect(shortGitError(error, running)).toBe(line));

test.each([
  ['Warning: you are leaving 1 commit behind, not', '1 commit is on no branch now. Undo leads back there.'],
  ['Warning: you are leaving 12 commits behind', '12 commits are on no branch now. Undo leads back there.'],
  [
    "error: unable to unlink old 'a/b.txt': Operation not permitted\nSwitched to branch 'a'",
    'The branch is switched, but a/b.txt could not be written and is as it was before.',
  ],
  ["no\nSwitched to branch 'a'", 'The branch is switched, but a hook failed.'],
])('%j', (text, line) => expect(switchWarning(text)).toBe(line));

test('how a remote operation went', () => {
  expect([fetchMessage(0, 0), fetchMessage(2, 1)]).toEqual(['Fetched, nothing new', 'Fetched: 2 behind, 1 ahead']);
  expect(fetchMessage(0, 0, 'From /remote\n * [new branch]  a  -> origin/a')).toBe('Fetched');
  expect([pullMessage('Already up to date.'), pullMessage('Fast-forward')]).toEqual(['Already up to date', 'Pulled']);
  expect(pushMessage('Everything up-to-date', null, false)).toBe('Nothing to push');
  const tracks = { branch: 'fix/a', upstream: 'hub/fix/a' };
  expect(pushMessage('', tracks, false)).toBe('Pushed, and fix/a now tracks hub');
  expect(pushMessage('', null, true)).toBe('Force pushed');
  expect([rejectedPush('! [rejected] a -> a (stale info)'), rejectedPush('remote: no')]).toEqual([true, false]);
});
