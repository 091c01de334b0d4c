/** What the window's keys and its palette do to code editors; known to the rest of the page without the editor itself. */
import type { editor } from 'monaco-editor';

/** What the find actions do in one editor. */
export interface FindHandlers {
  find(): void;
  replace(): void;
  findNext(): void;
  findPrevious(): void;
}

const findHandlers = new WeakMap<editor.ICodeEditor, FindHandlers>();

export const registerEditorFind = (code: editor.ICodeEditor, handlers: FindHandlers) =>
  void findHandlers.set(code, handlers);

export const findHandlersOf = (code: editor.ICodeEditor | undefined) => code && findHandlers.get(code);

const undoHandlers = new WeakMap<editor.ICodeEditor, () => void>();

/** For a text that nobody types into: what undo means there. */
export const registerUndo = (code: editor.ICodeEditor, undo: () => void) => void undoHandlers.set(code, undo);

export const undoHandlerOf = (code: editor.ICodeEditor | undefined) => code && undoHandlers.get(code);

/** The editor that "Go to Line" was asked for in. */
let lineTarget: editor.ICodeEditor | undefined;

export function setLineTarget(code: editor.ICodeEditor | undefined): void {
  lineTarget = code;
}

/** Puts the caret there, or as near as the text allows; without a line it only gives the keyboard back. */
export function goToLine(line?: number, column = 1): void {
  const model = lineTarget?.getModel();
  if (!lineTarget || !model) return;
  if (line !== undefined) {
    const place = model.validatePosition({ lineNumber: Math.min(line, model.getLineCount()), column });
    lineTarget.setPosition(place);
    lineTarget.revealPositionInCenterIfOutsideViewport(place);
  }
  lineTarget.focus();
}

export function lineTargetState(): { line: number; column: number; lineCount: number } | null {
  const model = lineTarget?.getModel();
  const caret = lineTarget?.getPosition();
  return model && caret ? { line: caret.lineNumber, column: caret.column, lineCount: model.getLineCount() } : null;
}
