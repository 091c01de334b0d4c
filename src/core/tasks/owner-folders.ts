import { readdirSync, statSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';

/**
 * The folders that a program's lines speak of: a package's, which a line names by its place or by its name alone, else the
 * one that the program was started in.
 */
export function ownerFolders(folder: string): (owner: string | undefined) => string {
  const known = new Map<string, string>();
  return (owner) => {
    if (owner === undefined) return folder;
    const found = known.get(owner) ?? find(folder, owner) ?? folder;
    known.set(owner, found);
    return found;
  };
}

function find(folder: string, owner: string): string | undefined {
  const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
  const own = resolve(folder, owner);
  if (isFolder(own)) return own;
  const groups = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  return groups.map((group) => join(folder, group.name, basename(owner))).find(isFolder);
}
