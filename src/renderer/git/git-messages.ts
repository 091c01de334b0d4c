/** What git said, as the one line that the corner has room for. The whole text stays behind "Details". */

/** Git has each branch checked out in one place only. */
const HELD = /already (?:checked out|used by worktree) at '(.+)'/;
const DIVERGED = /not possible to fast-forward|diverging branches/i;

type Known = [said: RegExp, line: string];

const KNOWN: Known[] = [
  [/^the (operation|commit) was stopped/i, 'Stopped.'],
  [/detected dubious ownership/i, 'This repository belongs to somebody else. The details say how to trust it.'],
  [
    /would be overwritten by merge|local changes.*would be overwritten/i,
    'Uncommitted changes here would be overwritten. Commit or stash them first.',
  ],
  [
    /cannot update submodule/i,
    'Uncommitted changes inside a submodule are in the way. Commit or stash them there first.',
  ],
  [/^CONFLICT \(/m, 'Stopped at conflicts. Resolve them to continue.'],
  [
    /cannot (rebase|pull with rebase): (you have unstaged|your index contains)/i,
    'Uncommitted changes are in the way. Commit or stash them first.',
  ],
  [
    /index\.lock': file exists|unable to write index/i,
    'Another program is at work in this repository, or has left its lock there. The details name the file.',
  ],
  [
    /nothing (added )?to commit|no changes added to commit/i,
    'Nothing is staged any more. Somebody else may have committed it.',
  ],
  [/prevented an empty git commit/i, 'After its hooks had laid the files out, nothing was left to commit.'],
  // Where nothing is in conflict, git says so of all that is not staged.
  [
    /you must edit all merge conflicts/i,
    'There are changes that are not staged. Tick those that belong here, and roll back the others.',
  ],
  [/cannot lock ref 'HEAD': is at \S+ but expected/i, 'Somebody has switched or committed in that moment. Try again.'],
  [/no space left on device|out of diskspace/i, 'The disk is full. Make room, and try again.'],
  [/please tell me who you are/i, 'Git does not know your name and e-mail yet. The details say how to tell it.'],
  [HELD, 'That branch is checked out in another worktree.'],
  [/refusing to merge unrelated histories/i, 'The remote history is unrelated to this one.'],
];

/** A file or a hook of this machine can be denied or unreachable in the same words. */
const KNOWN_OF_REMOTES: Known[] = [
  [/updates were rejected/i, 'The remote has work this branch does not. Pull before pushing.'],
  [
    /no tracking information|no upstream branch/i,
    'This branch does not track a remote one yet. Push it to create one.',
  ],
  [DIVERGED, 'The remote has commits this branch does not, and they have both moved on.'],
  [
    /could not read username|authentication failed|permission denied|403 forbidden/i,
    'The remote refused these credentials.',
  ],
  [
    /could not resolve host|unable to access|connection timed out|connection refused|network is unreachable/i,
    'The remote could not be reached.',
  ],
  [
    /does not appear to be a git repository|no such remote|no configured push destination/i,
    'This repository has no remote to reach.',
  ],
  [/src refspec \S+ does not match any/i, 'This branch has no commit to push yet.'],
  [/stale info/i, 'The remote has changed since it was last fetched. Fetch before forcing.'],
];

/** Lines that git and servers print before they come to the point. */
const PREAMBLE = [
  /^(hint:|(preparing worktree|head is now at)\b|updating files:|auto-merging )/i,
  // Where it was, and what went well.
  /^(from|to) \S+$|^[*+-] |^[0-9a-f]{7,}\.\.|^remote:\s*$/i,
  // What stands behind all that a hook has said.
  /^husky - \S+ script failed|potentially fixable with the `--fix` option|^✖\s+found \d+ problems|^ⓘ\s+get help:/i,
];
/** Lefthook lists below what they said how long each of its jobs took. */
const REFUSED_JOB = /^│ .+ › exit status \d+\n([^]*?)^[│─]/m;
const GAVE_UP = /^error: failed to push some refs/m;
const LONGEST = 120;

/** What git said, in words for the developer, where they are known. */
export const knownGitError = (text: string, known = KNOWN): string | undefined =>
  known.find(([said]) => said.test(text))?.[1];

/** What git could do, but nobody may want: the whole sentence. */
export const wouldHarm = (error: string): string | undefined => /^this would .*/.exec(error)?.[0];

/** `running` is the action as the page names it while it goes on: "Pushing", "Commit". */
export function shortGitError(error: string | undefined, running: string): string {
  const text = (error ?? '').trim();
  if (!text) return `${running} failed`;
  // As of a commit for which nothing is staged.
  if (running === 'Revert' && /nothing to commit/i.test(text)) return 'Revert: this branch has none of those changes.';
  const isRemote = running.endsWith('ing');
  const known = knownGitError(text, isRemote ? [...KNOWN, ...KNOWN_OF_REMOTES] : KNOWN);
  if (known) return known;
  const harm = wouldHarm(text);
  if (harm) return `Could not ${running.toLowerCase()}: ${harm}`;
  const lines = (REFUSED_JOB.exec(text)?.[1]!.trim() || text).split('\n').map((line) => line.trim());
  // What a remote refuses git lists branch by branch: without a list it was a hook of this machine.
  const isHeldHere = GAVE_UP.test(text) && !/^\s*! \[/m.test(text);
  const pointless = isHeldHere ? [...PREAMBLE, GAVE_UP] : PREAMBLE;
  const said = lines.filter((line) => line && !pointless.some((one) => one.test(line)));
  // Hooks print what they do before one of them refuses, and perhaps what went well after that. What goes on ends in a
  // commit, too.
  const refused = () => said.find((line) => /^(error\b|\[error\])|\.{4}Failed$/i.test(line)) ?? said.at(-1);
  // Git warns first, and then says why it has stopped.
  const first = () => said.find((line) => !/^warning:/i.test(line)) ?? said[0];
  const reason = (isHeldHere || ['Commit', 'Continue'].includes(running) ? refused() : first()) ?? text;
  // pre-commit has its results in a column.
  const point = reason
    .replace(/^(((fatal|error|warning|remote):|\[error\])\s*)+/i, '')
    .replace(/\.{4,}Failed$/, ': Failed');
  const line = point.length > LONGEST ? `${point.slice(0, LONGEST - 3)}...` : point;
  return `Could not ${running.replace(/ing$/, '').toLowerCase()}: ${line}`;
}

/** The worktree because of which git refused a branch. */
export const heldByWorktree = (error: string): string | null => HELD.exec(error)?.[1] ?? null;

/** What `git checkout` has to say although it has switched. */
export function switchWarning(text: string): string {
  const kept = /^error: unable to .*'(.+)'/m.exec(text)?.[1];
  if (kept !== undefined) return `The branch is switched, but ${kept} could not be written and is as it was before.`;
  const left = /you are leaving (\d+) commit/.exec(text)?.[1];
  if (left === undefined) return 'The branch is switched, but a hook failed.';
  return `${left === '1' ? '1 commit is' : `${left} commits are`} on no branch now. Undo leads back there.`;
}

/** The remote turned a push down for holding work that this branch lacks. */
export function rejectedPush(error: string): boolean {
  return /updates were rejected|\[rejected\]|non-fast-forward|fetch first/i.test(error);
}

/** A pull found commits on both sides, and nobody has chosen how to bring them together. */
export const divergedPull = (error: string): boolean => DIVERGED.test(error);

/** What came may be for other branches only; git then lists where it went. */
export function fetchMessage(behind: number, ahead: number, output = ''): string {
  if (behind > 0 || ahead > 0) return `Fetched: ${behind} behind, ${ahead} ahead`;
  return / -> /.test(output) ? 'Fetched' : 'Fetched, nothing new';
}

export function pullMessage(output: string): string {
  return /already up to date/i.test(output) ? 'Already up to date' : 'Pulled';
}

/** `tracks` is the branch that this push gave an upstream, which may go by another name on the remote. */
export function pushMessage(
  output: string,
  tracks: { branch: string; upstream: string } | null,
  forced: boolean,
): string {
  if (/everything up-to-date/i.test(output)) return 'Nothing to push';
  const pushed = forced ? 'Force pushed' : 'Pushed';
  if (tracks === null) return pushed;
  const { branch, upstream } = tracks;
  const remote = upstream.endsWith(`/${branch}`) ? upstream.slice(0, -branch.length - 1) : upstream;
  return `${pushed}, and ${branch} now tracks ${remote}`;
}
