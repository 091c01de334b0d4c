import type { LogCommit } from '../../shared/git.ts';

export type RefChip = { label: string; kind: 'head' | 'tag' | 'branch' | 'remote' };

const HEAD = /^HEAD(?: -> |$)/;

export const isHead = ({ refs }: Pick<LogCommit, 'refs'>) => refs.some((ref) => HEAD.test(ref));

/** The names that a commit carries, without where a remote's own HEAD points. */
export function refChips(refs: readonly string[], localBranches: ReadonlySet<string>): RefChip[] {
  return refs
    .filter((ref) => ref !== '' && !ref.endsWith('/HEAD'))
    .map((ref): RefChip => {
      if (HEAD.test(ref)) return { label: ref.replace('HEAD -> ', ''), kind: 'head' };
      if (ref.startsWith('tag: ')) return { label: ref.slice('tag: '.length), kind: 'tag' };
      return { label: ref, kind: localBranches.has(ref) || !ref.includes('/') ? 'branch' : 'remote' };
    });
}

export const chipTitle = ({ label, kind }: RefChip) =>
  ({ remote: `Remote branch ${label}`, tag: `Tag ${label}`, head: `${label}, checked out`, branch: `Branch ${label}` })[
    kind
  ];

/** "2 hours ago" in the width of a column: "2 h". */
export function shortAge(relativeDate: string): string {
  const [count, unit = ''] = relativeDate.replace(/(,.*)? ago$/, '').split(' ');
  const short = { second: 's', minute: 'min', hour: 'h' }[unit.replace(/s$/, '')] ?? unit;
  return `${count} ${short}`.trim();
}
