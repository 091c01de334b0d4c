/**
 * What is typed and on its way to no file, since autosave is off, the disk refuses it, others wrote the same lines or
 * Tarvik has ended, would go with the page. It is kept where the page keeps what it remembers, beside the text that it
 * began with, and stands in its file again when that is opened next.
 */
import { isRecord, readJson, readText, removeText, writeText } from '../state/storage.ts';
import type { DocumentTab } from './documents.ts';
import { joinChanges } from './joined-changes.ts';

const KEY = 'tarvik.unsaved:';
/** All that the page remembers shares a few million letters. */
const MOST = 500_000;

/** By path, what this page kept last: another one may have saved that by now, and does not want it back. */
const kept = new Map<string, string>();

export const isKept = (path: string): boolean => readText(`${KEY}${path}`) !== null;

export function keepText({ path, content, baseline, standing }: DocumentTab): void {
  if (kept.get(path) === content) return;
  kept.set(path, content);
  // Half a text would be worse than none.
  if (content.length + baseline.length > MOST) removeText(`${KEY}${path}`);
  else writeText(`${KEY}${path}`, JSON.stringify({ content, baseline, undone: standing === 'undone' }));
}

export function forgetText(path: string): void {
  kept.delete(path);
  removeText(`${KEY}${path}`);
}

/** Puts what was kept into a file that was just read, beside what others wrote there since. */
export async function takeUpText(tab: DocumentTab): Promise<void> {
  const before = readJson(`${KEY}${tab.path}`);
  if (!isRecord(before) || typeof before.content !== 'string' || typeof before.baseline !== 'string') return;
  const { content, baseline, undone } = before as { content: string; baseline: string; undone?: unknown };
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
