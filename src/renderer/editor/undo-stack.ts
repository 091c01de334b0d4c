/** The editor's own list of steps to undo, kept in the order of undo-order.ts. It has no public way to do so. */
import type { editor } from 'monaco-editor';
import { TextChange } from 'monaco-editor/editor/common/core/textChange.js';
import { SingleModelEditStackData, SingleModelEditStackElement } from 'monaco-editor/editor/common/model/editStack.js';
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js';
import { type Entry, IUndoRedoService } from 'monaco-editor/platform/undoRedo/common/undoRedo.js';
import type { Text } from './layered-text.ts';
import { monaco } from './monaco.ts';
import { type Change, growthOf } from './text-changes.ts';
import { FAR_BACK, type Step, takeIn } from './undo-order.ts';

type Model = editor.ITextModel;

/** What others wrote, and by how many letters the text grew with it. */
const theirs = new WeakMap<Entry, number>();
/** Steps whose text has moved since: where the caret stood then says nothing any more. */
const moved = new WeakSet<Entry>();

const service = () => StandaloneServices.get(IUndoRedoService);
const stackOf = (model: Model) => service()._editStacks.get(service().getUriComparisonKey(model.uri));

/** A step as the editor keeps it, read and written only where it has to be. */
class HeldStep implements Step {
  readonly theirs: boolean;
  readonly growth: number | undefined;
  #changes: Change[] | undefined;

  constructor(readonly entry: Entry) {
    this.growth = theirs.get(entry);
    this.theirs = this.growth !== undefined;
  }

  get changes(): Change[] {
    return (this.#changes ??= dataOf(this.entry).changes);
  }

  set changes(changes: Change[]) {
    const old = this.changes;
    this.#changes = changes;
    if (changes.length === old.length && changes.every((change, at) => isSame(change, old[at]!))) return;
    write(this.entry, changes);
    moved.add(this.entry);
    if (this.theirs) theirs.set(this.entry, growthOf(changes));
  }
}

/** Puts in what others wrote: undo takes back one's own steps first, and these can still be done again. */
export function editByOthers(model: Model, edits: editor.IIdentifiedSingleEditOperation[]): void {
  model.pushStackElement();
  const undone = stackOf(model)?._future ?? [];
  // By itself the model would also empty the line that was indented for the next letter, and the caret be misplaced.
  const { trimAutoWhitespace } = model.getOptions();
  model.updateOptions({ trimAutoWhitespace: false });
  model.pushEditOperations(null, edits, () => null);
  model.updateOptions({ trimAutoWhitespace });
  model.pushStackElement();
  const stack = stackOf(model)!;
  const written = stack._past.pop()!;
  const { changes } = dataOf(written);
  theirs.set(written, growthOf(changes));
  const firstOwn = stack._past.findIndex((entry) => !theirs.has(entry));
  const start = Math.max(0, (firstOwn < 0 ? stack._past.length : firstOwn) - FAR_BACK);
  const [before, last] = [stack._past.slice(0, start), stack._past.slice(start)];
  // A change of several files at once is undone in all of them: it stays where it is.
  if (![...last, ...undone].every(({ actual }) => actual instanceof SingleModelEditStackElement)) {
    stack._past.push(written);
    return;
  }

  if (firstOwn >= 0 || undone.length > 0) moved.add(written);
  const [past, future]: Step[][] = [last, undone].map((entries) => entries.map((entry) => new HeldStep(entry)));
  takeIn(past!, future!, changes, textOf(model));
  const entryOf = (step: Step): Entry => {
    if (step instanceof HeldStep) return step.entry;
    new HeldStep(written).changes = step.changes;
    return written;
  };
  stack._past = [...before, ...past!.map(entryOf)];
  stack._future = future!.map(entryOf);
}

const textOf = (model: Model): Text => ({
  all: () => model.getValue(),
  read: (from, to) =>
    model.getValueInRange(monaco.Range.fromPositions(model.getPositionAt(from), model.getPositionAt(to))),
});

const isSame = (one: Change, other: Change): boolean =>
  one.oldPosition === other.oldPosition &&
  one.newPosition === other.newPosition &&
  one.oldText === other.oldText &&
  one.newText === other.newText;

function dataOf({ actual }: Entry): SingleModelEditStackData {
  const data = actual._data;
  return data instanceof SingleModelEditStackData ? data : SingleModelEditStackData.deserialize(data);
}

function write(entry: Entry, changes: Change[]): void {
  const { beforeVersionId, afterVersionId, beforeEOL, afterEOL } = dataOf(entry);
  const texts = changes.map(
    ({ oldPosition, oldText, newPosition, newText }) => new TextChange(oldPosition, oldText, newPosition, newText),
  );
  const data = new SingleModelEditStackData(beforeVersionId, afterVersionId, beforeEOL, afterEOL, null, null, texts);
  entry.actual._data = data.serialize();
}

/** Calls back after each undo and redo with whether something that others wrote is taken back now. */
export function followUndo(model: Model, report: (isTheirsUndone: boolean) => void): void {
  model.onDidChangeContent(({ changes, isUndoing, isRedoing }) => {
    const stack = isUndoing || isRedoing ? stackOf(model) : undefined;
    if (!stack) return;
    report(stack._future.some((entry) => theirs.has(entry)));
    const step = (isUndoing ? stack._future : stack._past).at(-1);
    if (step && moved.has(step)) queueMicrotask(() => showPlace(model, changes));
  });
}

/** The caret goes where the text changed. */
function showPlace(model: Model, changes: editor.IModelContentChange[]): void {
  const code = monaco.editor.getEditors().find((one) => one.getModel() === model && one.hasTextFocus());
  const change = changes.reduce((first, one) => (one.rangeOffset < first.rangeOffset ? one : first));
  const place = model.getPositionAt(change.rangeOffset + change.text.length);
  code?.setPosition(place);
  code?.revealPositionInCenterIfOutsideViewport(place);
}
