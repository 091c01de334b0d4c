import { LcsDiff } from 'monaco-editor/base/common/diff/diff.js';

/**
 * Texts with so much between them are not compared to the end. It counts steps, not time: on a busy machine a short
 * text would be given up too.
 */
const PATIENCE = 1_000;

/** Lines that take the place of those from `start` to before `end`, counted from 0. */
export type LineChange = { start: number; end: number; lines: string[] };

export function lineChanges(before: string[], after: string[]): LineChange[] {
  let steps = 0;
  const sequence = (lines: string[]) => ({ getElements: () => lines });
  const diff = new LcsDiff(sequence(before), sequence(after), () => ++steps <= PATIENCE);
  const { changes } = diff.ComputeDiff(false);
  // What it has found by then leaves lines out.
  if (steps > PATIENCE) return [betweenEnds(before, after)];
  return changes.map((change) => ({
    start: change.originalStart,
    end: change.originalStart + change.originalLength,
    lines: after.slice(change.modifiedStart, change.modifiedStart + change.modifiedLength),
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
