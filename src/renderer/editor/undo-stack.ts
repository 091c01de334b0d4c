/** The editor's own list of steps to undo, kept in the order of undo-order.ts. It has no public way to do so. */
import type { editor } from 'monaco-editor';
import { TextChange } from 'monaco-editor/editor/common/core/textChange.js';
import { SingleModelEditStackData, SingleModelEditStackElement } from 'monaco-editor/editor/common/model/editStack.js';
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js';
import { type Entry, IUndoRedoService } from 'monaco-editor/platform/undoRedo/common/undoRedo.js';
import { monaco } from './monaco.ts';
import { type Step, takeIn } from './undo-order.ts';

type Model = editor.ITextModel;
type HeldStep = Step & { entry?: Entry };

/** What others wrote. */
const theirs = new WeakSet<Entry>();
/** Steps whose text has moved since: where the caret stood then says nothing any more. */
const moved = new WeakSet<Entry>();

const service = () => StandaloneServices.get(IUndoRedoService);
const stackOf = (model: Model) => service()._editStacks.get(service().getUriComparisonKey(model.uri));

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
  const written = stack._past.at(-1)!;
  theirs.add(written);
  const firstOwn = stack._past.findIndex((entry) => !theirs.has(entry));
  const past = firstOwn < 0 ? [] : stack._past.slice(firstOwn, -1);
  if (past.length + undone.length === 0) return;
  if (![...past, ...undone].every(({ actual }) => actual instanceof SingleModelEditStackElement)) return;

  const stepOf = (entry: Entry): HeldStep => ({ entry, changes: dataOf(entry).changes, theirs: theirs.has(entry) });
  const [back, again] = [past.map(stepOf), undone.map(stepOf)];
  takeIn(back, again, dataOf(written).changes);
  const keep = (step: HeldStep): Entry => {
    const entry = step.entry ?? newEntry(model);
    if (step.theirs) theirs.add(entry);
    const { beforeVersionId, afterVersionId, beforeEOL, afterEOL } = dataOf(entry);
    const changes = step.changes.map(
      ({ oldPosition, oldText, newPosition, newText }) => new TextChange(oldPosition, oldText, newPosition, newText),
    );
    entry.actual._data = new SingleModelEditStackData(
      beforeVersionId,
      afterVersionId,
      beforeEOL,
      afterEOL,
      null,
      null,
      changes,
    ).serialize();
    moved.add(entry);
    return entry;
  };
  if (firstOwn >= 0) stack._past = [...stack._past.slice(0, firstOwn), ...back.map(keep)];
  stack._future = again.map(keep);
}

function dataOf({ actual }: Entry): SingleModelEditStackData {
  const data = actual._data;
  return data instanceof SingleModelEditStackData ? data : SingleModelEditStackData.deserialize(data);
}

function newEntry(model: Model): Entry {
  const element = new SingleModelEditStackElement('', '', model, null);
  element.close();
  service().pushElement(element);
  return stackOf(model)!._past.pop()!;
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
