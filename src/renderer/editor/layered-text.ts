/** A text between two steps. Only what is asked for is put together: a log that grows is long, and has many. */
import { type Change, newEnd, oldEnd, takenBack } from './text-changes.ts';

export interface Text {
  read(from: number, to: number): string;
  all(): string;
}

export class TextBefore implements Text {
  #all: string | undefined;

  constructor(
    private after: Text,
    private changes: Change[],
  ) {}

  all(): string {
    return (this.#all ??= takenBack(this.after.all(), this.changes));
  }

  read(from: number, to: number): string {
    if (this.#all !== undefined) return this.#all.slice(Math.max(0, from), to);
    let text = '';
    let at = Math.max(0, from);
    let moved = 0;
    for (const change of this.changes) {
      const { oldPosition, oldText } = change;
      if (oldPosition >= to) break;
      if (at < oldPosition) text += this.after.read(at + moved, oldPosition + moved);
      at = Math.max(at, oldPosition);
      text += oldText.slice(at - oldPosition, to - oldPosition);
      at = Math.max(at, oldEnd(change));
      moved = newEnd(change) - oldEnd(change);
    }
    return at < to ? text + this.after.read(at + moved, to + moved) : text;
  }
}

/** A line that is longer is looked at no further than this. */
const FAR = 500;

/** What stands before a place in its line, or behind it. */
export function lineBefore(text: Text, at: number): string {
  const before = text.read(Math.max(0, at - FAR), at);
  return before.slice(before.lastIndexOf('\n') + 1);
}
export function lineBehind(text: Text, at: number): string {
  return text.read(at, at + FAR).split('\n', 1)[0]!;
}
