import type { BranchInfo } from '../../shared/git.ts';
import { folderOf, nameOf } from '../files/paths.ts';

/** Branches that share the names before their last "/"; those without any lie in the folder "". */
type BranchFolder = { path: string; branches: BranchInfo[] };

/** One level of folders: "origin/feature" stands beside "origin". Inside, the branches keep their order. */
function foldered(branches: readonly BranchInfo[]): BranchFolder[] {
  const folders = new Map<string, BranchInfo[]>();
  for (const branch of branches) {
    const path = folderOf(branch.name);
    const held = folders.get(path);
    if (held) held.push(branch);
    else folders.set(path, [branch]);
  }
  return [...folders]
    .map(([path, held]) => ({ path, branches: held }))
    .sort((a, b) => Number(b.path === '') - Number(a.path === '') || a.path.localeCompare(b.path));
}

/** One line of the list of branches, whose id stays while others come and go. */
export type BranchLine = { id: string } & (
  | { kind: 'title'; title: string }
  | { kind: 'folder'; path: string; count: number; shut: boolean }
  | { kind: 'branch'; branch: BranchInfo; label: string; nested: boolean }
);

/** The current branch by its full name, then local and remote ones, the folders' names before theirs. */
export function branchLines(branches: readonly BranchInfo[], folded: ReadonlySet<string>): BranchLine[] {
  const entry = (branch: BranchInfo, label: string, nested: boolean): BranchLine => ({
    id: `${branch.remote ? 'remote' : 'local'} ${branch.name}`,
    kind: 'branch',
    branch,
    label,
    nested,
  });
  const group = (title: string, members: BranchInfo[]): BranchLine[] => {
    if (members.length === 0) return [];
    const folders = foldered(members).flatMap(({ path, branches: held }): BranchLine[] => {
      const shut = path !== '' && folded.has(path);
      const rows = shut ? [] : held.map((branch) => entry(branch, nameOf(branch.name), path !== ''));
      const folder: BranchLine = { id: `${title}/${path}`, kind: 'folder', path, count: held.length, shut };
      return path === '' ? rows : [folder, ...rows];
    });
    return [{ id: title, kind: 'title', title }, ...folders];
  };
  const current = branches.find((branch) => branch.current);
  return [
    ...(current
      ? [{ id: 'Current', kind: 'title', title: 'Current' } as const, entry(current, current.name, false)]
      : []),
    ...group(
      'Local',
      branches.filter((branch) => !branch.remote && !branch.current),
    ),
    ...group(
      'Remote',
      branches.filter((branch) => branch.remote),
    ),
  ];
}

/** How far a branch and its upstream have moved apart: "↑2↓1". */
export function trackText({ ahead, behind }: Pick<BranchInfo, 'ahead' | 'behind'>): string {
  return (ahead > 0 ? `↑${ahead}` : '') + (behind > 0 ? `↓${behind}` : '');
}
