import type { editor } from 'monaco-editor';
import type { BlameEntry } from './blame.ts';
import { monaco } from './monaco.ts';

/** Draws the column before the code. An edit on a line keeps its entry; the caret never stands in it. */
export function blameDecorations(
  model: editor.ITextModel,
  entries: readonly BlameEntry[],
): editor.IModelDeltaDecoration[] {
  const lines = model.getLineCount();
  return entries
    .filter(({ line }) => line >= 1 && line <= lines)
    .map(({ line, text, shade, hover }) => ({
      range: new monaco.Range(line, 1, line, 1),
      options: {
        before: {
          content: text,
          inlineClassName: `tarvik-blame tarvik-blame-${shade}`,
          cursorStops: monaco.editor.InjectedTextCursorStops.None,
        },
        showIfCollapsed: true,
        hoverMessage: { value: hover, isTrusted: false },
        stickiness: monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
      },
    }));
}
