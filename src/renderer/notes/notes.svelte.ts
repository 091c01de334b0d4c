/**
 * The person's notes: the same in every project, and kept sealed by the main process. What is typed goes there a moment
 * later. Another window may write them too: what both typed into a note is joined, and neither goes over the other.
 */
import type { Note, NoteSummary, UnwrittenNotes } from '../../shared/notes.ts';
import { Readings, Turns } from '../../shared/turns.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { DocumentTab } from '../editor/documents.ts';
import { joinChanges } from '../editor/joined-changes.ts';
import type { OtherTexts, Saving } from '../editor/saving.svelte.ts';
import { failureText } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { noteTexts } from './note-texts.ts';

const PREFIX = 'note:';
/** How long typing pauses before a note is written. */
const SAVE_DELAY = 600;
/** Whoever types without a pause loses no more than this, whatever happens to the program. */
const LONGEST_DELAY = 2_000;
/** Until what could not be written is tried again. */
const RETRY_DELAY = 2_000;
/** The sign of a title, behind which one begins to write. */
export const NEW_NOTE = '# ';

/** A note that is on its way, and what is typed for it until its editor is there. */
interface ComingNote {
  typed: string;
  note?: Note;
}

/** A note that was opened: how it was when it was read or written last, and what is on its way. */
class OpenNote {
  readonly id: string;
  body: string;
  updated: number;
  readonly turns = new Turns();
  timer: ReturnType<typeof setTimeout> | undefined;
  /** Since when something typed waits to be written. */
  waitsSince: number | undefined;
  /** Why it could not be written: nothing but another try tells whether it can be now. */
  problem: string | undefined;

  constructor({ id, body, updated }: Note) {
    this.id = id;
    this.body = body;
    this.updated = updated;
  }

  get text(): string {
    return noteTexts.get(this.id)?.read() ?? this.body;
  }

  get isWaiting(): boolean {
    return this.problem !== undefined || this.text !== this.body;
  }
}

export class Notes implements OtherTexts {
  /** The one that changed last comes first. */
  all = $state.raw<NoteSummary[]>([]);
  /** Not while they are read for the first time: a keyring may ask for its password, and that takes as long as it takes. */
  areKnown = $state(false);
  /** Why they could not be listed. */
  error = $state<string | null>(null);
  coming = $state<ComingNote | null>(null);
  /** Those that the disk refused, perhaps from the page before this one: until they are written the window says so. */
  unwritten = $state.raw<UnwrittenNotes | null>(null);
  readonly #listings = new Readings(() => tarvik.notes.list());
  readonly #open = new Map<string, OpenNote>();

  constructor(
    private notice: Notice,
    private sections: Sections,
    private keyboard: Keyboard,
    private panes: Panes,
    private documents: Documents,
    saving: Saving,
  ) {
    documents.kinds.push({
      prefix: PREFIX,
      label: () => 'Note',
      read: (id) => this.#read(id),
      save: (tab) => this.#saveForKey(tab),
      closed: (tab) => void this.#follow(tab),
    });
    saving.others.push(this);
  }

  start(): void {
    tarvik.notes.onUnwritten((unwritten) => {
      if (unwritten && unwritten.why !== this.unwritten?.why) this.notice.refuse(unwritten.why);
      if (!unwritten && this.unwritten) this.notice.flash('The notes are saved');
      this.unwritten = unwritten;
    });
    // Another window may have written meanwhile. A keyring that was declined is asked again only when somebody says so:
    // its question takes the focus, and gives it back.
    addEventListener('focus', () => {
      const isKnown = this.all.length > 0 || this.#tabs.some((tab) => tab.error === undefined);
      if (this.error === null && isKnown) void this.refresh();
    });
  }

