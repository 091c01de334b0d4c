import { nameOf } from '../files/paths.ts';

/** How the tabs of changes are named: enough to build them again. A source is "work", "staged" or a commit. */
export const diffTabId = (source: string, path: string) => `diff:${source}:${path}`;
export const mediaDiffId = (source: string, path: string) => `media-diff:${source}:${path}`;
export const mergeTabId = (path: string) => `merge:${path}`;

const CHANGE = /^(?:media-)?diff:([^:]+):(.+)$/s;

export function parseChangeId(id: string): { source: string; path: string } | null {
  const [, source, path] = CHANGE.exec(id) ?? [];
  return source === undefined || path === undefined ? null : { source, path };
}

/** What such a tab is called. */
export function changeLabel(id: string): string {
  const { source, path } = parseChangeId(id) ?? {};
  if (source === undefined || path === undefined) return `${nameOf(id.slice(mergeTabId('').length))} (merge)`;
  return source === 'work' || source === 'staged'
    ? `${nameOf(path)} (diff)`
    : `${nameOf(path)} @ ${source.slice(0, 7)}`;
}

/** Whether a tab shows this change, as text or as a picture. */
export const showsChange = (id: string | null, source: string, path: string): boolean =>
  id === diffTabId(source, path) || id === mediaDiffId(source, path);
