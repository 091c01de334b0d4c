/** How the tabs of changes are named: enough to build them again. A source is "work", "staged" or a commit. */
export const diffTabId = (source: string, path: string) => `diff:${source}:${path}`;
export const mediaDiffId = (source: string, path: string) => `media-diff:${source}:${path}`;
export const mergeTabId = (path: string) => `merge:${path}`;

const CHANGE = /^(?:media-)?diff:([^:]+):(.+)$/s;

export function parseChangeId(id: string): { source: string; path: string } | null {
  const [, source, path] = CHANGE.exec(id) ?? [];
  return source === undefined || path === undefined ? null : { source, path };
}

/** Whether a tab shows this change, as text or as a picture. */
export const showsChange = (id: string | null, source: string, path: string): boolean =>
  id === diffTabId(source, path) || id === mediaDiffId(source, path);
