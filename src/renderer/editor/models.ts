/**
 * One text for each open file, whoever shows it: one undo history and one set of markers. Files that are not open
 * are lent out and counted.
 */
import type { editor, Uri } from 'monaco-editor';
import { app } from '../state/app.ts';
import { markFile, showMarkersIn } from './build-markers.ts';
import { besideCarets } from './beside-carets.ts';
import { changedTo, offsetAfter } from './changed-lines.ts';
import { DiskForm, plainText } from '../../shared/disk-form.ts';
import type { DocumentTab } from './documents.ts';
import { indentationOf } from './indentation.ts';
import { monaco } from './monaco.ts';
import { type OpenText, openTexts } from './open-texts.ts';
import { serveText } from './served-text.ts';
import { tokenizeChanges } from './tokens.ts';
import { editByOthers, followUndo } from './undo-stack.ts';

type Model = editor.ITextModel;

const forms = new WeakMap<Model, DiskForm>();

/** By the path that each file has now: a model's own address stays the one it was made with. */
const models = new Map<string, Model>();
const modelOf = (path: string): Model | null => models.get(path) ?? null;

function makeModel(path: string, content: string, language: string): Model {
  let address = monaco.Uri.file(path);
  // That of a file which was renamed since.
  for (let copy = 1; monaco.editor.getModel(address); copy++) address = address.with({ query: String(copy) });
  const model = monaco.editor.createModel(plainText(content), language, address);
  const { tabs, width } = indentationOf(path, language);
  model.detectIndentation(!tabs, width);
  models.set(path, model);
  model.onWillDispose(() => models.forEach((held, at) => held === model && models.delete(at)));
  forms.set(model, new DiskForm(content));
  model.onDidChangeContent(({ changes }) => {
    forms.get(model)!.follow(changes);
    tokenizeChanges(model, changes);
  });
  return model;
}

/** A file's whole text as the disk is to hold it; the model alone knows neither its line ends nor its first mark. */
export function fileText(model: Model): string {
  const plain = model.getValue(monaco.editor.EndOfLinePreference.LF, true);
  return forms.get(model)?.textFor(plain) ?? plain;
}

const editorsOf = (model: Model) => monaco.editor.getEditors().filter((code) => code.getModel() === model);

/** Runs a change of a text that nobody has typed. */
type Show = (change: () => void) => void;

/** Ends the wait for a caret beside which something was left out. */
const waits = new WeakMap<Model, () => void>();

/** Puts in what others wrote; nobody who writes or reads there loses the place. */
export function replaceText(model: Model, content: string, show: Show = (change) => change()): void {
  // What was left out belongs to the text before.
  waits.get(model)?.();
  const shown = editorsOf(model);
  const selections = shown.flatMap((code) => code.getSelections() ?? []).filter((selection) => selection.isEmpty());
  const carets = [...new Set(selections.map((caret) => model.getOffsetAt(caret.getPosition())))].sort((a, b) => a - b);
  const [before, after] = [model.getLinesContent().join('\n'), plainText(content)];
  const form = new DiskForm(content);
  // Where each line has an end of its own, they are counted as the file has them.
  const [text, places] = form.isMixed ? [after, []] : besideCarets(before, after, carets);
  const edits = changedTo(before, text, form.isMixed ? [] : carets, places);
  if (edits.length > 0) takeIn(model, edits, shown, new Map(places.map((place, at) => [carets[at]!, place])));
  forms.set(model, form);
  if (text !== after) showRestLater(model, shown, () => show(() => replaceText(model, content, show)));
}

/** What was left out beside a caret comes in once that has gone elsewhere; whoever types on there has it as they type it. */
function showRestLater(model: Model, shown: readonly editor.ICodeEditor[], showRest: () => void): void {
  const version = model.getVersionId();
  const end = () => {
    waits.delete(model);
    watches.forEach((watch) => watch.dispose());
  };
  const leave = () => {
    end();
    queueMicrotask(() => !model.isDisposed() && model.getVersionId() === version && showRest());
  };
  const watches = [
    model.onDidChangeContent(end),
    model.onWillDispose(end),
    ...shown.flatMap((code) => [
      code.onDidChangeCursorPosition(leave),
      code.onDidChangeModel(leave),
      code.onDidDispose(leave),
    ]),
  ];
  waits.set(model, end);
}

/** Whoever reads or types there stays where they are. @param places of carets that are known to stand elsewhere then */
function takeIn(
  model: Model,
  edits: editor.IIdentifiedSingleEditOperation[],
  shown: readonly editor.ICodeEditor[],
  places: ReadonlyMap<number, number> = new Map(),
) {
  const letGo = shown.map(holdInSight);
  const held = shown.map((code) => holdCarets(code, model, edits, places));
  editByOthers(model, edits);
  held.forEach((restore) => restore());
  letGo.forEach((release) => release());
}

function appendText(model: Model, text: string, behind: number): boolean {
  const form = forms.get(model)!;
  const length = form.textFor('').length + model.getValueLength();
  if (!form.isPlain || waits.has(model) || text.includes('\r') || length !== behind) return false;
  const range = monaco.Range.fromPositions(model.getFullModelRange().getEndPosition());
  // Who is about to type in an empty line does so below whole lines, and not in the first of them.
  const forceMoveMarkers = range.startColumn === 1 && text.endsWith('\n');
  takeIn(model, [{ range, text, forceMoveMarkers }], editorsOf(model));
  return true;
}

