/**
 * The order in which undo goes back where others write the same text. One's own steps come first: what others wrote is
 * put below them, as if it had stood there before. What changed the words of an own step, or brought back what it took
 * away, stays above it, and whole: with half of it undone, a line that they moved would stand in both places.
 */
import { type Text, TextBefore } from './layered-text.ts';
import { layoutOnly, swapPlaces } from './swapped-steps.ts';
import { Written } from './taken-back.ts';
import { applied, type Change, changesBetween, growthOf, inverse, newEnd, oldEnd, takenBack } from './text-changes.ts';

export type Step = {
  readonly theirs: boolean;
  changes: Change[];
  /** By how many letters the text grew, where that is known without the changes. */
  readonly growth?: number;
};

/** So many of their writes may lie between a text and its return: a file is also read while it is half written. */
export const FAR_BACK = 8;
/** So many letters beside a change are looked at first. */
const NEAR = 1_000;

/** What others wrote, on its way below one's own steps, and the text that it was written into. */
type Theirs = { changes: Change[]; written: Written; into: Text };

/**
 * Takes what others wrote into the steps to undo and those to redo; the next one is the last of each. The steps are
 * changed where they stand. What cannot be done again on their text is gone. `text` is the one that they left.
 */
export function takeIn(past: Step[], future: Step[], changes: Change[], text: Text): void {
  const theirs = theirsOf(changes, new TextBefore(text, changes));
  takeIntoFuture(future, theirs);
  takeIntoPast(past, theirs);
}

const theirsOf = (changes: Change[], into: Text): Theirs => ({
  changes: changes.flatMap(layoutOnly),
  written: new Written(changes, into),
  into,
});

function takeIntoFuture(future: Step[], theirs: Theirs): void {
  for (let at = future.length - 1; at >= 0; at--) {
    const swapped = swap(future[at]!.changes.map(inverse), theirs);
    if (!swapped) {
      future.splice(0, at + 1);
      return;
    }
    if (swapped.own.length > 0) future[at]!.changes = swapped.own.map(inverse);
    else future.splice(at, 1);
    theirs = swapped.theirs;
  }
}

function takeIntoPast(past: Step[], theirs: Theirs): void {
  const oldest = past.findIndex((step) => !step.theirs);
  const bottom = oldest < 0 ? past.length : oldest;
  let at = past.length;
  for (; at > bottom && theirs.changes.length > 0; at--) {
    const step = past[at - 1]!;
    const { changes } = step;
    const swapped = swap(changes, theirs);
    if (!swapped && !step.theirs) break;
    if (swapped && swapped.own.length > 0) step.changes = swapped.own;
    else past.splice(at - 1, 1);
    theirs = swapped?.theirs ?? together(changes, theirs);
  }
  if (theirs.changes.length === 0) return;
  const returned = at === bottom ? returnsTo(past.slice(0, at), theirs) : at;
  if (returned < at) past.splice(returned, at - returned);
  else past.splice(at, 0, { changes: theirs.changes, theirs: true });
}

/** Two steps in the other order: theirs, made after an own one, comes before it. Null: it is about what that did. */
function swap(step: Change[], { changes, written, into }: Theirs): { own: Change[]; theirs: Theirs } | null {
  const swapped = swapPlaces(step, changes, into);
  if (!swapped || written.takesBack(step, changes, into)) return null;
  return { own: swapped.own, theirs: { changes: swapped.theirs, written, into: new TextBefore(into, step) } };
}

/** Two writes as one: it may leave the own steps below as they were, as a stash does that came back. */
function together(earlier: Change[], { changes, into }: Theirs): Theirs {
  return theirsOf(changesOver(earlier, changes, into), new TextBefore(into, earlier));
}

/** What came and went from before one step to behind the next. Only the lines that they touch are compared. */
function changesOver(earlier: Change[], later: Change[], between: Text): Change[] {
  const from = lineAbove(between, Math.min(earlier[0]!.newPosition, later[0]!.oldPosition));
  const touched = Math.max(newEnd(earlier.at(-1)!), oldEnd(later.at(-1)!)) - from;
  const moved = (changes: Change[], by: number) =>
    changes.map((change) => ({
      ...change,
      oldPosition: change.oldPosition + by,
      newPosition: change.newPosition + by,
    }));
  for (let more = NEAR; ; more *= 4) {
    const read = between.read(from, from + touched + more);
    const isRest = read.length < touched + more;
    const text = isRest ? read : read.slice(0, Math.max(touched, read.lastIndexOf('\n')));
    const before = takenBack(text, moved(earlier, -from));
    const changes = changesBetween(before, applied(text, moved(later, -from)));
    // Among equal lines it may be another one that has gone: which, only the first line tells that differs.
    const last = changes.at(-1);
    if (isRest || !last || oldEnd(last) < before.length) return moved(changes, from);
  }
}

/** Where the line above a place begins. */
function lineAbove(text: Text, at: number): number {
  for (let more = NEAR; more < at; more *= 4) {
    const above = text.read(at - more, at);
    const line = above.lastIndexOf('\n', above.lastIndexOf('\n') - 1);
    if (line > 0) return at - more + line + 1;
  }
  return 0;
}

/** The oldest of their last writes which, together with this one, left the text as it was. */
function returnsTo(past: Step[], { changes, into }: Theirs): number {
  const after = new TextBefore(into, changes.map(inverse));
  let grown = growthOf(changes);
  for (let from = past.length - 1; from >= Math.max(0, past.length - FAR_BACK); from--) {
    grown += past[from]!.growth ?? growthOf(past[from]!.changes);
    if (grown !== 0) continue;
    const before = past.slice(from).reduceRight<Text>((text, step) => new TextBefore(text, step.changes), into);
    // Who writes a large file again and again mostly leaves it as long as it was, and all of it takes long to compare.
    const isBack = ({ oldText, newText, newPosition: at }: Change) => {
      const end = at + Math.max(oldText.length, newText.length);
      return before.read(at, end) === after.read(at, end);
    };
    if (!changes.every(isBack)) continue;
    const [start, end] = touchedBy([...past.slice(from), { changes }]);
    if (before.read(start, end) === after.read(start, end)) return from;
  }
  return past.length;
}

/** From the first to the last place that any of some steps changed, in the text after them. */
function touchedBy(steps: Pick<Step, 'changes' | 'growth'>[]): [number, number] {
  let [start, end, growth] = [Infinity, 0, 0];
  for (const { changes, growth: known } of steps.toReversed()) {
    start = Math.min(start, changes[0]!.oldPosition);
    end = Math.max(end, newEnd(changes.at(-1)!) + growth);
    growth += known ?? growthOf(changes);
  }
  return [start, end];
}
