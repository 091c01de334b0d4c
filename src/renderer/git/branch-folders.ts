import type { BranchInfo } from '../../shared/git.ts';
import { folderOf } from '../files/paths.ts';

/** Branches that share the names before their last "/"; those without any lie in the folder "". */
export type BranchFolder = { path: string; branches: BranchInfo[] };

/** One level of folders: "origin/feature" stands beside "origin". Inside, the branches keep their order. */
export function foldered(branches: readonly BranchInfo[]): BranchFolder[] {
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

/** How far a branch and its upstream have moved apart: "↑2↓1". */
export function trackText({ ahead, behind }: Pick<BranchInfo, 'ahead' | 'behind'>): string {
  return (ahead > 0 ? `↑${ahead}` : '') + (behind > 0 ? `↓${behind}` : '');
}