/** By itself an editor takes the caret along behind whatever comes in where it stands: the next letter would go there. */
function holdCarets(
  code: editor.ICodeEditor,
  model: Model,
  edits: editor.IIdentifiedSingleEditOperation[],
  places: ReadonlyMap<number, number>,
) {
  const changes = edits.map(({ range, text, forceMoveMarkers }) => ({
    from: model.getOffsetAt(monaco.Range.getStartPosition(range)),
    to: model.getOffsetAt(monaco.Range.getEndPosition(range)),
    length: text!.length,
    moves: forceMoveMarkers === true,
  }));
  const after = (offset: number) => places.get(offset) ?? offsetAfter(changes, offset);
  const carets = (code.getSelections() ?? []).map((selection) =>
    [selection.getSelectionStart(), selection.getPosition()].map((place) => after(model.getOffsetAt(place))),
  );
  return () => {
    const places = carets.map((offsets) => offsets.map((offset) => model.getPositionAt(offset)));
    code.setSelections(places.map(([start, end]) => monaco.Selection.fromPositions(start!, end)));
  };
}

/** Whoever reads on does not lose the line when others come and go above it. */
function holdInSight(code: editor.ICodeEditor): () => void {
  const line = code.getVisibleRanges()[0]?.startLineNumber;
  // At the top it is the new lines that one wants to see.
  if (line === undefined || code.getScrollTop() === 0) return () => {};
  const below = code.getScrollTop() - code.getTopForLineNumber(line);
  const mark = code.createDecorationsCollection([{ range: new monaco.Range(line, 1, line, 1), options: {} }]);
  return () => {
    const now = mark.getRange(0)?.startLineNumber ?? line;
    if (now !== line) code.setScrollTop(code.getTopForLineNumber(now) + below, monaco.editor.ScrollType.Immediate);
    mark.clear();
  };
}

/** The text of an open file, made from its record when no editor has shown it yet. */
export function modelFor({ path, content, language }: Pick<DocumentTab, 'path' | 'content' | 'language'>): Model {
  const open = openTexts.has(path) ? modelOf(path) : null;
  if (open) return open;
  // One that was lent out keeps the text it holds, and belongs to the tab from now on.
  const adopted = modelOf(path);
  const model = adopted ?? makeModel(path, content, language);
  lent.delete(path);
  let place = path;
  const watch = model.onDidChangeContent(({ changes }) =>
    app.saving.noteEdit(
      place,
      changes.map(({ rangeOffset, rangeLength, text }) => [rangeOffset, rangeLength, text]),
    ),
  );
  followUndo(model, (isTheirsUndone) => app.saving.noteUndo(place, isTheirsUndone));
  const served = serveText(model, path);
  const text: OpenText = {
    read: () => fileText(model),
    replace: (text) => replaceText(model, text, (change) => app.saving.show(change)),
    append: (text, behind) => appendText(model, text, behind),
    moveTo(path, language) {
      for (const list of [models, openTexts]) list.delete(place);
      place = path;
      models.set(path, model);
      openTexts.set(path, text);
      monaco.editor.setModelLanguage(model, language);
      markFile(path);
      served.moveTo(path);
    },
    saved: () => served.saved(),
    close() {
      openTexts.delete(place);
      watch.dispose();
      served.close();
      model.dispose();
    },
  };
  openTexts.set(path, text);
  markFile(path);
  if (adopted && fileText(adopted) !== content) app.saving.noteEdit(path);
  return model;
}

export type ModelReference = { model: Model; dispose(): void };

/** The texts of files that no tab holds, and how many hold each. */
const lent = new Map<string, { reading: Promise<Model>; holders: number }>();

/** The text of any file, for as long as it is held; fails with one sentence when it cannot be read. */
export async function borrowModel(path: string): Promise<ModelReference> {
  const own = lent.has(path) ? null : modelOf(path);
  if (own) return { model: own, dispose() {} };
  const entry = lent.get(path) ?? { reading: readModel(path), holders: 0 };
  lent.set(path, entry);
  entry.holders += 1;
  try {
    const model = await entry.reading;
    let held = true;
    return {
      model,
      dispose() {
        if (held) giveBack(path, entry);
        held = false;
      },
    };
  } catch (error) {
    giveBack(path, entry);
    throw error;
  }
}

function giveBack(path: string, entry: { reading: Promise<Model>; holders: number }): void {
  entry.holders -= 1;
  // A tab may have taken it over.
  if (entry.holders > 0 || lent.get(path) !== entry) return;
  lent.delete(path);
  entry.reading.then(
    (model) => {
      // Somebody may have asked for the same text while it was read.
      if (!openTexts.has(path) && !lent.has(path)) model.dispose();
    },
    () => {},
  );
}

async function readModel(path: string): Promise<Model> {
  const { content, languageId, media, error } = await tarvik.readFile(path);
  if (error !== undefined) throw new Error(error);
  if (media) throw new Error(`${path} is not text`);
  return modelOf(path) ?? makeModel(path, content, languageId);
}

/** The text that the code editor knows by this address. */
export async function lendModel(resource: Uri): Promise<ModelReference> {
  const model = monaco.editor.getModel(resource);
  const held = [...models].find(([, held]) => held === model)?.[0];
  const path = held ?? (model || resource.scheme !== 'file' ? null : resource.path);
  if (path !== null) return borrowModel(path);
  // It belongs to whoever made it.
  if (!model) throw new Error(`No model for ${resource}`);
  return { model, dispose() {} };
}

showMarkersIn(monaco, modelOf);
