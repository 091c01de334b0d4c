/**
 * Brackets are closed and lines indented only where the tokens are known. The editor looks for them when nothing else
 * is to do: on a busy machine that is after the next letters, which then stand in the wrong place.
 */
import type { editor } from 'monaco-editor';

type Changes = editor.IModelContentChangedEvent['changes'];
/** Not in the editor's own types. */
type Tokenization = { isCheapToTokenize(line: number): boolean; forceTokenization(line: number): void };
type Typing = { onWillType(heard: () => void): void };

/** What comes before these lines takes no noticeable time. */
const NEAR = 2000;
const MANY = 100;

function tokenize(model: editor.ITextModel, first: number, lines: number): void {
  const { tokenization } = model as unknown as { tokenization: Tokenization };
  if (first > NEAR && !tokenization.isCheapToTokenize(first)) return;
  tokenization.forceTokenization(Math.min(first + Math.min(lines, MANY) - 1, model.getLineCount()));
}

/** Several letters can come in one go. */
export function tokenizeChanges(model: editor.ITextModel, changes: Changes): void {
  const first = Math.min(...changes.map(({ range }) => range.startLineNumber));
  const lines = changes.reduce((count, { text }) => count + text.split('\n').length, 0);
  tokenize(model, first, lines);
}

/** The first letters in a file come before the editor was ever idle, and others write further up. */
export function tokenizeBeforeTyping(code: editor.ICodeEditor): void {
  (code as unknown as Typing).onWillType(() => {
    const model = code.getModel();
    if (model) for (const { endLineNumber } of code.getSelections() ?? []) tokenize(model, endLineNumber, 1);
  });
}
