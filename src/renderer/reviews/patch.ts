/** A changed file's patch as rows to draw, and where comments sit on them. */
import type { LineComment, PullThread } from '../../shared/github.ts';
import { locate } from '../comments/line-notes.ts';

export type PatchRow = {
  kind: 'hunk' | 'add' | 'del' | 'context' | 'note';
  text: string;
  /** In the file as it was, and as it is. */
  oldLine: number | null;
  newLine: number | null;
};

export type Anchor = Pick<LineComment, 'side' | 'line'>;

/** A line that somebody writes about. */
export type Place = Anchor & {
  path: string;
  /** The line itself, by which it is found again. */
  code: string;
  /** The same with the lines around it: by itself one "}" is like the next. */
  near?: string;
  /** It is not among the changes any more: GitHub would refuse a comment there. */
  isGone?: boolean;
};

const HUNK = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/;

export function parsePatchRows(patch: string): PatchRow[] {
  const rows: PatchRow[] = [];
  let [oldLine, newLine] = [0, 0];
  for (const piece of patch.split('\n')) {
    const hunk = HUNK.exec(piece);
    if (hunk) [oldLine, newLine] = [Number(hunk[1]), Number(hunk[2])];
    if (hunk) rows.push({ kind: 'hunk', text: piece, oldLine: null, newLine: null });
    if (hunk || rows.length === 0) continue;
    const text = piece.slice(1);
    const sign = piece[0] ?? ' ';
    if (sign === '+') rows.push({ kind: 'add', text, oldLine: null, newLine: newLine++ });
    else if (sign === '-') rows.push({ kind: 'del', text, oldLine: oldLine++, newLine: null });
    else if (sign === ' ') rows.push({ kind: 'context', text, oldLine: oldLine++, newLine: newLine++ });
    else if (sign === '\\') rows.push({ kind: 'note', text: text.trim(), oldLine: null, newLine: null });
  }
  const last = rows.at(-1);
  // What follows the last line feed is no line.
  if (last?.kind === 'context' && last.text === '' && patch.endsWith('\n')) rows.pop();
  return rows;
}

/** Where a comment on this row belongs: what is still there is spoken of as it is now. */
export function anchorOf({ oldLine, newLine }: PatchRow): Anchor | null {
  if (newLine !== null) return { side: 'RIGHT', line: newLine };
  return oldLine === null ? null : { side: 'LEFT', line: oldLine };
}

export const anchorKey = ({ side, line }: Anchor): string => `${side}:${line}`;

/** The lines that can be commented on that side, each at its place; between hunks there are none. */
export function linesOn(side: Anchor['side'], rows: readonly PatchRow[]): string[] {
  const lines: string[] = [];
  for (const row of rows) {
    const anchor = anchorOf(row);
    if (anchor?.side === side) lines[anchor.line - 1] = row.text;
  }
  return lines;
}

export const nearOf = (lines: readonly string[], line: number): string =>
  [line - 2, line - 1, line].map((at) => lines[at] ?? '').join('\n');

/** Where a place is among the lines of its side now. */
export function follow<P extends Place>(place: P, lines: string[]): P {
  const { line, code, near } = place;
  // One more at either end, so that the first and the last line have neighbours too.
  const padded = ['', ...Array.from(lines, (text) => text ?? ''), ''];
  const ways: [code: string, among: string[]][] = [];
  if (near !== undefined) ways.push([near, padded], [near.split('\n').slice(0, 2).join('\n'), padded]);
  // Without a word of its own it could be any.
  if (near === undefined || /\w/.test(code)) ways.push([code, lines]);
  for (const [wanted, among] of ways) {
    const { start, found } = locate({ start: line, end: line, code: wanted }, among);
    if (found && lines[start - 1] === code) return { ...place, line: start, near: nearOf(lines, start), isGone: false };
  }
  return { ...place, isGone: true };
}

const threadAnchor = ({ side, line }: PullThread): string | null => (line === null ? null : anchorKey({ side, line }));

export function threadsByRow(threads: readonly PullThread[], path: string): Map<string, PullThread[]> {
  const found = new Map<string, PullThread[]>();
  for (const thread of threads) {
    const key = thread.path === path ? threadAnchor(thread) : null;
    if (key !== null) found.set(key, [...(found.get(key) ?? []), thread]);
  }
  return found;
}

/** Those whose lines are not in the pull request any more. */
export const detachedThreads = (threads: readonly PullThread[], path: string): PullThread[] =>
  threads.filter((thread) => thread.path === path && thread.line === null);

export const openThreadCount = (threads: readonly PullThread[], path: string): number =>
  threads.filter((thread) => thread.path === path && !thread.resolved).length;
