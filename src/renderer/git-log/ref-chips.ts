import { branchName, type LogCommit } from '../../shared/git.ts';

type RefChip = { label: string; kind: 'head' | 'tag' | 'branch' | 'remote' };

const HEAD = /^HEAD(?: -> |$)/;

export const isHead = ({ refs }: Pick<LogCommit, 'refs'>) => refs.some((ref) => HEAD.test(ref));

/** The names that a commit carries, without where a remote's own HEAD points. */
export function refChips(refs: readonly string[]): RefChip[] {
  return refs
    .filter((ref) => ref !== '' && !/^refs\/remotes\/.*\/HEAD$/.test(ref))
    .map((ref): RefChip => {
      if (HEAD.test(ref)) return { label: branchName(ref.replace('HEAD -> ', '')), kind: 'head' };
      if (ref.startsWith('tag: ')) return { label: ref.replace('tag: refs/tags/', ''), kind: 'tag' };
      return { label: branchName(ref), kind: ref.startsWith('refs/remotes/') ? 'remote' : 'branch' };
    });
}

export const chipTitle = ({ label, kind }: RefChip) =>
  ({ remote: `Remote branch ${label}`, tag: `Tag ${label}`, head: `${label}, checked out`, branch: `Branch ${label}` })[
    kind
  ];

/** The same steps as git takes, in the width of a column: "2 h". */
const UNITS: [unit: string, seconds: number, below: number][] = [
  ['s', 1, 90],
  ['min', 60, 90 * 60],
  ['h', 3_600, 36 * 3_600],
  ['days', 86_400, 14 * 86_400],
  ['weeks', 7 * 86_400, 70 * 86_400],
  ['months', 30 * 86_400, 365 * 86_400],
];

/** How long ago a commit was made, both in seconds. */
export function shortAge(authoredAt: number, now: number): string {
  const age = Math.max(0, now - authoredAt);
  const [unit, seconds] = UNITS.find(([, , below]) => age < below) ?? ['years', 365 * 86_400];
  const count = Math.round(age / seconds);
  return `${count} ${count === 1 ? unit.replace(/s$/, '') || unit : unit}`;
}
