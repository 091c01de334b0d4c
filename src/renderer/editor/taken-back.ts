/** Whether others took back what a step did. Words tell it: a comparison may find the same line one letter earlier. */
import { lineBefore, lineBehind, type Text, TextBefore } from './layered-text.ts';
import { applied, type Change, newEnd, oldEnd } from './text-changes.ts';

const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}_$]+/gu) ?? [];
const isWordSign = (sign = ' '): boolean => /[\p{L}\p{N}_$]/u.test(sign);

/** The words of the lines that came or went with a write. */
class Lines {
  #lines: Map<string, Set<string>[]> | undefined;

  constructor(private text: () => string) {}

  with(word: string): Set<string>[] {
    this.#lines ??= this.#read();
    return this.#lines.get(word) ?? [];
  }

  /** Whether one of the lines is this one, which has no word. */
  hasSigns(line: string): boolean {
    return this.with('').some((signs) => signs.has(line));
  }

  #read() {
    const signs = new Set<string>();
    const lines = new Map<string, Set<string>[]>();
    for (const line of this.text().split('\n')) {
      const words = new Set(wordsOf(line));
      if (words.size === 0) signs.add(withoutSpace(line));
      for (const word of words) {
        const others = lines.get(word);
        if (others) others.push(words);
        else lines.set(word, [words]);
      }
    }
    return lines.set('', [signs]);
  }
}

/** What others wrote at once. */
export class Written {
  readonly #brought: Lines;
  readonly #took: Lines;

  readonly #held = new Map<string, boolean>();

  /** `into`: the text that it was written into. */
  constructor(
    changes: Change[],
    private into: Text,
  ) {
    const lines = (textOf: (change: Change) => string) =>
      new Lines(() => changes.map((change) => inWholeLines(change, textOf(change), into)).join('\n'));
    this.#brought = lines(({ newText }) => newText);
    this.#took = lines(({ oldText }) => oldText);
  }

