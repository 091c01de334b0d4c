/** What came and went from one text to the next, by letters. */
import { changedLines } from './changed-lines.ts';

/**
 * The old position counts in the text before a step, the new one in the text after it. The changes of a step stand in
 * their order and do not overlap.
 */
export type Change = { oldPosition: number; oldText: string; newPosition: number; newText: string };

export const inverse = ({ oldPosition, oldText, newPosition, newText }: Change): Change => ({
  oldPosition: newPosition,
  oldText: newText,
  newPosition: oldPosition,
  newText: oldText,
});

export const oldEnd = (change: Change) => change.oldPosition + change.oldText.length;
export const newEnd = (change: Change) => change.newPosition + change.newText.length;
export const growth = (change: Change) => change.newText.length - change.oldText.length;

export const growthOf = (changes: Change[]) => changes.reduce((sum, change) => sum + growth(change), 0);

export function applied(text: string, changes: Change[]): string {
  const parts: string[] = [];
  let done = 0;
  for (const change of changes) {
    parts.push(text.slice(done, change.oldPosition), change.newText);
    done = oldEnd(change);
  }
  return parts.join('') + text.slice(done);
}

export const takenBack = (text: string, changes: Change[]): string => applied(text, changes.map(inverse));

export function changesBetween(before: string, after: string): Change[] {
  if (before === after) return [];
  const lines = before.split('\n');
  const starts = [0];
  for (const line of lines) starts.push(starts.at(-1)! + line.length + 1);
  let grown = 0;
  return changedLines(lines, after.split('\n')).map(({ range, text }) => {
    const from = starts[range.startLineNumber - 1]! + range.startColumn - 1;
    const to = starts[range.endLineNumber - 1]! + range.endColumn - 1;
    const change = {
      oldPosition: from,
      oldText: before.slice(from, to),
      newPosition: from + grown,
      newText: text ?? '',
    };
    grown += growth(change);
    return change;
  });
}
