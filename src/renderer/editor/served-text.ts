import type { editor } from 'monaco-editor';
import type { Diagnostic } from '../language/languages.svelte.ts';
import { app } from '../state/app.ts';
import { monaco } from './monaco.ts';

/** Apart from what builds complained about. */
const OWNER = 'tarvik-language-server';

/** Hands a file's text to its language server while it is open, and underlines what that finds. */
export function serveText(model: editor.ITextModel, path: string) {
  const watch = model.onDidChangeContent(({ changes }) =>
    app.languages.change(
      path,
      // Servers count from 0.
      changes.map(({ range, text }) => ({
        text,
        range: {
          start: { line: range.startLineNumber - 1, character: range.startColumn - 1 },
          end: { line: range.endLineNumber - 1, character: range.endColumn - 1 },
        },
      })),
    ),
  );
  const open = () =>
    app.languages.open({
      path,
      language: model.getLanguageId(),
      version: () => model.getVersionId(),
      read: () => model.getValue(),
      show: (diagnostics) => {
        if (!model.isDisposed()) monaco.editor.setModelMarkers(model, OWNER, diagnostics.map(markerOf));
      },
    });
  open();
  return {
    saved: () => app.languages.save(path),
    /** Its server knows it by its name and its language. */
    moveTo(moved: string) {
      app.languages.close(path);
      path = moved;
      open();
    },
    close() {
      watch.dispose();
      app.languages.close(path);
    },
  };
}

function markerOf({ range: { start, end }, severity, message, source, code }: Diagnostic): editor.IMarkerData {
  const { Error, Warning, Info, Hint } = monaco.MarkerSeverity;
  return {
    startLineNumber: start.line + 1,
    startColumn: start.character + 1,
    endLineNumber: end.line + 1,
    endColumn: end.character + 1,
    severity: { 1: Error, 3: Info, 4: Hint }[severity ?? 0] ?? Warning,
    message,
    ...(source && { source }),
    ...(code != null && { code: String(code) }),
  };
}
