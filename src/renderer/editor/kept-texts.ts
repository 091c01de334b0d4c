/**
 * What is typed and on its way to no file, since autosave is off, the disk refuses it, others wrote the same lines or
 * Tarvik has ended, would go with the page. It is kept beside the text that it began with, and stands in its file again
 * when that is opened next.
 */
import type { Place } from '../../shared/keeper.ts';
import { isRecord, readText, removeText, writeText } from '../state/storage.ts';
import type { DocumentTab } from './documents.ts';
import { joinChanges } from './joined-changes.ts';

const placeOf = (path: string): Place => `tarvik.unsaved:${path}`;

type Version = { content: string; baseline: string; undone?: unknown };

const isVersion = (value: unknown): value is Version =>
  isRecord(value) && typeof value.content === 'string' && typeof value.baseline === 'string';

export const isKept = (path: string): boolean => readText(placeOf(path)) !== null;

export function keepText({ path, content, baseline, standing }: DocumentTab): void {
  writeText(placeOf(path), JSON.stringify({ content, baseline, undone: standing === 'undone' }));
}

export const forgetText = (path: string): void => removeText(placeOf(path));

/** Puts what was kept into a file that was just read, beside what others wrote there since. */
export async function takeUpText(tab: DocumentTab): Promise<void> {
  const kept: unknown[] = [JSON.parse(readText(placeOf(tab.path)) ?? '[]')].flat();
  const [first, ...others] = kept.filter(isVersion);
  if (!first) return;
  const { baseline, undone } = first;
  // Other windows have ended with texts of their own.
  const content = others.reduce((all, one) => joinChanges(one.baseline, one.content, all, 'both'), first.content);
  if (!tab.stamp) {
    const [now] = await tarvik.fileStamps([tab.path]).catch(() => []);
    const standing = now?.exists === false ? 'deleted' : 'conflict';
    Object.assign(tab, { content, baseline, dirty: true, standing, error: undefined });
    return;
  }
  const theirs = tab.content;
  const joined = joinChanges(baseline, content, theirs);
  if (joined === null) Object.assign(tab, { content, baseline, dirty: true, standing: 'conflict' });
  else if (joined === theirs) forgetText(tab.path);
  else Object.assign(tab, { content: joined, dirty: true, ...(undone === true && { standing: 'undone' }) });
}
