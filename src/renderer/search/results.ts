/** What the lists of found text say: the popup and the tool window share it. */
import type { TextSearchResult } from '../../shared/files.ts';
import { counted } from '../../shared/words.ts';
import type { Piece } from '../editor/coloured-code.ts';

export type FoundFile = TextSearchResult['results'][number];
export type Match = FoundFile['matches'][number];

function took(ms: number): string {
  if (ms < 1) return '<1ms';
  return ms < 100 ? `${ms.toFixed(1)}ms` : `${Math.round(ms)}ms`;
}

export function findSummary(query: string, result: TextSearchResult | null, searching: boolean): string {
  if (!query) return '';
  if (searching) return 'Searching…';
  if (!result) return '';
  if (result.error) return result.error;
  const { matchCount, fileCount, elapsedMs, truncated } = result;
  if (matchCount === 0) return 'No results';
  const files = counted(fileCount, 'file');
  return `${matchCount} · ${files} · ${took(elapsedMs)}${truncated ? ' · limited' : ''}`;
}

/** The line around a match, which may be cut short. */
export function matchParts({ text, start, length }: Match): [before: string, hit: string, after: string] {
  const from = Math.min(Math.max(start, 0), text.length);
  const to = Math.min(from + length, text.length);
  return [text.slice(0, from), text.slice(from, to), text.slice(to)];
}

/** The pieces of a line from one place to another. */
export function piecesWithin(pieces: readonly Piece[], from: number, to: number): Piece[] {
  let at = 0;
  return pieces.flatMap(([text, colour]): Piece[] => {
    const start = at;
    at += text.length;
    const part = text.slice(Math.max(0, from - start), Math.max(0, to - start));
    return part ? [[part, colour]] : [];
  });
}

/** A row of the tool window: a file, or one of its matches with its place among all matches. */
export type ListRow = { file: FoundFile; match: Match | null; index: number };

/** The rows under the files that are not folded, and for every match the row that stands for it. */
export function listRows(files: readonly FoundFile[], folded: Readonly<Record<string, true>>) {
  const rows: ListRow[] = [];
  const rowOf: number[] = [];
  for (const file of files) {
    const head = rows.push({ file, match: null, index: -1 }) - 1;
    for (const match of file.matches) {
      const index = rowOf.length;
      rowOf.push(folded[file.relative] ? head : rows.push({ file, match, index }) - 1);
    }
  }
  return { rows, rowOf };
}
