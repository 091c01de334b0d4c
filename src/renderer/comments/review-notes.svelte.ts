import { SvelteSet } from 'svelte/reactivity';
import type { Place as KeptPlace } from '../../shared/keeper.ts';
import { isRecord, readJson, writeText } from '../state/storage.ts';
import { type LineNote, noteOf, sameFile, sortNotes } from './line-notes.ts';

const STORED = 'tarvik.reviewNotes';
const DRAFTS = 'tarvik.reviewDrafts';
const OVERALL = 'tarvik.reviewOverall';
/** The oldest go first. */
const MAX_NOTES = 500;

type Place = Pick<LineNote, 'start' | 'end' | 'code'>;

const isBlank = ({ body }: LineNote) => body.trim() === '';

/** The developer's comments on lines of diffs, per checkout, until an agent has taken them. */
export class ReviewNotes {
  list = $state.raw<readonly LineNote[]>(readNotes(STORED));
  /**
   * What stands in the fields, the last one typed into at the end. One with the id of a kept note is what that shall
   * say instead; any other is a comment that is still being written.
   */
  drafts = $state.raw<readonly LineNote[]>(readNotes(DRAFTS));
  /** Changes when a field opens, closes or moves, and not with each letter. */
  readonly fields = $derived(this.drafts.map(({ id, start, end }) => `${id} ${start}-${end}`).join());
  /** The checkouts whose notes are on their way to an agent. */
  readonly sending = new SvelteSet<string>();
  /** By checkout: what is said about all of them. */
  #overall = $state.raw<Record<string, string>>(readOverall());

  of(root: string | null | undefined): LineNote[] {
    return root ? sortNotes(this.list.filter((note) => note.root === root)) : [];
  }

  on(root: string | null | undefined, path: string, source: string): LineNote[] {
    return this.of(root).filter((note) => sameFile(note, path, source));
  }

  /** Those that are still being written. */
  begunOn(root: string, path: string, source: string): LineNote[] {
    const isNew = ({ id }: LineNote) => !this.list.some((note) => note.id === id);
    return this.drafts.filter((draft) => draft.root === root && sameFile(draft, path, source) && isNew(draft));
  }

  /** Null when nothing was said. */
  add({ id = crypto.randomUUID(), ...words }: Omit<LineNote, 'id'> & { id?: string }): LineNote | null {
    const body = words.body.trim();
    if (body === '') return null;
    const note = { id, ...words, body };
    this.#keep([...this.list, note]);
    this.drop(id);
    return note;
  }

  /** An emptied note goes. */
  edit(id: string, text: string): void {
    const body = text.trim();
    if (body === '') return this.remove([id]);
    this.#keep(this.list.map((note) => (note.id === id ? { ...note, body } : note)));
    this.drop(id);
  }

  /** Keeps what is being typed: its field may go and come back. */
  write(draft: LineNote): void {
    this.#keepDrafts([...this.drafts.filter(({ id }) => id !== draft.id), draft]);
  }

  /** The person gives up what they were writing there. */
  drop(id: string): void {
    if (this.drafts.some((draft) => draft.id === id)) this.#keepDrafts(this.drafts.filter((draft) => draft.id !== id));
  }

  /** Notes follow their lines, and so does what is being written. */
  move(moved: ReadonlyMap<string, Place>): void {
    const isElsewhere = (note: LineNote) => {
      const place = moved.get(note.id);
      return place && (place.start !== note.start || place.end !== note.end || place.code !== note.code);
    };
    const follow = (note: LineNote) => (isElsewhere(note) ? { ...note, ...moved.get(note.id)! } : note);
    if (this.list.some(isElsewhere)) this.#keep(this.list.map(follow));
    if (this.drafts.some(isElsewhere)) this.#keepDrafts(this.drafts.map(follow));
  }

  remove(ids: readonly string[]): void {
    const roots = this.list.filter(({ id }) => ids.includes(id)).map(({ root }) => root);
    this.#keep(this.list.filter((note) => !ids.includes(note.id)));
    for (const id of ids) this.drop(id);
    for (const root of roots) if (this.of(root).length === 0) this.setOverall(root, '');
  }

  /** An agent has these. What was changed on the way has still to be said, and so has what is being typed instead. */
  taken(root: string, sent: readonly LineNote[], overall: string): void {
    const isSent = (note: LineNote) => sent.some(({ id, body }) => id === note.id && body === note.body);
    this.#keep(this.list.filter((note) => !isSent(note)));
    for (const draft of this.drafts.filter(isSent)) this.drop(draft.id);
    if (this.overall(root) === overall) this.setOverall(root, '');
  }

  overall(root: string | null | undefined): string {
    return this.#overall[root ?? ''] ?? '';
  }

  setOverall(root: string, text: string): void {
    const { [root]: before = '', ...others } = this.#overall;
    if (text === before) return;
    this.#overall = text === '' ? others : { ...others, [root]: text };
    writeText(OVERALL, JSON.stringify(this.#overall));
  }

  /** Their checkout stands in another folder now. */
  moveRoot(from: string, to: string): void {
    const isThere = ({ root }: LineNote) => root === from;
    const moved = (note: LineNote) => (isThere(note) ? { ...note, root: to } : note);
    if (this.list.some(isThere)) this.#keep(this.list.map(moved));
    if (this.drafts.some(isThere)) this.#keepDrafts(this.drafts.map(moved));
    const texts = [this.overall(to), this.overall(from)].filter((text) => text !== '');
    this.setOverall(to, texts.join('\n'));
    this.setOverall(from, '');
  }

  /** Its checkout is gone. */
  forget(root: string): void {
    const isElsewhere = (note: LineNote) => note.root !== root;
    if (!this.list.every(isElsewhere)) this.#keep(this.list.filter(isElsewhere));
    if (!this.drafts.every(isElsewhere)) this.#keepDrafts(this.drafts.filter(isElsewhere));
    this.setOverall(root, '');
  }

  setSending(root: string, on: boolean): void {
    if (on) this.sending.add(root);
    else this.sending.delete(root);
  }

  #keep(notes: readonly LineNote[]): void {
    this.list = notes.slice(-MAX_NOTES);
    writeText(STORED, JSON.stringify(this.list));
  }

  #keepDrafts(drafts: readonly LineNote[]): void {
    this.drafts = drafts.slice(-MAX_NOTES);
    writeText(DRAFTS, JSON.stringify(this.drafts.filter((draft) => !isBlank(draft))));
  }
}

function readNotes(key: KeptPlace): LineNote[] {
  const stored = readJson(key);
  const notes = Array.isArray(stored) ? stored.map(noteOf).filter((note) => note !== null) : [];
  return notes.slice(-MAX_NOTES);
}

function readOverall(): Record<string, string> {
  const stored = readJson(OVERALL);
  const texts = Object.entries(isRecord(stored) ? stored : {});
  return Object.fromEntries(texts.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}
