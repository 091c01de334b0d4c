import type { editor } from 'monaco-editor';

type Changes = editor.IModelContentChangedEvent['changes'];
/** Not in the editor's own types. */
type Tokenization = { isCheapToTokenize(line: number): boolean; forceTokenization(line: number): void };

/** What comes before these lines takes no noticeable time. */
const NEAR = 2000;
const MANY = 100;

/**
 * Brackets are closed and lines indented only where the tokens are known. The editor looks for them when nothing else
 * is to do: on a busy machine that is after the next letters, which then stand in the wrong place.
 */
export function tokenizeAtOnce(model: editor.ITextModel, changes: Changes): void {
  const { tokenization } = model as unknown as { tokenization: Tokenization };
  const first = Math.min(...changes.map(({ range }) => range.startLineNumber));
  const lines = changes.reduce((count, { text }) => count + text.split('\n').length, 0);
  if (first > NEAR && !tokenization.isCheapToTokenize(first)) return;
  tokenization.forceTokenization(Math.min(first + Math.min(lines, MANY) - 1, model.getLineCount()));
}
