/** Draws the comments of one diff beside its lines, lets new ones be written, and keeps all of them at their lines. */
import type { editor, IDisposable } from 'monaco-editor';
import { type ComponentProps, mount, unmount } from 'svelte';
import type { LineChange } from '../diffs/take-change.ts';
import { monaco } from '../editor/monaco.ts';
import { keys } from '../keymap/keys.ts';
import { codeOf, type LineNote, linesOf, locate, newLineFor } from './line-notes.ts';
import { NoteZone } from './note-zone.ts';
import NoteCard from './NoteCard.svelte';
import type { ReviewNotes } from './review-notes.svelte.ts';

type Side = LineNote['side'];
type Place = Pick<LineNote, 'start' | 'end' | 'code'>;

/** What a diff view tells of itself. */
interface DiffOnScreen {
  panes: Record<Side, editor.ICodeEditor>;
  root: string;
  path: string;
  /** "work", "staged" or a commit. */
  source: string;
  /** One column: the old side is not shown. */
  inline(): boolean;
  changes(): readonly LineChange[];
}

interface Shown {
  zone: NoteZone;
  card: ComponentProps<typeof NoteCard>;
  inline: boolean;
}

const ADD_KEYS = keys('mod+alt+m');
const { TrackedRangeStickiness, MouseTargetType } = monaco.editor;

export class DiffNotes {
  #shown = new Map<string, Shown>();
  #marks: Record<Side, editor.IEditorDecorationsCollection>;
  #hover: Record<Side, editor.IEditorDecorationsCollection>;
  /** Which mark of the new side belongs to which note: its range is where the editor has moved it. */
  #tracked = new Map<string, number>();
  #pressing: { side: Side; first: number; current: number } | null = null;
  #ends: IDisposable[];

  constructor(
    private view: DiffOnScreen,
    private notes: ReviewNotes,
  ) {
    const { panes } = view;
    const collections = () => ({
      new: panes.new.createDecorationsCollection(),
      old: panes.old.createDecorationsCollection(),
    });
    this.#marks = collections();
    this.#hover = collections();
    this.#ends = [
      ...this.#watchLines('old'),
      ...this.#watchLines('new'),
      panes.new.onDidChangeModelContent((event) => this.#followEdits(event)),
    ];
    this.draw();
    // One goes on with what one wrote last.
    const last = notes.drafts.at(-1);
    if (last) this.reveal(last.id);
  }

  dispose(): void {
    for (const { zone } of this.#shown.values()) zone.dispose();
    for (const end of this.#ends) end.dispose();
  }

  /** The kept ones, and those still being written. */
  get #here(): LineNote[] {
    const { root, path, source } = this.view;
    return [...this.notes.on(root, path, source), ...this.notes.begunOn(root, path, source)];
  }

  get #sending(): boolean {
    return this.notes.sending.has(this.view.root);
  }

