const trimmed = (path: string, separator: string) =>
  path.length > 1 && path.endsWith(separator) ? path.slice(0, -1) : path;

/** Whether a path is the folder itself or lies below it, with or without a separator at their ends. */
export function inside(path: string, folder: string): boolean {
  // A backslash is part of a name unless a drive stands in front.
  const separator = /^[a-z]:\\/i.test(folder) ? '\\' : '/';
  const [target, place] = [trimmed(path, separator), trimmed(folder, separator)];
  return target === place || target.startsWith(place === separator ? place : place + separator);
}
