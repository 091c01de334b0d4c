import { LcsDiff } from 'monaco-editor/base/common/diff/diff.js';

/** Texts with little in common are not compared to the end: the rest counts as changed. */
const PATIENCE_MS = 50;

/** Lines that take the place of those from `start` to before `end`, counted from 0. */
export type LineChange = { start: number; end: number; lines: string[] };

export function lineChanges(before: string[], after: string[]): LineChange[] {
  const until = performance.now() + PATIENCE_MS;
  const sequence = (lines: string[]) => ({ getElements: () => lines });
  const diff = new LcsDiff(sequence(before), sequence(after), () => performance.now() < until);
  return diff.ComputeDiff(false).changes.map((change) => ({
    start: change.originalStart,
    end: change.originalStart + change.originalLength,
    lines: after.slice(change.modifiedStart, change.modifiedStart + change.modifiedLength),
  }));
}
