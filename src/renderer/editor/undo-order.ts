/**
 * The order in which undo goes back where others write the same text. One's own steps come first: what others wrote is
 * put below them, as if it had stood there before. Only what changed the very words of an own step stays above it.
 *
 * Old positions count in the text before a step, new ones in the text after it. The changes of a step stand in their
 * order and do not overlap.
 */
export type Change = { oldPosition: number; oldText: string; newPosition: number; newText: string };

export type Step = { changes: Change[]; theirs: boolean };

/**
 * Takes what others wrote into the steps to undo and those to redo; the next one is the last of each. The steps are
 * changed where they stand. What cannot be done again on their text is gone.
 */
export function takeIn(past: Step[], future: Step[], changes: Change[]): void {
  const written = changes.flatMap(spaceBySpace);
  let theirs = written;
  for (let at = future.length - 1; at >= 0; at--) {
    const { own, below, above } = putBelow(future[at]!.changes.map(inverse), theirs);
    if (above.length > 0) {
      future.splice(0, at + 1);
      break;
    }
    future[at]!.changes = own.map(inverse);
    theirs = below;
  }

  theirs = written;
  const oldest = past.findIndex((step) => !step.theirs);
  const bottom = oldest < 0 ? past.length : oldest;
  for (let at = past.length - 1; at >= bottom; at--) {
    const { own, below, above } = putBelow(past[at]!.changes, theirs);
    past[at]!.changes = own;
    if (above.length > 0) past.splice(at + 1, 0, { changes: above, theirs: true });
    theirs = below;
  }
  if (theirs.length > 0) past.splice(bottom, 0, { changes: theirs, theirs: true });
}

/** Two steps in the other order: theirs, made after an own one, comes before it, but for what meets it. */
function putBelow(steps: Change[], theirs: Change[]): { own: Change[]; below: Change[]; above: Change[] } {
  const own: Change[] = [];
  const below: Change[] = [];
  const above: Change[] = [];
  const { meeting, laidOut } = meetings(steps, theirs);
  // Side by side what takes no room in the text between the two comes first.
  const units = [
    ...steps.map((change) => ({ change, isOwn: true, from: change.newPosition, to: newEnd(change) })),
    ...theirs.map((change) => ({ change, isOwn: false, from: change.oldPosition, to: oldEnd(change) })),
  ].sort((a, b) => a.from - b.from || a.to - b.to || Number(b.isOwn) - Number(a.isOwn));
  // How far a place of that text has moved in the text without both, with theirs alone, and with both.
  let [without, alone, both] = [0, 0, 0];
  for (const { change, isOwn, from } of units) {
    const { oldText, newText } = change;
    if (isOwn) {
      const text = laidOut.get(change) ?? newText;
      append(own, { oldPosition: from + alone, oldText, newPosition: from + both, newText: text });
      without -= growth(change);
      alone -= growth(change);
      both += text.length - newText.length;
    } else if (!meeting.has(change)) {
      append(below, { oldPosition: from + without, oldText, newPosition: from + alone, newText });
      alone += growth(change);
      both += growth(change);
    } else if (meeting.get(change)) {
      above.push({ ...change, oldPosition: from + both });
    }
  }
  return { own, below, above };
}

/**
 * Which of their changes are about words of an own step. False: only about the space between these, as a formatter
 * writes; the words belong to whoever typed them, and `laidOut` says how they stand now.
 */
function meetings(steps: Change[], theirs: Change[]) {
  const meeting = new Map<Change, boolean>();
  const laidOut = new Map<Change, string>();
  for (const own of steps) {
    const met = theirs.filter((change) => own.newPosition < oldEnd(change) && change.oldPosition < newEnd(own));
    const isSpace = met.every(
      (change) =>
        change.oldPosition >= own.newPosition &&
        oldEnd(change) <= newEnd(own) &&
        withoutSpace(change.oldText) === withoutSpace(change.newText),
    );
    for (const change of met) meeting.set(change, !isSpace);
    if (!isSpace || met.length === 0) continue;
    const text = met.reduceRight((text, change) => {
      const at = change.oldPosition - own.newPosition;
      return text.slice(0, at) + change.newText + text.slice(at + change.oldText.length);
    }, own.newText);
    laidOut.set(own, text);
  }
  return { meeting, laidOut };
}

/** What only laid out the text anew, cut to the spaces that came and went: words of several steps may stand between. */
function spaceBySpace(change: Change): Change[] {
  if (withoutSpace(change.oldText) !== withoutSpace(change.newText)) return [change];
  const [old, now] = [change.oldText.split(/(\S)/), change.newText.split(/(\S)/)];
  let { oldPosition, newPosition } = change;
  return old.flatMap((oldText, at) => {
    const newText = now[at]!;
    const space = { oldPosition, oldText, newPosition, newText };
    oldPosition += oldText.length;
    newPosition += newText.length;
    return oldText === newText ? [] : [space];
  });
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

const inverse = ({ oldPosition, oldText, newPosition, newText }: Change): Change => ({
  oldPosition: newPosition,
  oldText: newText,
  newPosition: oldPosition,
  newText: oldText,
});

const oldEnd = (change: Change) => change.oldPosition + change.oldText.length;
const newEnd = (change: Change) => change.newPosition + change.newText.length;
const growth = (change: Change) => change.newText.length - change.oldText.length;
const withoutSpace = (text: string) => text.replace(/\s+/g, '');
