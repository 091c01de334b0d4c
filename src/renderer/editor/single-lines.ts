/** Changes cut to single lines, as far as it can be told which line became which. */
import type { LineChange } from './line-changes.ts';

/** Longer changes are not looked into: each line would be compared with each. */
const MAX_PAIRS = 40_000;
/** Two lines that share less of their words and signs are no longer the same line. */
const ALIKE = 0.5;

export function inSingleLines(old: string[], changes: LineChange[]): LineChange[] {
  return changes.flatMap(({ start, end, lines }) => {
    const pairs = [...pairsOf(old.slice(start, end), lines), [end - start, lines.length] as const];
    let [from, done] = [0, 0];
    const single: LineChange[] = [];
    for (const [was, is] of pairs) {
      const [gone, come] = [was - from, is - done];
      // What lies between two known lines is in order, if nothing came or went there.
      if (gone === come) for (; from < was; from++, done++) single.push(lineAt(start + from, lines[done]!));
      else single.push({ start: start + from, end: start + was, lines: lines.slice(done, is) });
      if (was < end - start) single.push(lineAt(start + was, lines[is]!));
      [from, done] = [was + 1, is + 1];
    }
    return single.filter((change) => change.lines.length !== 1 || change.lines[0] !== old[change.start]);
  });
}

const lineAt = (start: number, line: string): LineChange => ({ start, end: start + 1, lines: [line] });

/** Which lines became which, in order, so that as much as possible of all is alike. */
function pairsOf(before: string[], after: string[]): (readonly [number, number])[] {
  if (before.length * after.length > MAX_PAIRS) return [];
  const [old, now] = [before, after].map((lines) => lines.map((line) => line.match(/[\p{L}\p{N}_$]+|[^\s]/gu) ?? []));
  /** The best from a line of both on to their ends. */
  const best = Array.from({ length: before.length + 1 }, () => Array<number>(after.length + 1).fill(0));
  const worth = (was: number, is: number) => likeness(old![was]!, now![is]!) + best[was + 1]![is + 1]!;
  for (let was = before.length - 1; was >= 0; was--) {
    for (let is = after.length - 1; is >= 0; is--) {
      best[was]![is] = Math.max(best[was + 1]![is]!, best[was]![is + 1]!, worth(was, is));
    }
  }
  const pairs: [number, number][] = [];
  for (let [was, is] = [0, 0]; was < before.length && is < after.length;) {
    if (best[was]![is] === best[was + 1]![is]) was++;
    else if (best[was]![is] === best[was]![is + 1]) is++;
    else pairs.push([was++, is++]);
  }
  return pairs;
}

function likeness(old: string[], now: string[]): number {
  const left = new Map<string, number>();
  for (const word of old) left.set(word, (left.get(word) ?? 0) + 1);
  let shared = 0;
  for (const word of now) {
    const count = left.get(word) ?? 0;
    if (count > 0) shared++;
    left.set(word, count - 1);
  }
  const alike = (2 * shared) / Math.max(1, old.length + now.length);
  return alike < ALIKE ? 0 : alike;
}
