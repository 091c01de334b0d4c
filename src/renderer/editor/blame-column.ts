import type { editor } from 'monaco-editor';
import { type BlameEntry, NOT_COMMITTED } from './blame.ts';
import { monaco } from './monaco.ts';

/** Lines typed since then stand beside the column as all others do. */
export function blankDecorations(
  model: editor.ITextModel,
  entries: readonly BlameEntry[],
  changes: readonly editor.IModelContentChange[],
): editor.IModelDeltaDecoration[] {
  const blank = changes.flatMap(({ range, text: typed }) => {
    const added = typed.split('\n').length;
    return added === 1 ? [] : Array.from({ length: added }, (_, at) => range.startLineNumber + at);
  });
  const isBare = (line: number) => !model.getLineDecorations(line).some(isEntry);
  const lines = [...new Set(blank)].filter((line) => line <= model.getLineCount() && isBare(line));
  return lines.map((line) => decorationOf(blankEntry(entries, line, NOT_COMMITTED)));
}

const blankEntry = (entries: readonly BlameEntry[], line: number, hover: string): BlameEntry => ({
  ...{ line, shade: 'uncommitted', hover },
  text: ' '.repeat(entries[0]?.text.length ?? 0),
});

/**
 * One writes behind the column, but at the start of a line an editor draws the caret before it. Where long lines go on
 * below, their rows start there as well, and it stays.
 */
export function moveCaretBehind(code: editor.ICodeEditor): void {
  code.render(true);
  const frame = code.getDomNode()!;
  const wraps = code.getOption(monaco.editor.EditorOption.wrappingInfo).wrappingColumn !== -1;
  const column = wraps ? null : frame.querySelector<HTMLElement>('.tarvik-blame');
  const width = column ? column.offsetWidth + parseFloat(getComputedStyle(column).marginInlineEnd) : 0;
  frame.style.setProperty('--blame-width', `${width}px`);
}

/** Lines that become one bring an entry each: those behind the first. */
export function surplusDecorations(model: editor.ITextModel, changes: readonly editor.IModelContentChange[]): string[] {
  if (!changes.some(({ range }) => range.endLineNumber > range.startLineNumber)) return [];
  let last = 0;
  const surplus: string[] = [];
  for (const { id, range } of model.getAllDecorations().filter(isEntry)) {
    if (range.startLineNumber === last) surplus.push(id);
    last = range.startLineNumber;
  }
  return surplus;
}

const isEntry = ({ options }: editor.IModelDecoration) =>
  options.before?.inlineClassName?.includes('tarvik-blame') ?? false;

/** A press on an entry opens its commit. */
export function openBlamedCommits(code: editor.ICodeEditor, open: (commit: string) => unknown): void {
  code.onMouseDown(({ event, target }) => {
    const commit = /tarvik-blame-of-([0-9a-f]+)/.exec(target.element?.className ?? '')?.[1];
    if (!commit || !event.leftButton) return;
    event.preventDefault();
    void open(commit);
  });
}

/** Draws the column before the code. An edit on a line keeps its entry; the caret never stands in it. */
export function blameDecorations(
  model: editor.ITextModel,
  entries: readonly BlameEntry[],
): editor.IModelDeltaDecoration[] {
  const last = model.getLineCount();
  const shown = entries.filter(({ line }) => line >= 1 && line <= last);
  // To git an empty line at the end is none, but one goes on writing there.
  if (shown.length > 0 && !shown.some(({ line }) => line === last)) shown.push(blankEntry(entries, last, ''));
  return shown.map(decorationOf);
}

const decorationOf = ({ line, text, shade, hover, commit }: BlameEntry): editor.IModelDeltaDecoration => ({
  range: new monaco.Range(line, 1, line, 1),
  options: {
    before: {
      content: text,
      // The commit goes with its line, wherever typing moves that.
      inlineClassName: `tarvik-blame tarvik-blame-${shade}${commit ? ` tarvik-blame-of-${commit}` : ''}`,
      cursorStops: monaco.editor.InjectedTextCursorStops.None,
    },
    showIfCollapsed: true,
    hoverMessage: { value: hover, isTrusted: false },
    // Else what is typed at the start of a line would push the column to the right.
    stickiness: monaco.editor.TrackedRangeStickiness.GrowsOnlyWhenTypingBefore,
  },
});
