/** A developer's own comments on lines of a diff, until an agent gets them as one message. */
import { isRecord } from '../state/storage.ts';
import type { LineChange } from '../diffs/take-change.ts';

export interface LineNote {
  id: string;
  /** The checkout's root folder. */
  root: string;
  path: string;
  /** The diff it was written on: "work", "staged" or a commit's hash. */
  source: string;
  /** "old": the lines as they were before the change. */
  side: 'new' | 'old';
  start: number;
  end: number;
  /** The lines themselves, by which they are found again. */
  code: string;
  body: string;
}

type Lines = Pick<LineNote, 'start' | 'end' | 'code'>;

const MAX_LINES = 60;
const QUOTED_LINES = 12;

export function codeOf(lines: string[], start: number, end: number): string {
  return lines.slice(start - 1, Math.min(end, start + MAX_LINES - 1)).join('\n');
}

export const linesOf = ({ start, end }: Pick<LineNote, 'start' | 'end'>): string =>
  start === end ? String(start) : `${start}-${end}`;

export const placeOf = (note: LineNote): string => `${note.path}:${linesOf(note)}`;

export function sortNotes(notes: readonly LineNote[]): LineNote[] {
  return notes.toSorted((a, b) => a.path.localeCompare(b.path) || a.start - b.start || a.end - b.end);
}

/** Uncommitted changes are one subject, whichever side of the index they stand on. */
export function sameFile(note: LineNote, path: string, source: string): boolean {
  const subject = (name: string) => (name === 'staged' ? 'work' : name);
  return note.path === path && subject(note.source) === subject(source);
}

/** A note as it was stored; null when it is none. */
export function noteOf(value: unknown): LineNote | null {
  if (!isRecord(value)) return null;
  const { id, root, path, source, side, start, end, code, body } = value;
  const words = [id, root, path, source, body].every((text) => typeof text === 'string' && text !== '');
  const place =
    Number.isInteger(start) && Number.isInteger(end) && (start as number) >= 1 && (end as number) >= (start as number);
  if (!words || !place || (side !== 'new' && side !== 'old') || typeof code !== 'string') return null;
  return { id, root, path, source, side, start, end, code, body } as LineNote;
}

/** Where a note's lines stand now: at their old place, else the nearest place that holds the same. */
export function locate(note: Lines, lines: string[]): { start: number; end: number; found: boolean } {
  const wanted = note.code.split('\n');
  const span = note.end - note.start;
  const standsAt = (start: number) =>
    start >= 1 &&
    start + wanted.length - 1 <= lines.length &&
    wanted.every((line, index) => lines[start - 1 + index] === line);
  const at = (start: number) => ({ start, end: start + span, found: true });

  if (standsAt(note.start)) return at(note.start);
  if (wanted.some((line) => line.trim() !== '')) {
    for (let distance = 1; distance <= lines.length; distance += 1) {
      const start = [note.start - distance, note.start + distance].find(standsAt);
      if (start !== undefined) return at(start);
    }
  }
  const end = Math.max(1, Math.min(note.end, lines.length));
  return { start: Math.min(note.start, end), end, found: false };
}

/** The line of the changed file that stands where a line of the old one did. */
export function newLineFor(line: number, changes: readonly LineChange[]): number {
  let shift = 0;
  for (const change of changes) {
    const oldEnd = change.originalEndLineNumber || change.originalStartLineNumber;
    const newEnd = change.modifiedEndLineNumber || change.modifiedStartLineNumber;
    if (line > oldEnd) {
      shift = newEnd - oldEnd;
      continue;
    }
    if (change.originalEndLineNumber !== 0 && line >= change.originalStartLineNumber) return Math.max(1, newEnd);
    break;
  }
  return Math.max(1, line + shift);
}

/** All notes as one message to an agent. */
export function reviewMessage(notes: readonly LineNote[], overall: string): string {
  const opening =
    notes.length === 1
      ? 'I reviewed the changes and left a comment. Please address it.'
      : `I reviewed the changes and left ${notes.length} comments. Please address each of them.`;
  const paragraphs = sortNotes(notes).map(
    (note, index) => `${index + 1}. ${heading(note)}\n${quoted(note.code)}\n${note.body.trim()}`,
  );
  return [opening, overall.trim(), ...paragraphs].filter(Boolean).join('\n\n');
}

function heading(note: LineNote): string {
  const lines = note.start === note.end ? 'line' : 'lines';
  const removed = note.side === 'old' ? ` (removed ${lines}, numbered as before the change)` : '';
  const commit = sameFile(note, note.path, 'work') ? '' : ` (in commit ${note.source.slice(0, 10)})`;
  return placeOf(note) + removed + commit;
}

function quoted(code: string): string {
  const lines = code.split('\n');
  const left = lines.length - QUOTED_LINES;
  const longest = Math.max(0, ...(code.match(/`+/g) ?? []).map((run) => run.length));
  const fence = '`'.repeat(Math.max(3, longest + 1));
  const shown = [...lines.slice(0, QUOTED_LINES), ...(left > 0 ? [`... ${left} more lines`] : [])];
  return [fence, ...shown, fence].join('\n');
}

/** Agents of one name are numbered in their order. */
export function agentLabels(names: readonly string[]): string[] {
  return names.map((name, index) => {
    if (names.indexOf(name) === names.lastIndexOf(name)) return name;
    return `${name} ${names.slice(0, index + 1).filter((other) => other === name).length}`;
  });
}