  /**
   * Whether something would stand twice that was written once, or be gone that nobody took away, if the step were undone
   * and this stayed. `between` is the text after the step, and `changes` what others did to it.
   */
  takesBack(step: Change[], changes: Change[], between: Text): boolean {
    return step.some((change) => {
      const [old, now] = wordsAround(change, between);
      const back = old.filter((word) => this.#brought.with(word).length > 0);
      if (back.length > 0 && this.#bringsLine(change, back, between)) return true;
      // Lines whose words stand in many places: they are back if their neighbours are the same.
      const isBack = change.oldText !== '' && back.length === old.length && this.#bringsSigns(change.oldText);
      const isGone = now.length > 0 && now.every((word) => this.#took.with(word).length > 0);
      if ((isBack || isGone) && isInPlaceAgain(step, change, changes, between)) return true;
      if (changes.some((other) => bringsSameLines(change, other, between))) return true;
      return isGone && isLastCopy(change, changes, between);
    });
  }

  /** Whether a word stood there before. Asked once for all steps: the text may be long. */
  #stood(word: string): boolean {
    const known = this.#held.get(word) ?? holds(this.into.all(), word);
    this.#held.set(word, known);
    return known;
  }

  /** Whether lines without a word came, such as one that closes a block. */
  #bringsSigns(text: string): boolean {
    const lines = text.split('\n').map(withoutSpace);
    return lines.every((line) => line === '' || isWordSign(line) || this.#brought.hasSigns(line));
  }

  /** It may be an earlier one: enough of its words, and one of them that stands nowhere else. */
  #bringsLine(change: Change, words: string[], text: Text): boolean {
    const lost = words.filter((word) => !this.#stood(word));
    if (lost.length === 0) return false;
    const lines = lineBefore(text, change.newPosition) + change.oldText + lineBehind(text, newEnd(change));
    return lines.split('\n').some((line) => {
      const old = [...new Set(wordsOf(line))];
      const isBack = (other: Set<string>) => isAlike(old, other);
      return lost.some((word) => old.includes(word) && this.#brought.with(word).some(isBack));
    });
  }
}

function isAlike(line: string[], other: Set<string>): boolean {
  const shared = line.filter((word) => other.has(word)).length;
  return shared * 2 > line.length || (shared * 2 === line.length && shared * 2 > other.size);
}

/** A change tells little of a line of which only some letters differ. */
function inWholeLines({ oldPosition, oldText, newText }: Change, part: string, into: Text): string {
  if ([oldText, newText].every((text) => text === '' || text.endsWith('\n'))) return part;
  return lineBefore(into, oldPosition) + part + lineBehind(into, oldPosition + oldText.length);
}

/** The words that a change took and those that it brought, whole where it was about some letters of them. */
function wordsAround(change: Change, text: Text): [string[], string[]] {
  const left = lineBefore(text, change.newPosition).match(/[\p{L}\p{N}_$]*$/u)![0];
  const right = lineBehind(text, newEnd(change)).match(/^[\p{L}\p{N}_$]*/u)![0];
  const [old, now] = [change.oldText, change.newText].map((part) => wordsOf(left + part + right));
  return [old!.filter((word) => !now!.includes(word)), now!.filter((word) => !old!.includes(word))];
}

/** Whether the lines around a change stand somewhere as they did before it. */
function isInPlaceAgain(step: Change[], change: Change, changes: Change[], text: Text): boolean {
  const old = new TextBefore(text, step);
  const start = change.oldPosition - lineBefore(old, change.oldPosition).length - 1;
  const end = oldEnd(change) + lineBehind(old, oldEnd(change)).length + 1;
  const block = old.read(start - lineBefore(old, start).length, end + lineBehind(old, end).length);
  const lines = /\S/.test(change.oldText + change.newText) ? linesOf : withoutLayout;
  const room = block.length + NEAR;
  return changes.some((other) => {
    const head = text.read(other.oldPosition - room, other.oldPosition);
    const tail = text.read(oldEnd(other), oldEnd(other) + room);
    const isThere = (part: string) => lines(head + part + tail).includes(lines(block));
    return isThere(other.newText) && !isThere(other.oldText);
  });
}

/**
 * Whether the lines that a step took came in where they had stood. Of several blank lines, or of blocks that end alike,
 * nothing tells which one went and which came: all places with nothing else between them are one.
 */
function bringsSameLines({ newPosition: at, oldText, newText }: Change, other: Change, text: Text): boolean {
  const [from, to] = at < other.oldPosition ? [at, other.oldPosition] : [Math.min(at, oldEnd(other)), at];
  if (to - from > NEAR) return false;
  const lines = newLines(text, at, newText, oldText);
  const isOther = (line: string) => wordsOf(line).length > 0 && !lines.includes(line);
  if (lines.length === 0 || text.read(from, to).split('\n').map(withoutSpace).some(isOther)) return false;
  const brought = newLines(text, other.oldPosition, other.oldText, other.newText);
  const isWithin = (some: string[], others: string[]) => some.length > 0 && some.every((line) => others.includes(line));
  return isWithin(lines, brought) || isWithin(brought, lines);
}

/** The lines that there are more of when something in a text gives way to something else. */
function newLines(text: Text, at: number, old: string, now: string): string[] {
  const [head, tail] = [lineBefore(text, at), lineBehind(text, at + old.length)];
  const [before, after] = [old, now].map((part) => (head + part + tail).split('\n').map(withoutSpace));
  for (const line of before!) if (after!.includes(line)) after!.splice(after!.indexOf(line), 1);
  return after!;
}

/** A formatter may have indented what stands around. */
const NEAR = 100;
const withoutLayout = (text: string): string => text.replace(/[^\S\n]+|[;,'"`]+/g, '');
const linesOf = (text: string): string => withoutLayout(text).replace(/\n+/g, '\n');

/** Whether others took all that stood there twice but for what the step brought. */
function isLastCopy({ newText }: Change, changes: Change[], text: Text): boolean {
  const copies = (of: string) => of.split(newText.trim()).length - 1;
  return copies(text.all()) > 1 && copies(applied(text.all(), changes)) === 1;
}

function holds(text: string, word: string): boolean {
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1))
    if (!isWordSign(text[at - 1]) && !isWordSign(text[at + word.length])) return true;
  return false;
}

const withoutSpace = (text: string): string => text.replace(/\s+/g, '');

/** Whether one text says what the other does, if only in a part of it. */
export function holdsSome(text: string, other: string): boolean {
  const bare = withoutSpace(text);
  return other
    .split('\n')
    .map(withoutSpace)
    .some((line) => isWordSign(line) && bare.includes(line));
}
