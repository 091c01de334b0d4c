/**
 * What is typed, on its way to disk, and what others write, on its way to the editor. A document's text lives in
 * the editor; its record follows when typing pauses, and the file a moment later. A text that is neither on disk nor
 * in a record that somebody can open is lost, so nothing here lets go of one before the other has it.
 */
import type { FileStamp } from '../../shared/files.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { answered, failureText } from '../failure.ts';
import { nameOf } from '../files/paths.ts';
import { unsavedCloseQuestion } from '../frame/close-questions.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import { hasItem, removeItemEverywhere, renameItem } from '../panes/layout-tree.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { AUTO_SAVE_KEY, readStoredAutoSave } from '../settings/stored-settings.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { writeFlag } from '../state/storage.ts';
import { inside } from '../../shared/paths.ts';
import { stampTab, type Documents } from './documents.svelte.ts';
import type { DocumentTab } from './documents.ts';
import { openTexts } from './open-texts.ts';

/** How long typing pauses before its text is copied out of the editor, and before the file is written. */
const MIRROR_DELAY = 300;

const AUTO_SAVE_DELAY = 1_000;

/** A burst of writes costs one look at the repository. */
const GIT_REFRESH_DELAY = 700;

export class Saving {
  constructor(
    private notice: Notice,
    folder: Folder,
    private sections: Sections,
    private git: Git,
    private documents: Documents,
  ) {
    folder.willChange.add(() => this.#saveForChange());
    folder.changed.add(({ paths, bulk }) => this.reloadOpenFiles(bulk ? null : new Set(paths)));
    sections.owners.set('file', {
      label: (id) => documents.documentOf(id)?.name ?? (nameOf(id) || id),
      open: (id) => {
        documents.rememberFile(id);
        void documents.ensureTab(id);
      },
      question: (ids) => {
        const names = this.lostWith(ids);
        return names.length > 0 ? { question: unsavedCloseQuestion(names), agents: [] } : null;
      },
      release: (id) => this.releaseTab(id),
    });
  }

  /** Edited in the popup's preview, and not on disk yet. */
  unsavedPreview: { path: string; settle(): Promise<boolean> } | null = null;
  autoSave = $state(readStoredAutoSave());

  readonly dirtyCount = $derived.by(() => this.documents.tabs.filter((tab) => tab.dirty).length);

  readonly #mirrorTimers: Timers = new Map();
  readonly #saveTimers: Timers = new Map();
  #gitTimer: ReturnType<typeof setTimeout> | null = null;
  /** The last write asked for of each file; two at once could end in the wrong order. */
  readonly #writes = new Map<string, Promise<Outcome>>();
  readonly #turns = new Map<string, Turn>();
  /** The developer lets go of what could not be saved. */
  #givenUp = false;
  /** A write of the last save went over somebody else's. */
  #overwrote = false;

  /** Writes a file edited in the preview that no tab holds. */
  async savePreviewedFile(path: string, content: string): Promise<boolean> {
    const saved = await answered(() => tarvik.saveFile(path, content));
    if (saved.ok) this.scheduleGitRefresh();
    else this.notice.flash(saved.error || 'Could not save that file.');
    return saved.ok;
  }

  /** Whether something would be lost if the page went away now. */
  get hasUnsaved(): boolean {
    return this.dirtyCount > 0 || this.#writes.size > 0 || this.unsavedPreview !== null;
  }

  isDirty(tab: DocumentTab): boolean {
    return tab.dirty;
  }

  // From the editor to the record

  /** Runs for every change of a text in the editor, so it copies nothing. */
  noteEdit(id: string): void {
    const tab = this.documents.documentOf(id);
    if (!tab) return;
    tab.dirty = true;
    restart(this.#mirrorTimers, id, MIRROR_DELAY, () => this.flushBuffer(id));
    if (this.autoSave) restart(this.#saveTimers, id, AUTO_SAVE_DELAY, () => void this.autoSaveFile(id));
  }

  /** Brings a record up to date with what is typed. */
  flushBuffer(id: string): void {
    if (!stop(this.#mirrorTimers, id)) return;
    const tab = this.documents.documentOf(id);
    const text = openTexts.get(id)?.read();
    if (!tab || text === undefined) return;
    tab.content = text;
    tab.dirty = text !== tab.baseline;
  }

  flushBuffers(): void {
    for (const id of this.#mirrorTimers.keys()) this.flushBuffer(id);
  }

  // From the record to the disk

  /** Writes what a document holds once the writes before have ended; one that was saved meanwhile is left alone. */
  async #write(id: string): Promise<Outcome> {
    const before = this.#writes.get(id);
    const write = this.#writeAfter(before, id);
    this.#writes.set(id, write);
    const outcome = await write;
    if (this.#writes.get(id) === write) this.#writes.delete(id);
    return outcome;
  }

  async #writeAfter(before: Promise<Outcome> | undefined, id: string): Promise<Outcome> {
    await before;
    this.flushBuffer(id);
    const tab = this.documents.documentOf(id);
    if (!tab || !isUnsaved(tab)) return { ok: true };
    stop(this.#saveTimers, id);
    this.#turn(id).write += 1;
    const text = tab.content;
    const overwrites = await this.#wouldOverwrite(tab);
    const outcome = await answered(() => tarvik.saveFile(tab.path, text));
    if (!outcome.ok) return outcome;
    tab.baseline = text;
    tab.dirty = this.#mirrorTimers.has(id) || tab.content !== text;
    this.#turn(id).told = null;
    if (overwrites) {
      this.#overwrote = true;
      this.notice.flash(conflictMessage([tab.name]));
    }
    return outcome;
  }

  /** Whether the file holds a text of somebody else that the developer was not told of; the news may be on its way. */
  async #wouldOverwrite(tab: DocumentTab): Promise<boolean> {
    const [stamp] = await tarvik.fileStamps([tab.path]).catch(() => []);
    if (!stamp?.exists || !isStale(tab, stamp)) return false;
    const { content, error } = await this.#read(tab.path);
    return error === undefined && ![tab.baseline, tab.content, this.#turn(tab.id).told].includes(content);
  }

  #read(path: string): Promise<{ content: string; error?: string }> {
    return tarvik.readFile(path).catch((error) => ({ content: '', error: failureText(error) }));
  }

  async autoSaveFile(id: string): Promise<void> {
    this.flushBuffer(id);
    const tab = this.documents.documentOf(id);
    if (!this.autoSave || !tab || !isUnsaved(tab)) return;
    const outcome = await this.#write(id);
    if (outcome.ok) return this.scheduleGitRefresh();
    // A file that silently is not written is worse than no autosave. The stored preference stays for the next launch.
    this.autoSave = false;
    this.notice.flash(`Autosave off: ${outcome.error || 'the file could not be written'}`);
  }

  /** Writes every changed file; done when all that can be is on disk. The window asks for it before it closes. */
  async saveAll(): Promise<void> {
    this.flushBuffers();
    const changed = this.documents.tabs.filter(isUnsaved);
    for (const { id } of changed) {
      const outcome = await this.#write(id);
      if (!outcome.ok) this.notice.flash(outcome.error || 'Could not save.');
    }
    if (changed.length > 0) void this.git.refreshGit();
    await Promise.all([...this.#writes.values(), this.unsavedPreview?.settle()]);
  }

  /** What the last save could not write. */
  #unsavedNames(): string[] {
    const names = this.documents.tabs.filter(isUnsaved).map((tab) => tab.name);
    return this.unsavedPreview ? [...names, nameOf(this.unsavedPreview.path)] : names;
  }

  /** Git is about to write the files that are open here. */
  async #saveForChange(): Promise<Outcome> {
    await this.saveAll();
    const names = this.#unsavedNames();
    return names.length === 0 ? { ok: true } : { ok: false, error: `Not saved yet: ${names.join(', ')}` };
  }

  /** Saves everything before the window goes. What cannot be saved goes only after a yes: false until then. */
  async prepareToLeave(): Promise<boolean> {
    await this.saveAll();
    const names = this.#unsavedNames();
    if (names.length === 0 || this.#givenUp) return true;
    const close = () => {
      this.#givenUp = true;
      tarvik.window.close();
    };
    this.notice.closeQuestion = { question: unsavedCloseQuestion(names), agents: [], close };
    return false;
  }

  /** The save key: every changed file, whichever of them is in front. */
  async saveActive(): Promise<void> {
    if (!this.documents.activeTab) return;
    this.flushBuffers();
    const changed = this.documents.tabs.filter(isUnsaved);
    if (changed.length === 0) return;
    this.#overwrote = false;
    await this.saveAll();
    if (this.#overwrote || this.documents.tabs.some(isUnsaved)) return;
    this.notice.flash(`Saved ${changed.length === 1 ? changed[0]!.name : `${changed.length} files`}`);
  }

  scheduleGitRefresh(): void {
    this.#gitTimer ??= setTimeout(() => {
      this.#gitTimer = null;
      void this.git.refreshGit();
    }, GIT_REFRESH_DELAY);
  }

  setAutoSave(on: boolean): void {
    this.autoSave = on;
    writeFlag(AUTO_SAVE_KEY, on);
    if (on) void this.saveAll();
    this.notice.flash(on ? 'Autosave on' : 'Autosave off');
  }

  toggleAutoSave(): void {
    this.setAutoSave(!this.autoSave);
  }

  // Letting go

  /** The files among some tabs, each to be closed in one pane, whose changes nobody would ever save. */
  lostWith(ids: string[]): string[] {
    if (this.autoSave) return [];
    return ids.flatMap((id) => {
      this.flushBuffer(id);
      const tab = this.documents.documentOf(id);
      return tab && isUnsaved(tab) && this.sections.holdersOf(id) === 1 ? tab.name : [];
    });
  }

  /** Lets go of a document that no pane shows any more. With autosave on, what was typed into it is written first. */
  releaseTab(id: string): void {
    this.flushBuffer(id);
    const tab = this.documents.documentOf(id);
    if (tab && this.autoSave && isUnsaved(tab)) void this.#saveAndRelease(tab);
    else this.#drop(id);
  }

  async #saveAndRelease({ id, name }: DocumentTab): Promise<void> {
    const outcome = await this.#write(id);
    // Somebody may have opened it again meanwhile, and typed on.
    const isGone = !this.sections.heldAnywhere(id);
    if (outcome.ok) {
      if (isGone) this.releaseTab(id);
      return this.scheduleGitRefresh();
    }
    // Behind the tab in front: whoever types there goes on typing there.
    if (isGone) this.sections.placeInSection(this.sections.activeRoot, { kind: 'file', id }, true);
    // Else it could never be closed; without autosave closing asks.
    this.autoSave = false;
    this.notice.flash(`${name}: ${outcome.error || 'could not be saved'}`);
  }

  /** Writes what was typed into a file, or into the files of a folder, before it moves or goes. */
  async saveWithin(path: string): Promise<Outcome> {
    for (const { id } of this.#documentsIn(path)) {
      const outcome = await this.#write(id);
      if (!outcome.ok) return outcome;
    }
    return { ok: true };
  }

  /** Closes a file, or the files of a folder, in every pane and writes nothing: they have gone from the disk. */
  forgetWithin(path: string): void {
    for (const { id } of this.#documentsIn(path)) {
      this.sections.removeEverywhere(id);
      this.#drop(id);
    }
    this.sections.persistLayout();
  }

  /** A file or folder has another path now: its open documents stay where they are, under the new one. */
  async followMove(from: string, to: string): Promise<void> {
    await Promise.all(this.#documentsIn(from).map((tab) => this.#reopenAs(to + tab.id.slice(from.length), tab)));
    this.sections.persistLayout();
  }

  async #reopenAs(moved: string, tab: DocumentTab): Promise<void> {
    for (const [root, { tree }] of this.sections.sections) {
      if (!hasItem(tree, tab.id)) continue;
      this.sections.amend(root, { tree: renameItem(removeItemEverywhere(tree, moved), tab.id, moved) });
    }
    this.flushBuffer(tab.id);
    this.#drop(tab.id);
    await this.documents.ensureTab(moved);
    const now = this.documents.documentOf(moved);
    if (!now || !isUnsaved(tab)) return;
    // Typed while the file was on its way.
    now.content = tab.content;
    openTexts.get(moved)?.replace(tab.content);
    this.noteEdit(moved);
  }

  #documentsIn(path: string): DocumentTab[] {
    return this.documents.tabs.filter((tab) => inside(tab.id, path));
  }

  #drop(id: string): void {
    stop(this.#mirrorTimers, id);
    stop(this.#saveTimers, id);
    this.#turns.delete(id);
    this.documents.tabs = this.documents.tabs.filter((tab) => tab.id !== id);
    openTexts.get(id)?.close();
  }

  // From the disk to the editor

  #turn(id: string): Turn {
    const turn = this.#turns.get(id) ?? { write: 0, read: 0, told: null };
    this.#turns.set(id, turn);
    return turn;
  }

  /**
   * Compares open files with the disk, all of them for null. The text last read or written tells whether anybody
   * else wrote one: the window's own writes look as if nothing had happened.
   */
  async reloadOpenFiles(ids: Set<string> | null): Promise<void> {
    const affected = this.documents.tabs.filter((tab) => tab.kind === 'file' && (ids === null || ids.has(tab.id)));
    if (affected.length === 0) return;
    const stamps = await tarvik.fileStamps(affected.map((tab) => tab.path)).catch(() => []);
    const found = new Map(stamps.map((stamp) => [stamp.path, stamp]));
    const conflicts: string[] = [];
    await Promise.all(
      affected
        .filter((tab) => isStale(tab, found.get(tab.path)))
        .map(async ({ id }) => {
          if ((await this.#followDisk(id, found.get(id))) === 'conflict')
            conflicts.push(this.documents.documentOf(id)!.name);
        }),
    );
    if (conflicts.length > 0) this.notice.flash(conflictMessage(conflicts));
  }

  async #followDisk(id: string, stamp: FileStamp | undefined): Promise<'conflict' | void> {
    const turn = this.#turn(id);
    const read = ++turn.read;
    let write;
    let file;
    do {
      write = turn.write;
      file = await this.#read(id);
      await this.#writes.get(id);
      // A text read around a write of our own may be the one before it.
    } while (write !== turn.write);
    this.flushBuffer(id);
    const tab = this.documents.documentOf(id);
    // A later look has the newer text.
    if (!tab || read !== turn.read) return;
    const { content: text, error } = file;
    if (error === undefined && text !== tab.baseline) {
      if (tab.dirty && text !== tab.content) {
        turn.told = text;
        return 'conflict';
      }
      this.#takeText(tab, text);
    }
    if (stamp) stampTab(tab, stamp);
  }

  #takeText(tab: DocumentTab, text: string): void {
    tab.error = undefined;
    tab.content = tab.baseline = text;
    openTexts.get(tab.id)?.replace(text);
    // The editor reported this text as if it had been typed.
    stop(this.#mirrorTimers, tab.id);
    stop(this.#saveTimers, tab.id);
    tab.dirty = false;
  }
}

/** What happens between a document and its file, for answers to know what overtook them. */
type Turn = {
  /** Raised by each write, and by each look at the disk. */
  write: number;
  read: number;
  /** Somebody else's text that stands on disk against what is typed here, as the developer was told. */
  told: string | null;
};

function conflictMessage(names: string[]): string {
  const more = names.length > 3 ? ` and ${names.length - 3} more` : '';
  return `Changed on disk, and unsaved here: ${names.slice(0, 3).join(', ')}${more}`;
}

type Timers = Map<string, ReturnType<typeof setTimeout>>;

function restart(timers: Timers, id: string, delay: number, run: () => void): void {
  stop(timers, id);
  timers.set(id, setTimeout(run, delay));
}

/** Answers whether there was one to stop. */
function stop(timers: Timers, id: string): boolean {
  clearTimeout(timers.get(id));
  return timers.delete(id);
}

const isUnsaved = (tab: DocumentTab): boolean => tab.kind === 'file' && tab.dirty && tab.error === undefined;

function isStale({ stamp }: DocumentTab, now: FileStamp | undefined): boolean {
  return !now?.exists || !stamp || stamp.len !== now.len || stamp.modifiedMs !== now.modifiedMs;
}
