import type { editor } from 'monaco-editor';
import { replaceText } from '../editor/models.ts';
import { monaco } from '../editor/monaco.ts';
import { app } from '../state/app.ts';
import { noteTexts } from './note-texts.ts';

/** The text of a note, and its undo: whoever opens the note again finds both, as long as the page is there. */
export function noteModel(id: string, body: string): editor.ITextModel {
  const address = monaco.Uri.from({ scheme: 'tarvik-note', path: `/${id}.md` });
  const open = monaco.editor.getModel(address);
  if (open) return open;
  const model = monaco.editor.createModel(body, 'markdown', address);
  model.onDidChangeContent(() => app.notes.edit(id));
  noteTexts.set(id, {
    read: () => model.getValue(),
    replace: (text) => replaceText(model, text),
    close() {
      noteTexts.delete(id);
      model.dispose();
    },
  });
  return model;
}
