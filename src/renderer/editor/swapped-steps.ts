/** Two steps of one text in the other order, as far as their places tell that this can be. */
import type { Text } from './layered-text.ts';
import { holdsSome } from './taken-back.ts';
import { sameEnds } from './same-ends.ts';
import { type Change, growth, newEnd, oldEnd } from './text-changes.ts';

/** What a formatter decides: the space, the kind of quotes, and the sign that ends a line. */
const LAYOUT = /[\s;,'"`]+/g;
const WORD_SIGN = /[^\s;,'"`]/;
const isLayout = ({ oldText, newText }: Change): boolean => oldText.replace(LAYOUT, '') === newText.replace(LAYOUT, '');

/** A change of an own step, in the text after it; `laidOut` is how a formatter left it. */
type Own = Change & { laidOut: string };

/** Theirs, made after the own step, comes before it. Null where it is about the words of that. */
export function swapPlaces(
  step: Change[],
  others: Change[],
  between: Text,
): { own: Change[]; theirs: Change[] } | null {
  const lines = step.map((change, at) => inLines(change, others, between, step[at + 1]?.newPosition));
  const theirs = others.map((change) => onto(change, lines, others));
  const steps: Own[] = [];
  const absorbed = new Set<Change>();
  for (const own of lines) {
    const met = theirs.filter((other) => overlap(own, other) || endsLine(own, other));
    if (!met.every((other) => isLayout(other) && !absorbed.has(other))) return null;
    for (const other of met) absorbed.add(other);
    if (theirs.some((other) => !absorbed.has(other) && isJoined(own, other, between))) return null;
    steps.push(layOut(own, met));
  }
  return inOtherOrder(
    steps,
    theirs.filter((change) => !absorbed.has(change)),
  );
}

function inOtherOrder(steps: Own[], theirs: Change[]): { own: Change[]; theirs: Change[] } {
  const own: Change[] = [];
  const below: Change[] = [];
  // Side by side what takes no room in the text between the two comes first, and whole lines before what is in one.
  const units = [
    ...steps.map((change) => ({ own: change, change, from: change.newPosition, to: newEnd(change), rank: 1 })),
    ...theirs.map((change) => ({
      own: null,
      change,
      from: change.oldPosition,
      to: oldEnd(change),
      rank: change.newText.endsWith('\n') ? 0 : 2,
    })),
  ].sort((a, b) => a.from - b.from || a.to - b.to || a.rank - b.rank);
  // How far a place of that text has moved in the text without both, with theirs alone, and with both.
  let [without, alone, both] = [0, 0, 0];
  for (const { own: step, change, from } of units) {
    const { oldText, newText } = change;
    if (step) {
      append(own, { oldPosition: from + alone, oldText, newPosition: from + both, newText: step.laidOut });
      without -= growth(change);
      alone -= growth(change);
      both += step.laidOut.length - newText.length;
    } else {
      append(below, { oldPosition: from + without, oldText, newPosition: from + alone, newText });
      alone += growth(change);
      both += growth(change);
    }
  }
  return { own: own.filter(({ oldText, newText }) => oldText !== newText), theirs: below };
}

const overlap = (own: Change, other: Change): boolean =>
  own.newPosition < oldEnd(other) && other.oldPosition < newEnd(own);

/** The sign that a formatter puts behind what was typed. */
const endsLine = (own: Change, { oldPosition, oldText, newText }: Change): boolean =>
  oldText === '' && oldPosition === newEnd(own) && /^[;,]/.test(newText) && /\S$/.test(own.newText);

/** Of two copies side by side, one of them typed, it is that one which others took away. */
function onto(change: Change, step: Change[], theirs: Change[]): Change {
  const { oldPosition, oldText, newText, newPosition } = change;
  if (oldText === '' || newText !== '') return change;
  const copies = step.filter((own) => !theirs.some((other) => overlap(own, other)));
  const before = copies.some((own) => newEnd(own) === oldPosition && own.newText.endsWith(oldText));
  const behind = copies.some((own) => own.newPosition === oldEnd(change) && own.newText.startsWith(oldText));
  const ahead = before ? -oldText.length : behind ? oldText.length : 0;
  return ahead === 0 ? change : { ...change, oldPosition: oldPosition + ahead, newPosition: newPosition + ahead };
}

/** A line typed behind another begins with the line feed of that. Its own is the one behind it. */
function inLines(own: Change, theirs: Change[], between: Text, room = Infinity): Change {
  const { oldPosition, oldText, newPosition, newText } = own;
  const text = oldText + newText;
  const isNear = (change: Change) => change.oldPosition <= newEnd(own) + 1 && oldEnd(change) >= newPosition;
  if (text[0] !== '\n' || (oldText !== '' && newText !== '') || newEnd(own) >= room || !theirs.some(isNear)) return own;
  if (between.read(newEnd(own), newEnd(own) + 1) !== '\n') return own;
  const line = `${text.slice(1)}\n`;
  return {
    oldPosition: oldPosition + 1,
    oldText: oldText && line,
    newPosition: newPosition + 1,
    newText: newText && line,
  };
}

/** Whether something that stands right beside a change belongs to it: the other half of a word or of a line. */
function isJoined(own: Change, other: Change, between: Text): boolean {
  const isBehind = other.oldPosition === newEnd(own);
  if (!isBehind && oldEnd(other) !== own.newPosition) return false;
  if (holdsSome(other.newText, own.oldText) || holdsSome(other.oldText, own.newText)) return true;
  if (isEmptied(own, between)) return true;
  const text = own.newText || own.oldText;
  // The line feed that ends their text now is one of the step, or one behind it.
  const isOpen = oldEnd(other) === own.newPosition && other.newText !== '' && !other.newText.endsWith('\n');
  if (isOpen && (other.oldText === '' ? /^\n([^]*\n)?$/.test(text) : other.oldText.endsWith('\n'))) return true;
  // The line feed of the step ends what stood there before it.
  const isEnd = own.newText.endsWith('\n') && !own.oldText.endsWith('\n');
  if (isBehind && isEnd && /[^\n]/.test(between.read(own.newPosition - 1, own.newPosition))) return true;
  const [left, right] = isBehind ? [text, other.oldText] : [other.oldText, text];
  const [last, next] = [left.at(-1) ?? '\n', right[0] ?? '\n'];
  if (last === '\n' || next === '\n' || other.oldText === '') return false;
  return other.oldText.includes('\n') || /[\p{L}\p{N}_$]{2}/u.test(last + next);
}

/** Whether a step left an empty line: whatever others do with that, the words that stood there would come beside it. */
const isEmptied = ({ oldText, newText, newPosition: at }: Change, between: Text): boolean =>
  newText === '' && !oldText.endsWith('\n') && /^\n*$/.test(between.read(at - 1, at + 1));

/** The words belong to whoever typed them, however they stand now. */
function layOut(own: Change, theirs: Change[]): Own {
  const [first, last] = [theirs[0], theirs.at(-1)];
  if (!first || !last) return { ...own, laidOut: own.newText };
  const before = first.oldText.slice(0, Math.max(0, own.newPosition - first.oldPosition));
  const behind = last.oldText.slice(Math.max(0, newEnd(own) - last.oldPosition));
  const start = own.newPosition - before.length;
  const newText = before + own.newText + behind;
  const laidOut = theirs.reduceRight((text, change) => {
    const at = change.oldPosition - start;
    return text.slice(0, at) + change.newText + text.slice(at + change.oldText.length);
  }, newText);
  return {
    oldPosition: own.oldPosition - before.length,
    oldText: before + own.oldText + behind,
    newPosition: start,
    newText,
    laidOut,
  };
}

/** What only laid out the text anew, cut to what came and went: words of several steps may stand between. */
export function layoutOnly(change: Change): Change[] {
  if (!isLayout(change)) return [change];
  let { oldPosition, newPosition } = change;
  const [old, now] = [change.oldText, change.newText].map((text) => text.split(WORD_SIGN));
  return old!.flatMap((oldText, at) => {
    const newText = now![at]!;
    const gap = { oldPosition, oldText, newPosition, newText };
    oldPosition += oldText.length + 1;
    newPosition += newText.length + 1;
    return oldText === newText ? [] : [withoutEnds(gap)];
  });
}

function withoutEnds({ oldPosition, oldText, newPosition, newText }: Change): Change {
  const { head, tail } = sameEnds(oldText, newText);
  return {
    oldPosition: oldPosition + head,
    oldText: oldText.slice(head, oldText.length - tail),
    newPosition: newPosition + head,
    newText: newText.slice(head, newText.length - tail),
  };
}

/** Changes that came to stand side by side are one: in the same place their order would be open. */
function append(changes: Change[], next: Change): void {
  const last = changes.at(-1);
  if (!last || oldEnd(last) !== next.oldPosition || newEnd(last) !== next.newPosition) {
    changes.push(next);
    return;
  }
  last.oldText += next.oldText;
  last.newText += next.newText;
}