  get #tabs(): DocumentTab[] {
    return this.documents.tabs.filter((tab) => tab.kind === 'note');
  }

  #tabOf(id: string): DocumentTab | null {
    return this.documents.documentOf(PREFIX + id);
  }

  /** The note in front of the focused pane. */
  get activeId(): string | null {
    const { activeTabId } = this.panes;
    return activeTabId?.startsWith(PREFIX) ? activeTabId.slice(PREFIX.length) : null;
  }

  async refresh(): Promise<void> {
    try {
      this.all = await this.#listings.fresh();
      this.areKnown = true;
      this.error = null;
    } catch (error) {
      this.all = [];
      this.error = failureText(error);
      return;
    }
    for (const tab of this.#tabs) {
      const id = tab.id.slice(PREFIX.length);
      const stored = this.all.find((note) => note.id === id);
      if (tab.error !== undefined ? stored : stored?.updated !== this.#open.get(id)?.updated) void this.#lookAgain(tab);
    }
  }

  async create(): Promise<void> {
    const asked = performance.now();
    // The one that was asked for is on its way, perhaps behind the question for the keyring's password.
    if (this.coming && !this.coming.note) return;
    void this.#keepTyped();
    this.coming = { typed: '' };
    const { coming } = this;
    let note: Note;
    try {
      note = await tarvik.notes.create(NEW_NOTE);
    } catch (error) {
      this.coming = null;
      this.notice.refuse(failureText(error));
      return;
    }
    coming.note = note;
    this.#list(note);
    const item = { kind: 'file' as const, id: PREFIX + note.id };
    if (this.panes.placeAside(asked, null, item)) await this.#keepTyped();
    else {
      this.documents.revealEditor();
      this.panes.showItem(null, item);
    }
    await this.documents.ensureTab(item.id);
    if (this.coming === coming && this.#tabOf(note.id)?.error !== undefined) await this.#keepTyped();
  }

  /** The editor of a new note is there: what was typed since somebody asked for it, and from now on its keyboard. */
  takeTyped(id: string): string {
    if (this.coming?.note?.id !== id) return '';
    const { typed } = this.coming;
    this.keyboard.givePane();
    this.coming = null;
    return typed;
  }

  /** Nobody waits for its editor any more: what was typed for it goes into the note itself. */
  async #keepTyped(): Promise<void> {
    if (!this.coming?.note) return;
    const { typed, note } = this.coming;
    this.coming = null;
    if (typed === '') return;
    try {
      await tarvik.notes.save(note.id, NEW_NOTE + typed, note.updated);
    } catch (error) {
      this.notice.refuse(failureText(error));
    }
    await this.refresh();
  }

  async open(id: string): Promise<void> {
    this.documents.revealEditor();
    this.panes.placeItem(null, { kind: 'file', id: PREFIX + id });
    const open = this.#tabOf(id);
    if (open?.error !== undefined) await this.#lookAgain(open);
    else await this.documents.ensureTab(PREFIX + id);
  }

  #list({ id, title, preview, created, updated }: NoteSummary): void {
    this.areKnown = true;
    this.error = null;
    this.all = [{ id, title, preview, created, updated }, ...this.all.filter((note) => note.id !== id)];
  }

  async #read(id: string): Promise<DocumentTab> {
    const noteId = id.slice(PREFIX.length);
    let error: string;
    try {
      const note = await tarvik.notes.read(noteId);
      if (note) {
        const open = this.#open.get(noteId) ?? new OpenNote(note);
        this.#open.set(noteId, open);
        await open.turns.next(() => this.#takeIn(open, note));
        return this.#tabFor(id, note.title, open);
      }
      error = 'This note was deleted.';
    } catch (reason) {
      error = failureText(reason);
    }
    const open = this.#open.get(noteId);
    // What is typed into it stands nowhere else.
    if (open?.isWaiting) return this.#tabFor(id, this.#tabOf(noteId)?.name ?? 'Note', open);
    return { ...this.#tabFor(id, 'Note'), error };
  }

  #tabFor(id: string, name: string, open?: OpenNote): DocumentTab {
    const { text: content = '', body: baseline = '', problem: unwritten } = open ?? {};
    const dirty = unwritten !== undefined;
    return { id, path: id, kind: 'note', name, language: 'markdown', content, baseline, dirty, unwritten };
  }

  /** Another window wrote or deleted it, or it could not be read before. */
  async #lookAgain(tab: DocumentTab): Promise<void> {
    const read = await this.#read(tab.id);
    if (this.documents.documentOf(tab.id) === tab) Object.assign(tab, { error: undefined }, read);
  }

  /** Somebody typed, or went back. */
  edit(id: string): void {
    const note = this.#open.get(id);
    if (!note) return;
    note.waitsSince ??= performance.now();
    const left = note.waitsSince + LONGEST_DELAY - performance.now();
    this.#saveSoon(note, Math.min(SAVE_DELAY, left));
  }

  /**
   * Writes what is typed. False: it could not be, the window says why, and it waits for the next try.
   * @param insists also a note that another window has deleted: then it is there again
   */
  async save(id: string, insists = false): Promise<boolean> {
    const note = this.#open.get(id);
    if (!note) return true;
    const problem = await this.#try(note, insists);
    if (problem !== undefined) this.notice.refuse(problem);
    return problem === undefined;
  }

  /** The same for what was not asked for: each reason is said once. */
  async #saveAgain(note: OpenNote): Promise<void> {
    const known = note.problem;
    const problem = await this.#try(note);
    if (problem !== undefined && problem !== known) this.notice.refuse(problem);
    // Else the window would go on saying why it cannot be.
    if (problem === undefined && known !== undefined) this.#sayIsSaved(note.id);
  }

  async #try(note: OpenNote, insists = false): Promise<string | undefined> {
    clearTimeout(note.timer);
    note.waitsSince = undefined;
    const problem = await note.turns.next(() => this.#save(note, insists)).catch(failureText);
    if (this.#open.get(note.id) !== note) return undefined;
    note.problem = problem;
    const tab = this.#tabOf(note.id);
    if (tab) Object.assign(tab, { dirty: problem !== undefined, unwritten: problem });
    if (problem !== undefined) this.#saveSoon(note, RETRY_DELAY);
    return problem;
  }

  #saveSoon(note: OpenNote, delay: number): void {
    clearTimeout(note.timer);
    note.timer = setTimeout(() => void this.#saveAgain(note), delay);
  }

  async #save(note: OpenNote, insists: boolean): Promise<string | undefined> {
    while (note.isWaiting) {
      const body = note.text;
      const kept = await tarvik.notes.save(note.id, body, note.updated);
      // Deleted here while it was on its way.
      if (this.#open.get(note.id) !== note) return undefined;
      if (!kept && !insists) return 'That note no longer exists, so the edit was not saved.';
      note.problem = undefined;
      if (kept && 'body' in kept) {
        await this.#takeIn(note, kept);
        continue;
      }
      const answer = kept ?? (await tarvik.notes.create(body, note.id));
      note.body = body;
      note.updated = answer.updated;
      this.#list(answer);
      const tab = this.#tabOf(note.id);
      if (tab) Object.assign(tab, { name: answer.title, baseline: body, content: body });
    }
    return undefined;
  }

  /** What another window wrote since this one read or wrote the note last. */
  async #takeIn(note: OpenNote, now: Note): Promise<void> {
    if (now.updated === note.updated) return;
    const text = note.text;
    const joined = joinChanges(note.body, text, now.body);
    if (joined === null) {
      // Of two texts for the same lines nobody but the person can choose: the other one becomes a note of its own.
      this.#list(await tarvik.notes.create(now.body));
      this.notice.refuse('Another window changed the same lines: what it wrote is a note of its own now.');
    }
    note.body = now.body;
    note.updated = now.updated;
    if (joined !== null && joined !== text) noteTexts.get(note.id)?.replace(joined);
  }

  async #saveForKey(tab: DocumentTab): Promise<void> {
    const id = tab.id.slice(PREFIX.length);
    if (await this.save(id, true)) this.#sayIsSaved(id);
  }

  #sayIsSaved(id: string): void {
    const tab = this.#tabOf(id);
    if (tab) this.notice.flash(`Saved ${tab.name}`);
  }

  /** Its tab was closed: what waits is written now. */
  async #follow({ id: tabId, dirty }: DocumentTab): Promise<void> {
    const id = tabId.slice(PREFIX.length);
    // Somebody was asked, and gave it up.
    if (dirty) return this.#forget(id);
    if ((await this.save(id)) || this.sections.heldAnywhere(tabId)) return;
    // Behind the tab in front: whoever types there goes on typing there.
    this.sections.placeInSection(this.sections.activeRoot, { kind: 'file', id: tabId }, true);
    await this.documents.ensureTab(tabId);
  }

  async delete(id: string): Promise<void> {
    const note = this.#open.get(id);
    clearTimeout(note?.timer);
    try {
      await tarvik.notes.remove(id);
    } catch (error) {
      this.notice.refuse(failureText(error));
      if (note) this.edit(id);
      return;
    }
    this.#forget(id);
    this.all = this.all.filter((other) => other.id !== id);
    this.sections.removeEverywhere(PREFIX + id);
    this.sections.persistLayout();
    const tab = this.#tabOf(id);
    if (tab) this.documents.forget(tab);
  }

  #forget(id: string): void {
    clearTimeout(this.#open.get(id)?.timer);
    this.#open.delete(id);
    noteTexts.get(id)?.close();
  }

  // Before the window goes

  get areWaiting(): boolean {
    return Boolean(this.coming?.note && this.coming.typed) || [...this.#open.values()].some((note) => note.isWaiting);
  }

  async settle(): Promise<void> {
    await this.#keepTyped();
    await Promise.all([...this.#open.values()].map((note) => note.isWaiting && this.save(note.id)));
  }

  saveAtOnce(): void {
    void this.#keepTyped();
    for (const note of this.#open.values()) {
      if (note.isWaiting) void tarvik.notes.save(note.id, note.text, note.updated).catch(() => {});
    }
  }
}
