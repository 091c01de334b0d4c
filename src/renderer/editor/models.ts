/**
 * One text for each open file, whoever shows it: one undo history and one set of markers. Files that are not open
 * are lent out and counted.
 */
import type { editor } from 'monaco-editor';
import { app } from '../state/app.ts';
import { markFile } from './build-markers.ts';
import { DiskForm, plainText } from './disk-form.ts';
import type { DocumentTab } from './documents.ts';
import { monaco } from './monaco.ts';
import { openTexts } from './open-texts.ts';

type Model = editor.ITextModel;

const forms = new WeakMap<Model, DiskForm>();

const uriOf = (path: string) => monaco.Uri.file(path);
const modelOf = (path: string): Model | null => monaco.editor.getModel(uriOf(path));

function makeModel(path: string, content: string, language: string): Model {
  const model = monaco.editor.createModel(plainText(content), language, uriOf(path));
  forms.set(model, new DiskForm(content));
  model.onDidChangeContent(({ changes }) => forms.get(model)!.follow(changes));
  return model;
}

/** A file's whole text as the disk is to hold it; the model alone knows neither its line ends nor its first mark. */
export function fileText(model: Model): string {
  const plain = model.getValue(monaco.editor.EndOfLinePreference.LF, true);
  return forms.get(model)?.textFor(plain) ?? plain;
}

function replaceText(model: Model, content: string): void {
  const text = plainText(content);
  if (model.getValue(monaco.editor.EndOfLinePreference.LF, true) !== text) {
    model.pushStackElement();
    model.pushEditOperations(null, [{ range: model.getFullModelRange(), text }], () => null);
    model.pushStackElement();
  }
  forms.set(model, new DiskForm(content));
}

/** The text of an open file, made from its record when no editor has shown it yet. */
export function modelFor({ path, content, language }: Pick<DocumentTab, 'path' | 'content' | 'language'>): Model {
  const open = openTexts.has(path) ? modelOf(path) : null;
  if (open) return open;
  // One that was lent out keeps the text it holds; it belongs to the tab from now on.
  const model = modelOf(path) ?? makeModel(path, content, language);
  const watch = model.onDidChangeContent(() => app.noteEdit(path));
  openTexts.set(path, {
    read: () => fileText(model),
    replace: (text) => replaceText(model, text),
    close() {
      openTexts.delete(path);
      watch.dispose();
      model.dispose();
    },
  });
  markFile(path);
  if (fileText(model) !== content) app.noteEdit(path);
  return model;
}
