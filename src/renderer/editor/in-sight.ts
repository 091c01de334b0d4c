import type { editor, IRange } from 'monaco-editor';
import { monaco } from './monaco.ts';

/** The widest sign takes the room of two letters, but for a tab. */
const WIDEST = 2;

/** What an editor shows now, in the order of the text: of a line that goes on beyond its edges only what lies between. */
export function inSight(code: editor.ICodeEditor): IRange[] {
  const { EditorOption } = monaco.editor;
  const model = code.getModel();
  const ranges = code.getVisibleRanges();
  if (!model || code.getOption(EditorOption.wrappingInfo).wrappingColumn !== -1) return ranges;
  const letter = code.getOption(EditorOption.fontInfo).typicalHalfwidthCharacterWidth;
  const left = code.getScrollLeft() / letter;
  const startColumn = 1 + Math.floor(left / Math.max(WIDEST, model.getOptions().tabSize));
  const endColumn = 2 + Math.ceil(left + code.getLayoutInfo().contentWidth / letter);
  return ranges.flatMap(({ startLineNumber, endLineNumber }) =>
    Array.from({ length: endLineNumber - startLineNumber + 1 }, (_, at) => {
      const line = startLineNumber + at;
      return { startLineNumber: line, startColumn, endLineNumber: line, endColumn };
    }),
  );
}
