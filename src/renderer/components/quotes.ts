/** Texts from outside, as a question shows them. */
import type { Quote } from '../../shared/dialogs.ts';
import { isRecord } from '../../shared/is-record.ts';

export type EditLine = { sign: '+' | '-'; text: string };

export interface CodeQuote extends Quote {
  lines?: readonly EditLine[];
  /** Tells the language of the text, where the name does not. */
  file?: string;
}

/** Fields of a tool that nobody here knows better. */
export const quotesOf = (fields: Record<string, unknown>): Quote[] =>
  Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => ({
      name,
      text: typeof value === 'string' ? value : JSON.stringify(value, null, isRecord(value) ? 2 : 0),
    }));

/** A line break at the end begins no further line. */
export const linesOf = (text: string): { text: string }[] =>
  text
    .replace(/\n$/, '')
    .split('\n')
    .map((line) => ({ text: line }));

/** More would take the window too long to draw. */
const MOST_LINES = 5_000;
const MOST_SIGNS = 300_000;
/** A single line of so many signs fills several. */
const LONG_LINE = 400;

/** So much of a text as can be drawn, and how long it is, where that does not show at once. */
export function beginningOf<Line extends { text: string }>(
  lines: readonly Line[],
): { shown: Line[]; size: string | null } {
  const shown: Line[] = [];
  let left = MOST_SIGNS;
  for (const line of lines.slice(0, MOST_LINES)) {
    if (left <= 0) break;
    shown.push({ ...line, text: line.text.slice(0, left) });
    left -= line.text.length;
  }
  const only = lines.length === 1 ? lines[0]!.text.length : null;
  if (only === 0) return { shown, size: 'empty' };
  if (lines.length === 0 || (only !== null && only <= LONG_LINE)) return { shown, size: null };
  const isCut = left < 0 || shown.length < lines.length;
  const size = `${(only ?? lines.length).toLocaleString('en')} ${only === null ? 'lines' : 'characters'}`;
  return { shown, size: isCut ? `${size}, the end is not shown` : size };
}

/** So many empty lines may follow each other before they are counted instead. */
const MOST_EMPTY = 5;

/** A line, by its number; or how many empty ones there are from that number on. */
export type Row = { at: number; empty?: number };

/** No number of empty lines leads out of sight what comes after them. */
export function rowsOf(lines: readonly { sign?: string; text: string }[]): Row[] {
  const rows: Row[] = [];
  for (let at = 0; at < lines.length;) {
    const { sign } = lines[at]!;
    let end = at;
    while (end < lines.length && lines[end]!.sign === sign && lines[end]!.text.trim() === '') end++;
    if (end - at > MOST_EMPTY) {
      rows.push({ at, empty: end - at });
      at = end;
    } else rows.push({ at: at++ });
  }
  return rows;
}
