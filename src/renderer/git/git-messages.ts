/** What git said, as the one line that the corner has room for. The whole text stays behind "Details". */

const KNOWN: [RegExp, string][] = [
  [/updates were rejected/i, 'The remote has work this branch does not. Pull before pushing.'],
  [
    /no tracking information|no upstream branch/i,
    'This branch does not track a remote one yet. Push it to create one.',
  ],
  [
    /not possible to fast-forward|diverging branches/i,
    'The remote has commits this branch does not, and they have both moved on.',
  ],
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
  [
    /would be overwritten by merge|local changes.*would be overwritten/i,
    'Uncommitted changes here would be overwritten. Commit or stash them first.',
  ],
  [/refusing to merge unrelated histories/i, 'The remote history is unrelated to this one.'],
  [/stale info/i, 'The remote has changed since it was last fetched. Fetch before forcing.'],
];

/** Lines that git prints before it comes to the point. */
const PREAMBLE = /^(hint:|(preparing worktree|head is now at)\b|updating files:)/i;
const LONGEST = 120;

/** `running` is the action as the page names it while it goes on: "Pushing", "Commit". */
export function shortGitError(error: string | undefined, running: string): string {
  const text = (error ?? '').trim();
  if (!text) return `${running} failed`;
  const known = KNOWN.find(([said]) => said.test(text));
  if (known) return known[1];
  const lines = text.split('\n').map((line) => line.trim());
  const point = (lines.find((line) => line && !PREAMBLE.test(line)) ?? text).replace(/^(fatal|error|warning):\s*/i, '');
  const line = point.length > LONGEST ? `${point.slice(0, LONGEST - 3)}...` : point;
  return `Could not ${running.replace(/ing$/, '').toLowerCase()}: ${line}`;
}

/** The remote turned a push down for holding work that this branch lacks. */
export function rejectedPush(error: string): boolean {
  return /updates were rejected|\[rejected\]|non-fast-forward|fetch first/i.test(error);
}

export function fetchMessage(behind: number, ahead: number): string {
  return behind === 0 && ahead === 0 ? 'Fetched, nothing new' : `Fetched: ${behind} behind, ${ahead} ahead`;
}

export const UP_TO_DATE = 'Already up to date';

export function pullMessage(output: string): string {
  return /already up to date/i.test(output) ? UP_TO_DATE : 'Pulled';
}

/** `tracking` is the branch that this push gave an upstream. */
export function pushMessage(output: string, tracking: string | null, forced: boolean): string {
  if (/everything up-to-date/i.test(output)) return 'Nothing to push';
  return `${forced ? 'Force pushed' : 'Pushed'}${tracking === null ? '' : `, and ${tracking} now tracks origin`}`;
}
