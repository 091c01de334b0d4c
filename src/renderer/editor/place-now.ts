import type { Reveal } from './documents.ts';

/** So many lines further on or back an untouched line is more likely to be the one than a changed one close by. */
const NEAR = 20;

type Place = { line: number; column: number; length: number };

interface Lines {
  getLineCount(): number;
  getLineContent(line: number): string;
}

/**
 * Where found text stands by now: lines came and went since the search, and whoever goes from match to match types over
 * them. Text that is gone selects nothing, for the next letter would replace what stands there instead.
 */
export function placeNow({ line, column = 1, length = 0, text, start = 0 }: Reveal, lines: Lines): Place {
  if (text === undefined) return { line, column, length };
  const hit = text.slice(start, start + length);
  const count = lines.getLineCount();
  let changed: { place: Place; away: number } | undefined;
  for (let away = 0; line - away >= 1 || line + away <= count; away++) {
    if (changed && away > changed.away + NEAR) break;
    for (const at of away === 0 ? [line] : [line - away, line + away]) {
      if (at < 1 || at > count) continue;
      const content = lines.getLineContent(at);
      const from = content.startsWith(text, column - 1 - start) ? column - 1 - start : content.indexOf(text);
      if (from >= 0) return { line: at, column: from + start + 1, length };
      // A hit over line ends is known only in part.
      if (changed || away > NEAR || hit === '' || hit.length < length) continue;
      const nearest = nearestIn(content, hit, column - 1);
      if (nearest >= 0) changed = { place: { line: at, column: nearest + 1, length }, away };
    }
  }
  return changed?.place ?? { line, column, length: 0 };
}

function nearestIn(content: string, hit: string, place: number): number {
  const before = content.lastIndexOf(hit, place);
  const after = content.indexOf(hit, place);
  if (before < 0 || after < 0) return Math.max(before, after);
  return place - before < after - place ? before : after;
}
