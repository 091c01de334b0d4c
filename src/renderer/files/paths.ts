/** Parts of a path, whole or relative. */
export const nameOf = (path: string): string => path.slice(lastSlash(path) + 1);

/** Empty for what lies at the top. */
export const folderOf = (path: string): string => path.slice(0, Math.max(0, lastSlash(path)));

/** Git names a repository inside another one as a folder, with a slash at its end. */
const lastSlash = (path: string): number => path.lastIndexOf('/', path.length - 2);

/** The same place without detours through "." and "..". */
export function straight(path: string): string {
  const parts: string[] = [];
  for (const part of path.split('/')) {
    if (part === '..') parts.pop();
    else if (part && part !== '.') parts.push(part);
  }
  return `/${parts.join('/')}`;
}
