import type { editor } from 'monaco-editor';
import { LcsDiff } from 'monaco-editor/base/common/diff/diff.js';

/** Texts with little in common are not compared to the end: the rest counts as changed. */
const PATIENCE_MS = 50;

/** The edits that turn one text into another. Lines that both have are left alone, and with them what stands there. */
export function changedLines(before: string[], after: string[]): editor.IIdentifiedSingleEditOperation[] {
  const until = performance.now() + PATIENCE_MS;
  const sequence = (lines: string[]) => ({ getElements: () => lines });
  const { changes } = new LcsDiff(sequence(before), sequence(after), () => performance.now() < until).ComputeDiff(
    false,
  );

  const startOf = (line: number) => ({ line: line + 1, column: 1 });
  const endOf = (line: number) => ({ line: line + 1, column: before[line]!.length + 1 });
  return changes.map((change) => {
    const [first, next] = [change.originalStart, change.originalStart + change.originalLength];
    const lines = after.slice(change.modifiedStart, change.modifiedStart + change.modifiedLength);
    const isNew = next === first;
    if (!isNew && lines.length > 0) return edit(startOf(first), endOf(next - 1), lines.join('\n'));
    // Whole lines come and go with the line feed behind them; the last ones with the one before them.
    if (next === before.length)
      return edit(endOf(first - 1), endOf(next - 1), lines.map((line) => `\n${line}`).join(''));
    return {
      ...edit(startOf(first), startOf(next), lines.map((line) => `${line}\n`).join('')),
      forceMoveMarkers: isNew,
    };
  });
}

type Place = { line: number; column: number };

const edit = (start: Place, end: Place, text: string) => ({
  range: {
    startLineNumber: start.line,
    startColumn: start.column,
    endLineNumber: end.line,
    endColumn: end.column,
  },
  text,
});
