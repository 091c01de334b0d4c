/** Draws the comments of one diff beside its lines, lets new ones be written, and keeps all of them at their lines. */
import type { editor, IDisposable } from 'monaco-editor';
import { type ComponentProps, mount, unmount } from 'svelte';
import type { LineChange } from '../diffs/take-change.ts';
import { monaco } from '../editor/monaco.ts';
import { keys } from '../keymap/keys.ts';
import { codeOf, type LineNote, linesOf, locate, newLineFor } from './line-notes.ts';
import { NoteZone } from './note-zone.ts';
import NoteCard from './NoteCard.svelte';
import type { NoteDraft, ReviewNotes } from './review-notes.svelte.ts';

type Side = LineNote['side'];
type Place = Pick<LineNote, 'start' | 'end' | 'code'>;

/** What a diff view tells of itself. */
export interface DiffOnScreen {
  panes: Record<Side, editor.ICodeEditor>;
  root: string;
  path: string;
  /** "work", "staged" or a commit. */
  source: string;
  tabId: string;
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
  #writing: { zone: NoteZone; side: Side; place: Place; draftKey: string } | null = null;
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
    const draft = notes.drafts.get(this.#draftKey);
    if (draft) this.comment(draft.side, draft.start, draft.end, draft);
  }

  dispose(): void {
    // The draft stays: a tab that comes back goes on with it.
    this.#writing?.zone.dispose();
    for (const { zone } of this.#shown.values()) zone.dispose();
    for (const end of this.#ends) end.dispose();
  }

  get #draftKey(): string {
    return `${this.view.root}|${this.view.tabId}`;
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
    const { root, path, source, inline } = this.view;
    const drawn = new Set<string>();
    const moves = new Map<string, Place>();
    const marks: Record<Side, editor.IModelDeltaDecoration[]> = { new: [], old: [] };
    const text = { new: this.#lines('new'), old: this.#lines('old') };
    this.#tracked.clear();

    for (const note of this.notes.on(root, path, source)) {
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
      const card = $state<Shown['card']>({
        lines: '',
        onSave: (body) => this.notes.edit(note.id, body),
        onRemove: () => this.notes.remove([note.id]),
      });
      shown = { zone: new NoteZone(anchor.code, anchor.line, cardIn(card)), card, inline };
      this.#shown.set(note.id, shown);
    }
    Object.assign(shown.card, { body: note.body, lines: linesOf(at), moved: !at.found, locked: this.#sending });
    shown.zone.setLine(anchor.line);
  }

  /** Begins a comment on these lines, which may come in either order. */
  comment(side: Side, from: number, to: number, before?: NoteDraft): void {
    if (this.#sending) return;
    this.#stopWriting();
    const lines = this.#lines(side);
    const start = Math.max(1, Math.min(from, to));
    const end = Math.min(lines.length, Math.max(from, to));
    if (end < start) return;
    const { root, path, source } = this.view;
    const anchor = this.#anchor(side, end);
    const draftKey = this.#draftKey;
    const place = { start, end, code: codeOf(lines, start, end) };
    const keepDraft = (body: string) => {
      const { start, end } = this.#writing?.place ?? place;
      this.notes.drafts.set(draftKey, { side, start, end, body } satisfies NoteDraft);
    };
    const started = before?.body ?? '';
    keepDraft(started);
    const backToCode = () => {
      this.#stopWriting();
      anchor.code.setPosition({ lineNumber: anchor.line, column: 1 });
      anchor.code.focus();
    };
    const zone = new NoteZone(
      anchor.code,
      anchor.line,
      cardIn({
        lines: linesOf(place),
        writing: true,
        isBack: before !== undefined,
        started,
        onDraft: keepDraft,
        onSave: (body) => {
          const { start, end } = this.#writing?.place ?? place;
          backToCode();
          this.notes.add({ root, path, source, side, start, end, code: codeOf(this.#lines(side), start, end), body });
        },
        onCancel: backToCode,
      }),
    );
    this.#writing = { zone, side, place, draftKey };
    anchor.code.revealLineInCenterIfOutsideViewport(anchor.line);
  }

  /** From the keyboard and the menu: about the selection, or the line with the caret. */
  commentHere(side: Side): void {
    const caret = this.view.panes[side].getPosition();
    if (caret) this.comment(side, ...this.#linesAt(side, caret.lineNumber));
  }

  #stopWriting(): void {
    if (!this.#writing) return;
    this.notes.drafts.delete(this.#writing.draftKey);
    this.#writing.zone.dispose();
    this.#writing = null;
    this.#hover.new.clear();
    this.#hover.old.clear();
  }

  /** Brings a note into sight; false when it is not one of this diff's. */
  reveal(id: string): boolean {
    const { root, path, source } = this.view;
    const note = this.notes.on(root, path, source).find((one) => one.id === id);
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
    let rewritten = false;
    for (const [id, index] of this.#tracked) {
      const note = this.notes.list.find((one) => one.id === id);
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
    this.#followWhileWriting(changes, covers, lines);
    this.notes.move(moves);
    if (rewritten) this.draw();
  }

  #followWhileWriting(
    changes: readonly editor.IModelContentChange[],
    covers: (place: Place) => boolean,
    lines: string[],
  ): void {
    const writing = this.#writing;
    if (writing?.side !== 'new') return;
    const { place } = writing;
    if (covers(place)) {
      const { start, end } = locate(place, lines);
      writing.place = { ...place, start, end };
    } else {
      for (const { range, text } of changes) {
        if (range.endLineNumber >= place.start) continue;
        const added = text.split('\n').length - 1 - (range.endLineNumber - range.startLineNumber);
        writing.place = { ...writing.place, start: writing.place.start + added, end: writing.place.end + added };
      }
    }
    writing.zone.setLine(writing.place.end);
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
  options: { linesDecorationsClassName: 'tarvik-note-add', linesDecorationsTooltip: `Comment (${ADD_KEYS})` },
});
