import { SvelteSet } from 'svelte/reactivity';
import { readJson, writeText } from '../state/storage.ts';
import { type LineNote, noteOf, sameFile, sortNotes } from './line-notes.ts';

const STORED = 'tarvik.reviewNotes';
/** The oldest go first. */
const MAX_NOTES = 500;

export type NoteDraft = Pick<LineNote, 'side' | 'start' | 'end' | 'body'>;

/** The developer's comments on lines of diffs, per checkout, until an agent has taken them. */
export class ReviewNotes {
  list = $state.raw<readonly LineNote[]>(readNotes());
  /** The checkouts whose notes are on their way to an agent. */
  readonly sending = new SvelteSet<string>();
  /** Words still being written, by checkout and tab: a tab that comes back goes on with them. */
  readonly drafts = new Map<string, NoteDraft>();

  of(root: string | null | undefined): LineNote[] {
    return root ? sortNotes(this.list.filter((note) => note.root === root)) : [];
  }

  on(root: string | null | undefined, path: string, source: string): LineNote[] {
    return this.of(root).filter((note) => sameFile(note, path, source));
  }

  /** Null when nothing was said. */
  add(words: Omit<LineNote, 'id'>): LineNote | null {
    const body = words.body.trim();
    if (body === '') return null;
    const note = { ...words, id: crypto.randomUUID(), body };
    this.#keep([...this.list, note]);
    return note;
  }

  /** An emptied note goes. */
  edit(id: string, text: string): void {
    const body = text.trim();
    if (body === '') this.remove([id]);
    else this.#keep(this.list.map((note) => (note.id === id ? { ...note, body } : note)));
  }

  /** Notes follow their lines. */
  move(moved: ReadonlyMap<string, Pick<LineNote, 'start' | 'end' | 'code'>>): void {
    const isElsewhere = (note: LineNote) => {
      const place = moved.get(note.id);
      return place && (place.start !== note.start || place.end !== note.end || place.code !== note.code);
    };
    if (this.list.some(isElsewhere)) {
      this.#keep(this.list.map((note) => (isElsewhere(note) ? { ...note, ...moved.get(note.id)! } : note)));
    }
  }

  remove(ids: readonly string[]): void {
    this.#keep(this.list.filter((note) => !ids.includes(note.id)));
  }

  /** Their checkout stands in another folder now. */
  moveRoot(from: string, to: string): void {
    if (!this.list.some((note) => note.root === from)) return;
    this.#keep(this.list.map((note) => (note.root === from ? { ...note, root: to } : note)));
  }

  /** Its checkout is gone. */
  forget(root: string): void {
    if (this.list.some((note) => note.root === root)) this.#keep(this.list.filter((note) => note.root !== root));
  }

  setSending(root: string, on: boolean): void {
    if (on) this.sending.add(root);
    else this.sending.delete(root);
  }

  #keep(notes: readonly LineNote[]): void {
    this.list = notes.slice(-MAX_NOTES);
    writeText(STORED, JSON.stringify(this.list));
  }
}

function readNotes(): LineNote[] {
  const stored = readJson(STORED);
  const notes = Array.isArray(stored) ? stored.map(noteOf).filter((note) => note !== null) : [];
  return notes.slice(-MAX_NOTES);
}
