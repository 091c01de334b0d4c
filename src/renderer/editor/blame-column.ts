import type { editor, IDisposable } from 'monaco-editor';
import { type BlameEntry, columnsOf, NOT_COMMITTED, padded } from './blame.ts';
import { monaco } from './monaco.ts';

/** Who wrote each line, before the code of one editor. Other editors of the same text have columns of their own. */
export class BlameColumn {
  #drawn: editor.IEditorDecorationsCollection;
  #typing: IDisposable | undefined;
  #wasShown = false;

  constructor(private code: editor.ICodeEditor) {
    this.#drawn = code.createDecorationsCollection();
  }

  /** Of the text that the editor has now; without entries there is no column. */
  show(given: readonly BlameEntry[]): void {
    this.dispose();
    const model = this.code.getModel();
    const isShown = model !== null && given.length > 0;
    const entries = isShown ? this.#aligned(model, given) : [];
    this.#draw(isShown ? this.#wanted(model, entries) : []);
    this.code.updateOptions({ guides: { indentation: !isShown, bracketPairs: false } });
    this.code.getDomNode()?.style.setProperty('--blame-width', isShown ? this.#width() : '0');
    if (isShown !== this.#wasShown) this.#drawTopLines();
    this.#wasShown = isShown;
    if (!isShown) return;
    this.#typing = model.onDidChangeContent(({ changes }) => this.#mend(model, entries, changes));
  }

  dispose(): void {
    this.#typing?.dispose();
  }

  /** Those that stay at the top of a scrolled text are drawn anew with the layout, and not with what is drawn in them. */
  #drawTopLines(): void {
    const { width, height } = this.code.getLayoutInfo();
    for (const now of [height - 1, height]) this.code.layout({ width, height: now });
  }

  /** In a long file only what is another now: all of it anew, after each save, holds up whoever types on. */
  #draw(wanted: readonly BlameEntry[]): void {
    if (wanted.length === 0) return this.#drawn.clear();
    const missing = new Map(wanted.map((entry) => [entry.line, entry]));
    const all = this.code.getModel()!.getFullModelRange();
    const surplus = this.code.getDecorationsInRange(all)!.filter((drawn) => {
      const { startLineNumber: line } = drawn.range;
      return isEntry(drawn) && !(isSame(drawn, missing.get(line)) && missing.delete(line));
    });
    if (surplus.length + missing.size > wanted.length / 2) return void this.#drawn.set(wanted.map(decorationOf));
    this.code.removeDecorations(surplus.map(({ id }) => id));
    this.#drawn.append([...missing.values()].map(decorationOf));
  }

  #wanted(model: editor.ITextModel, entries: readonly BlameEntry[]): BlameEntry[] {
    const last = model.getLineCount();
    const shown = entries.filter(({ line }) => line >= 1 && line <= last);
    // To git an empty line at the end is none, but one goes on writing there.
    if (!shown.some(({ line }) => line === last)) shown.push(blankEntry(entries, last, ''));
    return shown;
  }

  /** A tab reaches to the next stop, counted from where the column begins: so the code has to begin at one. */
  #aligned(model: editor.ITextModel, entries: readonly BlameEntry[]): BlameEntry[] {
    const { insertSpaces, tabSize } = model.getOptions();
    const stop = insertSpaces ? 1 : tabSize;
    const columns = Math.ceil(columnsOf(entries[0]!.text) / stop) * stop;
    this.code.getDomNode()?.style.setProperty('--blame-columns', String(columns));
    return entries.map((entry) => ({ ...entry, text: padded(entry.text, columns) }));
  }

  /** One writes behind the column, but at the start of a line an editor draws the caret before it: it is moved by this. */
  #width(): string {
    this.code.render(true);
    const entry = this.code.getDomNode()!.querySelector('.tarvik-blame');
    if (!entry) return '0';
    const { width } = entry.getBoundingClientRect();
    return `${width + parseFloat(getComputedStyle(entry).marginInlineEnd)}px`;
  }

  /** Lines that were typed, joined or moved since then have one entry each, before their code. */
  #mend(
    model: editor.ITextModel,
    entries: readonly BlameEntry[],
    changes: readonly editor.IModelContentChange[],
  ): void {
    const first = Math.min(...changes.map(({ range }) => range.startLineNumber));
    const added = changes.reduce((sum, { text }) => sum + text.split('\n').length - 1, 0);
    const last = Math.min(Math.max(...changes.map(({ range }) => range.endLineNumber)) + added, model.getLineCount());
    const touched = new monaco.Range(first, 1, last, model.getLineMaxColumn(last));
    const standing = new Map<number, string>();
    const surplus: string[] = [];
    for (const { id, range } of this.code.getDecorationsInRange(touched)?.filter(isEntry) ?? []) {
      const { startLineNumber: line, startColumn } = range;
      if (startColumn > 1) surplus.push(id);
      else {
        // That of a deleted line now stands before the one of the line that has taken its place.
        if (standing.has(line)) surplus.push(standing.get(line)!);
        standing.set(line, id);
      }
    }
    const lines = Array.from({ length: last - first + 1 }, (_, at) => first + at).filter((line) => !standing.has(line));
    this.code.removeDecorations(surplus);
    this.#drawn.append(lines.map((line) => decorationOf(blankEntry(entries, line, NOT_COMMITTED))));
  }
}

const isEntry = ({ options }: editor.IModelDecoration) =>
  options.before?.inlineClassName?.includes('tarvik-blame') ?? false;

/** Typing may have moved or widened the one that is drawn. */
function isSame({ range, options }: editor.IModelDecoration, entry: BlameEntry | undefined): boolean {
  const drawn = options.before?.attachedData as BlameEntry;
  if (!entry || range.startColumn > 1 || !monaco.Range.isEmpty(range)) return false;
  return (['text', 'shade', 'hover', 'commit'] as const).every((part) => drawn[part] === entry[part]);
}

const blankEntry = (entries: readonly BlameEntry[], line: number, hover: string): BlameEntry => ({
  ...{ line, shade: 'uncommitted', hover },
  text: ' '.repeat(columnsOf(entries[0]!.text)),
});

/** An edit on a line keeps its entry; the caret never stands in it. */
const decorationOf = (entry: BlameEntry): editor.IModelDeltaDecoration => ({
  range: new monaco.Range(entry.line, 1, entry.line, 1),
  options: {
    before: {
      content: entry.text,
      attachedData: entry,
      // The commit goes with its line, wherever typing moves that.
      inlineClassName: `tarvik-blame tarvik-blame-${entry.shade}${entry.commit ? ` tarvik-blame-of-${entry.commit}` : ''}`,
      cursorStops: monaco.editor.InjectedTextCursorStops.None,
    },
    showIfCollapsed: true,
    hoverMessage: { value: entry.hover, isTrusted: false },
    // Else what is typed at the start of a line would push the column to the right.
    stickiness: monaco.editor.TrackedRangeStickiness.GrowsOnlyWhenTypingBefore,
  },
});

/** A press on an entry opens its commit. */
export function openBlamedCommits(code: editor.ICodeEditor, open: (commit: string) => unknown): void {
  code.onMouseDown(({ event, target }) => {
    const commit = /tarvik-blame-of-([0-9a-f]+)/.exec(target.element?.className ?? '')?.[1];
    if (!commit || !event.leftButton) return;
    event.preventDefault();
    void open(commit);
  });
}
