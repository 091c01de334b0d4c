/** Changed files arranged for display. Paths are relative to the repository, with "/" between their parts. */
import { folderOf } from '../files/paths.ts';

export type FolderEntry<T> = {
  kind: 'dir';
  /** The innermost folder of a chain of folders that hold nothing but each other; the label names them all. */
  path: string;
  label: string;
  children: TreeEntry<T>[];
  /** Every file below, at any depth. */
  files: T[];
};
export type TreeEntry<T> = FolderEntry<T> | { kind: 'file'; change: T };

type Folder<T> = { folders: Map<string, Folder<T>>; own: T[] };
const folder = <T>(): Folder<T> => ({ folders: new Map(), own: [] });

/** Keeps the order of the files given: sort first where another one is wanted. */
export function buildChangeTree<T>(changes: readonly T[], pathOf: (change: T) => string): TreeEntry<T>[] {
  const top = folder<T>();
  for (const change of changes) {
    const parts = pathOf(change).split('/');
    // A repository inside this one is listed as a folder.
    if (parts.pop() === '') continue;
    let place = top;
    for (const part of parts) {
      const next = place.folders.get(part) ?? folder<T>();
      place.folders.set(part, next);
      place = next;
    }
    place.own.push(change);
  }
  return entriesOf(top, '');
}

function entriesOf<T>(place: Folder<T>, path: string): TreeEntry<T>[] {
  const folders = [...place.folders].map(([name, inner]) => folderEntry(name, inner, path));
  return [...folders, ...place.own.map((change) => ({ kind: 'file', change }) as const)];
}

function folderEntry<T>(name: string, inner: Folder<T>, above: string): FolderEntry<T> {
  let label = name;
  while (inner.own.length === 0 && inner.folders.size === 1) {
    const [[next, deeper]] = inner.folders as unknown as [[string, Folder<T>]];
    label += `/${next}`;
    inner = deeper;
  }
  const path = above + label;
  return { kind: 'dir', path, label, children: entriesOf(inner, `${path}/`), files: filesOf(inner) };
}

function filesOf<T>(place: Folder<T>): T[] {
  return [...place.own, ...[...place.folders.values()].flatMap(filesOf)];
}

/** By folder, then by path; files of the top folder come first. */
export function sortChanges<T extends { path: string }>(changes: readonly T[]): T[] {
  return [...changes].sort((a, b) => folderOf(a.path).localeCompare(folderOf(b.path)) || a.path.localeCompare(b.path));
}
