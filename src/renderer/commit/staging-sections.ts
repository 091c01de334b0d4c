/** Which list of the commit window each changed file stands in, and what its box and its menu stand for. */
import type { GitChange } from '../../shared/git.ts';

/** A file that is staged and was changed again since. */
export type ListedChange = GitChange & { partial?: true };

interface StagingSections {
  staged: ListedChange[];
  changed: ListedChange[];
  unversioned: ListedChange[];
}

/** Each file stands in one list: one that was changed after it was staged among the changes, half ticked. */
export function stagingSections(staged: readonly GitChange[], unstaged: readonly GitChange[]): StagingSections {
  const stagedAt = new Map(staged.map((change) => [change.path, change]));
  const split = new Set<string>();
  const sections: StagingSections = { staged: [], changed: [], unversioned: [] };
  for (const change of unstaged) {
    const earlier = stagedAt.get(change.path);
    if (change.status === 'untracked') sections.unversioned.push(change);
    else if (!earlier) sections.changed.push(change);
    else {
      split.add(change.path);
      const { originalPath } = earlier;
      sections.changed.push({
        ...change,
        partial: true,
        status: change.status === 'deleted' ? 'deleted' : earlier.status,
        ...(originalPath === undefined ? {} : { originalPath }),
      });
    }
  }
  sections.staged = staged.filter((change) => !split.has(change.path));
  return sections;
}

/** How much of a folder is staged. */
export function folderState(files: readonly ListedChange[]): 'all' | 'some' | 'none' {
  if (files.every((file) => file.staged)) return 'all';
  return files.some((file) => file.staged || file.partial) ? 'some' : 'none';
}

/** What a row's menu acts on: the ticked files are a selection, which a click on one of them means as a whole. */
export function actingFiles(row: readonly ListedChange[], staged: readonly GitChange[]): readonly GitChange[] {
  const ticked = new Set(staged.map((change) => change.path));
  const isSelection = staged.length > 1 && row.every((file) => file.staged && ticked.has(file.path));
  return isSelection && row.length > 0 ? staged : row;
}
