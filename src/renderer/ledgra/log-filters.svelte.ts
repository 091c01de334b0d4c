/** Filters that once showed something useful, offered again when they would now. */
import { readJson, writeText } from '../state/storage.ts';

const KEY = 'tarvik.ledgra.filters';
const MAX_KEPT = 30;
const MAX_SUGGESTIONS = 6;
const LONGEST_FILTER = 200;
/** A filter that shows a single line found what it was typed for: nobody needs it again. */
export const USEFUL_LINES = 2;

const clean = (text: string) => text.trim().slice(0, LONGEST_FILTER);
const same = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
const holds = (text: string, part: string) => text.toLowerCase().includes(part.toLowerCase());
const begins = (text: string, part: string) => text.toLowerCase().startsWith(part.toLowerCase());

export function readFilters(stored: unknown): string[] {
  const texts = (Array.isArray(stored) ? stored : []).filter((entry) => typeof entry === 'string').map(clean);
  return texts.filter((text, at) => text && texts.findIndex((other) => same(other, text)) === at).slice(0, MAX_KEPT);
}

/** The filters after one was used: it replaces the shorter steps that were typed on the way to it. */
export function remember(history: string[], filter: string, linesShown: number): string[] {
  const text = clean(filter);
  const isKnown = history.some((entry) => holds(entry, text) && !same(entry, text));
  if (!text || linesShown < USEFUL_LINES || isKnown) return history;
  return [text, ...history.filter((entry) => !begins(text, entry))].slice(0, MAX_KEPT);
}

/** Those that contain what is typed and pass the test; the ones that begin with it come first. */
export function suggestFilters(history: string[], typed: string, test: (filter: string) => boolean): string[] {
  const text = typed.trim();
  const fitting = history.filter((entry) => holds(entry, text) && !same(entry, text));
  const ordered = [
    ...fitting.filter((entry) => begins(entry, text)),
    ...fitting.filter((entry) => !begins(entry, text)),
  ];
  const suggested: string[] = [];
  for (const entry of ordered) {
    if (suggested.length === MAX_SUGGESTIONS) break;
    if (test(entry)) suggested.push(entry);
  }
  return suggested;
}

class LogFiltersStore {
  history = $state.raw(readFilters(readJson(KEY)));

  remember(filter: string, linesShown: number): void {
    const next = remember(this.history, filter, linesShown);
    if (next === this.history) return;
    this.history = next;
    writeText(KEY, JSON.stringify(next));
  }
}

export const logFilters = new LogFiltersStore();
