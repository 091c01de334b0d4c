import { LcsDiff } from 'monaco-editor/base/common/diff/diff.js';

/**
 * Texts with so much between them are not compared to the end. It counts steps, not time: on a busy machine a short
 * text would be given up too.
 */
const PATIENCE = 1_000;

/** Lines that take the place of those from `start` to before `end`, counted from 0. */
export type LineChange = { start: number; end: number; lines: string[] };

export function lineChanges(before: string[], after: string[]): LineChange[] {
  // Mostly that is little of a long text, and each line that is compared costs more than one that is the same.
  const between = betweenEnds(before, after);
  const { start, end, lines } = between;
  if (start === end && lines.length === 0) return [];
  let steps = 0;
  const sequence = (lines: string[]) => ({ getElements: () => lines });
  const diff = new LcsDiff(sequence(before.slice(start, end)), sequence(lines), () => ++steps <= PATIENCE);
  const { changes } = diff.ComputeDiff(false);
  // What it has found by then leaves lines out.
  if (steps > PATIENCE) return [between];
  return changes.map((change) => ({
    start: start + change.originalStart,
    end: start + change.originalStart + change.originalLength,
    lines: lines.slice(change.modifiedStart, change.modifiedStart + change.modifiedLength),
  }));
}

/** All that lies between the lines that both begin with and those that both end with. */
function betweenEnds(before: string[], after: string[]): LineChange {
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  return { start: head, end: before.length - tail, lines: after.slice(head, after.length - tail) };
}
