/** What the code editor asks for beside the file it shows: the text of another one, or to show that one instead. */
import type { editor, IPosition, IRange, Uri } from 'monaco-editor';
import { app } from '../state/app.ts';
import type { Reveal } from './documents.ts';

export const modelResolver = {
  async createModelReference(resource: Uri) {
    // Only now: the texts are made with the editor, which asks where to find them before it is there itself.
    const { lendModel } = await import('./models.ts');
    const { model, dispose } = await lendModel(resource);
    return { object: { textEditorModel: model }, dispose };
  },
  canHandleResource: (resource: Uri) => resource.scheme === 'file',
  /** There are no documents but files; the editor counts on an answer all the same. */
  registerTextModelContentProvider: () => ({ dispose() {} }),
};

function revealOf(place: IRange | IPosition | undefined): Reveal | undefined {
  if (!place) return undefined;
  if ('column' in place) return { line: place.lineNumber, column: place.column };
  const { startLineNumber: line, startColumn: column, endLineNumber, endColumn } = place;
  return { line, column, length: endLineNumber === line ? endColumn - column : 0 };
}

export const opener: editor.ICodeEditorOpener = {
  openCodeEditor(_, resource, place) {
    if (resource.scheme !== 'file') return false;
    void app.documents.openFile(resource.path, revealOf(place));
    return true;
  },
};