  #lines(side: Side): string[] {
    return this.view.panes[side].getModel()?.getLinesContent() ?? [];
  }

  /** The pane and line that a card of this line hangs under. */
  #anchor(side: Side, line: number): { code: editor.ICodeEditor; line: number } {
    const { panes, inline, changes } = this.view;
    return side === 'old' && inline()
      ? { code: panes.new, line: newLineFor(line, changes()) }
      : { code: panes[side], line };
  }

  draw(): void {
    const { source, inline } = this.view;
    const drawn = new Set<string>();
    const moves = new Map<string, Place>();
    const marks: Record<Side, editor.IModelDeltaDecoration[]> = { new: [], old: [] };
    const text = { new: this.#lines('new'), old: this.#lines('old') };
    this.#tracked.clear();

    for (const note of this.#here) {
      const at = locate(note, text[note.side]);
      if (!at.found && note.source !== source) continue;
      if (at.found && note.source === source && at.start !== note.start) {
        moves.set(note.id, { start: at.start, end: at.end, code: note.code });
      }
      drawn.add(note.id);
      this.#show(note, at);
      if (!at.found || (note.side === 'old' && inline())) continue;
      if (note.side === 'new') this.#tracked.set(note.id, marks.new.length);
      marks[note.side].push(edgeMark(at.start, at.end));
    }
    for (const [id, { zone }] of this.#shown) {
      if (drawn.has(id)) continue;
      zone.dispose();
      this.#shown.delete(id);
    }
    this.#marks.new.set(marks.new);
    this.#marks.old.set(marks.old);
    // Whoever listens to the notes draws again: not within this drawing.
    if (moves.size > 0) queueMicrotask(() => this.notes.move(moves));
  }

  #show(note: LineNote, at: { start: number; end: number; found: boolean }): void {
    const inline = this.view.inline();
    const anchor = this.#anchor(note.side, at.end);
    let shown = this.#shown.get(note.id);
    if (shown && shown.inline !== inline) {
      shown.zone.dispose();
      shown = undefined;
    }
    if (!shown) {
      const { id } = note;
      const card = $state<Shown['card']>({
        ...{ notes: this.notes, id, lines: '', moved: false, locked: false, asked: 0 },
        onsave: (body) => this.#save(id, body),
        oncancel: () => this.#backToCode(id, () => this.notes.drop(id)),
      });
      shown = { zone: new NoteZone(anchor.code, anchor.line, cardIn(card)), card, inline };
      this.#shown.set(id, shown);
    }
    Object.assign(shown.card, { lines: linesOf(at), moved: !at.found, locked: this.#sending });
    shown.zone.setLine(anchor.line);
  }

  /** Begins a comment on these lines, which may come in either order. What is written elsewhere stays. */
  comment(side: Side, from: number, to: number): void {
    if (this.#sending) return;
    const lines = this.#lines(side);
    const start = Math.max(1, Math.min(from, to));
    const end = Math.min(lines.length, Math.max(from, to));
    if (end < start) return;
    const { root, path, source } = this.view;
    const begun = this.notes.begunOn(root, path, source);
    const isHere = (draft: LineNote) => draft.side === side && draft.start === start && draft.end === end;
    const before = begun.find(isHere);
    for (const { id, body } of begun) if (body.trim() === '' && id !== before?.id) this.notes.drop(id);
    const id = before?.id ?? crypto.randomUUID();
    if (!before) {
      this.notes.write({ id, root, path, source, side, start, end, code: codeOf(lines, start, end), body: '' });
    }
    this.draw();
    this.#shown.get(id)!.card.asked += 1;
    const anchor = this.#anchor(side, end);
    anchor.code.revealLineInCenterIfOutsideViewport(anchor.line);
  }

  #save(id: string, body: string): void {
    if (this.notes.list.some((note) => note.id === id)) return this.#backToCode(id, () => this.notes.edit(id, body));
    const draft = this.notes.drafts.find((note) => note.id === id)!;
    const lines = this.#lines(draft.side);
    const { start, end } = locate(draft, lines);
    this.#backToCode(id, () => this.notes.add({ ...draft, start, end, code: codeOf(lines, start, end), body }));
  }

  #backToCode(id: string, close: () => void): void {
    const note = this.#here.find((one) => one.id === id);
    close();
    if (!note) return;
    const anchor = this.#anchor(note.side, locate(note, this.#lines(note.side)).end);
    anchor.code.setPosition({ lineNumber: anchor.line, column: 1 });
    anchor.code.focus();
  }

  /** From the keyboard and the menu: about the selection, or the line with the caret. */
  commentHere(side: Side): void {
    const caret = this.view.panes[side].getPosition();
    if (caret) this.comment(side, ...this.#linesAt(side, caret.lineNumber));
  }

  /** Brings a note into sight; false when it is not one of this diff's. */
  reveal(id: string): boolean {
    const note = this.#here.find((one) => one.id === id);
    if (!note) return false;
    const anchor = this.#anchor(note.side, locate(note, this.#lines(note.side)).end);
    anchor.code.revealLineInCenter(anchor.line);
    return true;
  }

  #linesAt(side: Side, line: number): [first: number, last: number] {
    const selection = this.view.panes[side].getSelection();
    if (!selection || selection.isEmpty()) return [line, line];
    const { startLineNumber: first, endLineNumber, endColumn } = selection;
    if (line < first || line > endLineNumber) return [line, line];
    // A selection of whole lines ends before the first letter of the next.
    return [first, endColumn === 1 && endLineNumber > first ? endLineNumber - 1 : endLineNumber];
  }

  #watchLines(side: Side): IDisposable[] {
    const code = this.view.panes[side];
    const hoverLines = (from?: number, to = from) => {
      const marks: editor.IModelDeltaDecoration[] = [];
      if (from !== undefined && to !== undefined && !this.#sending) {
        if (this.#pressing) marks.push(wash(Math.min(from, to), Math.max(from, to)));
        marks.push(plus(to));
      }
      this.#hover[side].set(marks);
    };
    return [
      code.onMouseMove(({ target }) => {
        const line = target.position?.lineNumber;
        const press = this.#pressing;
        if (press) {
          if (press.side !== side || line === undefined) return;
          press.current = line;
          hoverLines(press.first, line);
        } else if (
          target.type === MouseTargetType.OVERLAY_WIDGET ||
          target.type === MouseTargetType.CONTENT_VIEW_ZONE
        ) {
          hoverLines();
        } else hoverLines(line);
      }),
      code.onMouseLeave(() => {
        if (!this.#pressing) hoverLines();
      }),
      code.onMouseDown(({ event, target }) => {
        const line = target.position?.lineNumber;
        const onPlus = target.element?.classList.contains('tarvik-note-add');
        if (!event.leftButton || line === undefined || this.#sending || !onPlus) return;
        event.preventDefault();
        event.stopPropagation();
        const lines = this.#linesAt(side, line);
        const press = (this.#pressing = { side, first: line, current: line });
        const release = () => {
          this.#pressing = null;
          hoverLines();
          this.comment(side, ...(press.current === press.first ? lines : ([press.first, press.current] as const)));
        };
        window.addEventListener('pointerup', release, { once: true });
      }),
    ];
  }

  #followEdits({ isFlush, changes }: editor.IModelContentChangedEvent): void {
    if (isFlush) return this.draw();
    const covers = ({ start, end }: Pick<Place, 'start' | 'end'>) =>
      changes.some(
        ({ range }) =>
          range.startLineNumber <= start &&
          range.endLineNumber >= end &&
          range.endLineNumber - range.startLineNumber > end - start,
      );
    const lines = this.#lines('new');
    const moves = new Map<string, Place>();
    const notes = this.#here;
    let rewritten = false;
    for (const [id, index] of this.#tracked) {
      const note = notes.find((one) => one.id === id);
      const mark = this.#marks.new.getRange(index);
      if (note && covers(note)) {
        rewritten = true;
        const at = locate(note, lines);
        if (at.found) moves.set(id, { start: at.start, end: at.end, code: note.code });
      } else if (mark) {
        const [start, end] = [mark.startLineNumber, mark.endLineNumber];
        moves.set(id, { start, end, code: codeOf(lines, start, end) });
      }
    }
    this.notes.move(moves);
    if (rewritten) this.draw();
  }
}

const cardIn = (props: ComponentProps<typeof NoteCard>) => (element: HTMLElement) => {
  const card = mount(NoteCard, { target: element, props });
  return () => void unmount(card);
};

const wholeLines = (start: number, end: number) => new monaco.Range(start, 1, end, 1);

const edgeMark = (start: number, end: number): editor.IModelDeltaDecoration => ({
  range: wholeLines(start, end),
  options: {
    isWholeLine: true,
    linesDecorationsClassName: 'tarvik-note-edge',
    stickiness: TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
  },
});

const wash = (start: number, end: number): editor.IModelDeltaDecoration => ({
  range: wholeLines(start, end),
  options: { isWholeLine: true, className: 'tarvik-note-lines' },
});

const plus = (line: number): editor.IModelDeltaDecoration => ({
  range: wholeLines(line, line),
  options: {
    linesDecorationsClassName: 'tarvik-note-add',
    linesDecorationsTooltip: `Comment (${ADD_KEYS})`,
    stickiness: TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
  },
});
