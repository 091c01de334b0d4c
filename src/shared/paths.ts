const trimmed = (path: string, separator: string) =>
  path.length > 1 && path.endsWith(separator) ? path.slice(0, -1) : path;

/** What a path is called once a folder that holds it has another one; the same when it lies elsewhere. */
export const movedPath = (path: string, from: string, to: string): string =>
  inside(path, from) ? to + path.slice(from.length) : path;

/** Whether a path is the folder itself or lies below it, with or without a separator at their ends. */
export function inside(path: string, folder: string): boolean {
  // A backslash is part of a name unless a drive stands in front.
  const separator = /^[a-z]:\\/i.test(folder) ? '\\' : '/';
  const [target, place] = [trimmed(path, separator), trimmed(folder, separator)];
  return target === place || target.startsWith(place === separator ? place : place + separator);
}
