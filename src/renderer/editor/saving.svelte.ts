/**
 * What is typed, on its way to disk, and what others write, on its way to the editor. A document's text lives in
 * the editor; its record follows when typing pauses, and the file a moment later. A text that is neither on disk nor
 * in a record that somebody can open is lost, so nothing here lets go of one before the other has it.
 */
import { type FilePlace, movedPlace, type Saved } from '../../shared/files.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { UNREAD } from '../components/slid-under.ts';
import { answered } from '../failure.ts';
import { nameOf } from '../files/paths.ts';
import { unsavedCloseQuestion } from '../frame/close-questions.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import { hasItem, removeItemEverywhere, renameItem } from '../panes/layout-tree.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { NO_ROOT } from '../panes/stored-layout.ts';
import { AUTO_SAVE_KEY, readStoredAutoSave } from '../settings/stored-settings.ts';
import type { Concerned, Folder } from '../state/folder.svelte.ts';
import { isSending, notKept, stored } from '../state/keeper.ts';
import { writeFlag } from '../state/storage.ts';
import { inside, movedPath } from '../../shared/paths.ts';
import type { Edit } from '../../shared/typed-text.ts';
import type { Ends } from '../../shared/wire.ts';
import { isAside } from '../worktrees/displaced.ts';
import { deepest, type Worktrees } from '../worktrees/worktrees.svelte.ts';
import type { Documents } from './documents.svelte.ts';
import { type DocumentTab, isMissing } from './documents.ts';
import { FileOnDisk, isUnsaved, standingText } from './file-on-disk.ts';
import { type OpenText, openTexts } from './open-texts.ts';

/** How long typing pauses before its text is copied out of the editor, and before the file is written. */
const MIRROR_DELAY = 300;

const AUTO_SAVE_DELAY = 1_000;
/** What could not be written is tried again after this time: a disk is full for a moment. */
const RETRY_DELAY = 5_000;

/** So long after a letter what is typed is kept, also while one types on. */
const KEEP_DELAY = 500;

/** A burst of writes costs one look at the repository. */
const GIT_REFRESH_DELAY = 700;

/** Texts that are kept in no file, on their way to where they are. */
export interface OtherTexts {
  readonly areWaiting: boolean;
  /** Done when all that can be is there. */
  settle(): Promise<void>;
  /** Sends them in one go: the page may be gone before the first answer comes. */
  saveAtOnce(): void;
}

export class Saving {
  /** Subjects with texts of their own add theirs: the window does not go before they have arrived. Git waits for none. */
  readonly others: OtherTexts[] = [];
  autoSave = $state(readStoredAutoSave());

  readonly dirtyCount = $derived.by(() => this.documents.tabs.filter((tab) => tab.dirty).length);
  /** What is typed and cannot be written, for as long as that is so. */
  readonly unwritten = $derived.by(() => this.documents.tabs.filter((tab) => tab.unwritten !== undefined));

  readonly #mirrorTimers: Timers = new Map();
  readonly #saveTimers: Timers = new Map();
  readonly #keepTimers: Timers = new Map();
  #gitTimer: ReturnType<typeof setTimeout> | null = null;
  /** By record, not by path: a file that was closed and opened again has a new one. */
  readonly #files = new Map<DocumentTab, FileOnDisk>();
  /** Where the save key has said that a file leads now, and when. */
  #named: { tab: DocumentTab; place: string | undefined; at: number } | null = null;
  /** The checkouts in which the hooks of a commit run. */
  readonly #hooksRunIn = new Set<{ root: string }>();
  /** To be saved once they are done. */
  readonly #afterHooks = new Set<DocumentTab>();
  /** The developer lets go of what could not be saved. */
  #givenUp = false;
  /** What the editor reports now was not typed. */
  #showing = false;

  constructor(
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private git: Git,
    private worktrees: Worktrees,
    private documents: Documents,
  ) {
    notKept.add((why) => notice.refuse(`What is being written would be gone if Tarvik ended now: ${why}`));
    folder.willChange.add((concerned) => this.#saveForChange(concerned));
    folder.unsaved.add(() => this.#unsavedHere().map(({ path }) => path));
    documents.tookUp.add((tab) => {
      this.notice.flash(`What was typed in ${tab.name} is back`);
      this.#saveSoon(tab.id);
    });
    worktrees.displaced.add(({ from, to, isGone }) => {
      // The hooks run on in a folder that somebody renames.
      if (!isGone) for (const checkout of this.#hooksRunIn) checkout.root = movedPath(checkout.root, from, to);
      if (!isGone) void this.followMove(from, to);
      // What is on screen stays there until the window leaves.
      else if (!inside(sections.activeRoot, from)) this.bringUnsaved(from, to);
    });
    worktrees.replaced.add((folder, left) => {
      // What was typed in the removed one is in no file, and not for the one that stands there now.
      for (const tab of this.#documentsIn(folder)) if (!isUnsaved(tab)) this.#drop(tab.id);
      void this.followMove(folder, left);
    });
    // All of them: a link leads to a file that has another path, and one stamp costs next to nothing.
    folder.changed.add(() => this.reloadOpenFiles(null));
    git.refreshed.add(({ root, vcsStatus, readingTook }) => {
      const asOf = Date.now() - readingTook;
      for (const [{ path }, file] of this.#files) if (root !== null) file.noteGit(root, vcsStatus.has(path), asOf);
    });
    sections.owners.set('file', {
      label: (id) => documents.labelOf(id),
      open: (id) => {
        documents.rememberFile(id);
        void documents.ensureTab(id);
      },
      question: (ids) => {
        const lost = this.lostWith(ids);
        return lost.length > 0 ? this.#closeQuestion(lost) : null;
      },
      release: (id) => this.releaseTab(id),
    });
  }

  /**
   * Runs what runs hooks in a checkout. They may hide what is not staged, and put it back as they have found it, also over
   * what was saved meanwhile: until they are done nothing is written there, and what they hide stays in the editor.
   */
  async withHooks<T>(root: string, action: () => Promise<T>): Promise<T> {
    const checkout = { root };
    this.#hooksRunIn.add(checkout);
    try {
      return await action();
    } finally {
      this.#hooksRunIn.delete(checkout);
      void this.#saveAfterHooks();
    }
  }

  #isHeldBack(path: string): boolean {
    const { rows } = this.worktrees;
    // Other worktrees may stand in a folder of this one.
    const isOf = (root: string) => inside(path, root) && deepest(rows, path)?.path === deepest(rows, root)?.path;
    return [...this.#hooksRunIn].some(({ root }) => isOf(root));
  }

  async #saveAfterHooks(): Promise<void> {
    await this.reloadOpenFiles(null);
    const due = [...this.#afterHooks].filter((tab) => this.documents.documentOf(tab.id) === tab);
    this.#afterHooks.clear();
    for (const tab of due) {
      this.flushBuffer(tab.id);
      // Nobody has a pane for it any more.
      if (!this.#isHeld(tab.id)) this.releaseTab(tab.id, true);
      else if (isUnsaved(tab) && !tab.standing) await this.#saveEach([tab]);
    }
  }

  /** Writes a whole file that is not open. */
  async saveUnopened(path: string, content: string): Promise<boolean> {
    // Git keeps links as such: a file of its own is none.
    const saved = await answered(() => tarvik.saveFile(path, content, undefined, { path, top: null }));
    if (saved.ok) this.scheduleGitRefresh();
    else this.notice.refuse(saved.error || 'Could not save that file.');
    return saved.ok;
  }

  /** Whether something would be lost if the page went away now. */
  get hasUnsaved(): boolean {
    const writes = [...this.#files.values()].some((file) => file.saving > 0);
    const others = this.others.some((texts) => texts.areWaiting);
    const isNowhere = this.documents.tabs.some((tab) => tab.dirty && !tab.isKept);
    return isNowhere || this.#keepTimers.size > 0 || isSending() || writes || others;
  }

  /** Whoever types into a diff changes the file behind it. */
  isDirty({ file, dirty }: DocumentTab): boolean {
    return file === undefined ? dirty : (this.documents.documentOf(file)?.dirty ?? false);
  }

  // From the editor to the record

  /** Runs for every change of a text in the editor, so it copies nothing. */
  noteEdit(id: string, edits?: readonly Edit[]): void {
    const tab = this.documents.documentOf(id);
    if (!tab) return;
    this.#fileOf(tab).kept.note(edits);
    if (this.#showing) return;
    tab.dirty = true;
    restart(this.#mirrorTimers, id, MIRROR_DELAY, () => this.flushBuffer(id));
    this.#keepSoon(tab);
    this.#saveSoon(id);
  }

  /** Undo went as far as what others wrote, or redo came back from there: on disk it stays until the save key. */
  noteUndo(id: string, isTheirsUndone: boolean): void {
    const tab = this.documents.documentOf(id);
    if (!tab || (tab.standing && tab.standing !== 'undone')) return;
    if (isTheirsUndone && !tab.standing) this.notice.refuse(standingText('undone', [tab.name]));
    tab.standing = isTheirsUndone ? 'undone' : undefined;
    this.#keepSoon(tab);
  }

  #saveSoon(id: string, delay = AUTO_SAVE_DELAY): void {
    if (this.autoSave) restart(this.#saveTimers, id, delay, () => void this.autoSaveFile(id));
  }

  /** Brings a record up to date with what is typed. */
  flushBuffer(id: string): void {
    if (!stop(this.#mirrorTimers, id)) return;
    const tab = this.documents.documentOf(id);
    const text = openTexts.get(id)?.read();
    if (!tab || text === undefined) return;
    tab.content = text;
    tab.dirty = text !== tab.baseline || tab.standing === 'conflict';
    if (!tab.dirty && tab.standing === 'undone') tab.standing = undefined;
    // Nobody has tried to write what stands there now, and without autosave nobody will.
    if (!this.autoSave) tab.unwritten = undefined;
    this.#keep(tab);
  }

  /** The page may end at any moment, and takes along what is neither on disk nor on its way there. */
  #keep(tab: DocumentTab): void {
    if (tab.kind !== 'file' || tab.error !== undefined) return;
    if (!tab.dirty) tab.unwritten = undefined;
    if (tab.dirty) this.#keepSoon(tab);
    else if (tab.isKept) this.#fileOf(tab).kept.drop();
  }

  #keepSoon({ id }: DocumentTab): void {
    if (this.#keepTimers.has(id)) return;
    restart(this.#keepTimers, id, KEEP_DELAY, () => {
      this.#keepTimers.delete(id);
      const tab = this.documents.documentOf(id);
      if (tab && isUnsaved(tab)) this.#fileOf(tab).kept.keep();
    });
  }

  flushBuffers(): void {
    for (const id of this.#mirrorTimers.keys()) this.flushBuffer(id);
  }

  // From the record to the disk

  #fileOf(tab: DocumentTab): FileOnDisk {
    const file =
      this.#files.get(tab) ??
      new FileOnDisk(tab, {
        flush: () => this.flushBuffer(tab.id),
        show: (text) => this.#showIn(tab, (open) => open.replace(text)),
        append: (text, behind) => this.#showIn(tab, (open) => open.append(text, behind)) ?? true,
        isFromGit: (saved) => this.folder.here.git.isFromGit(tab.path, saved).catch(() => false),
        follow: (record) => this.worktrees.findMoved(tab.path, record),
      });
    this.#files.set(tab, file);
    return file;
  }

  /** Changes what the editor has of a document, if it has it. */
  #showIn<T>(tab: DocumentTab, change: (text: OpenText) => T): T | undefined {
    const text = this.documents.documentOf(tab.id) === tab ? openTexts.get(tab.id) : undefined;
    return text && this.show(() => change(text));
  }

  /** Runs a change of a text in the editor that nobody has typed. */
  show<T>(change: () => T): T {
    this.#showing = true;
    try {
      return change();
    } finally {
      this.#showing = false;
    }
  }

  /** Writes what is typed into a file, after the writes before, and not while the hooks of a commit run. */
  async #write(tab: DocumentTab, insists = false, there?: FilePlace): Promise<Saved | Outcome> {
    stop(this.#saveTimers, tab.id);
    if ((isUnsaved(tab) || tab.standing) && this.#isHeldBack(tab.path)) {
      this.#afterHooks.add(tab);
      this.#keep(tab);
      return { ok: false, error: `A commit is running. ${tab.name} is saved when it is done.` };
    }
    this.#afterHooks.delete(tab);
    const outcome = await this.#fileOf(tab).save(insists, there);
    if (outcome.ok) openTexts.get(tab.id)?.saved?.();
    const isTried = !tab.standing || (insists && isMissing(tab));
    const isRefused = !outcome.ok && !('changed' in outcome) && isTried;
    tab.unwritten = isRefused ? outcome.error || `${tab.name} could not be saved.` : undefined;
    if (isRefused) this.#saveSoon(tab.id, RETRY_DELAY);
    this.#keep(tab);
    return outcome;
  }

  async autoSaveFile(id: string): Promise<void> {
    stop(this.#saveTimers, id);
    this.flushBuffer(id);
    const tab = this.documents.documentOf(id);
    if (!this.autoSave || !tab || !isUnsaved(tab) || tab.standing) return;
    const known = tab.unwritten;
    const outcome = await this.#write(tab);
    if (outcome.ok) {
      // Else the window would go on saying why it cannot be.
      if (known !== undefined) this.notice.flash(`Saved ${tab.name}`);
      return this.scheduleGitRefresh();
    }
    if ('changed' in outcome) return this.#saveSoon(id);
    // Said once; the file's tab and the status bar go on saying it.
    if (tab.standing || tab.unwritten !== known) this.notice.refuse(tab.unwritten ?? outcome.error);
  }

  /** Writes at once what would be written in a moment: somebody is about to read the files. */
  async autoSaveAll(): Promise<void> {
    this.flushBuffers();
    const due = this.documents.tabs.filter((tab) => isUnsaved(tab) && this.#savesItself(tab));
    await Promise.all(due.map(({ id }) => this.autoSaveFile(id)));
  }

  /** What others changed or deleted is written only when somebody says so, and what cannot be written not at all. */
  #savesItself(tab: DocumentTab): boolean {
    return this.autoSave && !tab.standing && tab.unwritten === undefined;
  }

  /** Writes every changed file; done when all that can be is on disk. The window asks for it before it closes. */
  async saveAll(): Promise<void> {
    this.flushBuffers();
    await this.#saveEach(this.documents.tabs.filter((tab) => isUnsaved(tab) && !tab.standing));
  }

  /** `meant`: the one that is also written over what others changed or deleted, if that was said before. */
  async #saveEach(tabs: DocumentTab[], meant?: DocumentTab): Promise<void> {
    for (const tab of tabs) {
      const isMeant = tab === meant;
      const there = isMeant ? this.#agreedPlace(tab) : undefined;
      const outcome = await this.#write(tab, isMeant && tab.standing !== undefined, there);
      const isToName = isMeant && tab.standing === 'elsewhere' && tab.leadsTo?.path !== there?.path;
      if (isToName) this.#namePlace(tab);
      else if (this.#afterHooks.has(tab)) this.notice.flash('A commit is running. This is saved when it is done.');
      else if (!outcome.ok) this.notice.refuse(outcome.error || 'Could not save.');
    }
    if (tabs.length > 0) void this.git.here.refresh();
  }

  #namePlace(tab: DocumentTab): void {
    const place = tab.leadsTo?.path;
    this.#named = { tab, place, at: performance.now() };
    this.notice.refuse(`Save once more to write to ${place}: ${tab.name} leads there now.`);
  }

  /** What is pressed before one can have read where that is still means the file that was opened. */
  #agreedPlace(tab: DocumentTab): FilePlace | undefined {
    const { standing, leadsTo } = tab;
    const isNamed = standing === 'elsewhere' && this.#named?.tab === tab && this.#named.place === leadsTo?.path;
    return isNamed && performance.now() - this.#named!.at > UNREAD ? leadsTo : undefined;
  }

  /** Saves one file over whatever others made of it: somebody has read that they did, and says so. */
  async saveOver(tab: DocumentTab): Promise<void> {
    this.flushBuffer(tab.id);
    await this.#saveEach([tab], tab);
  }

  /** Sends every changed text on its way in one go: the page may be gone before the first answer comes. */
  saveAtOnce(): void {
    for (const tab of this.documents.tabs.filter(isUnsaved)) {
      if (this.#isHeldBack(tab.path)) this.#fileOf(tab).kept.keep();
      else this.#fileOf(tab).saveAtOnce();
    }
    for (const texts of this.others) texts.saveAtOnce();
  }

  /** Asked before the last place closes that holds what was typed. A conflict that git left is settled elsewhere. */
  #closeQuestion(lost: DocumentTab[]) {
    const save = async () => {
      for (const tab of lost) {
        const saveIt = this.documents.kindOf(tab.id)?.save;
        await (saveIt ? saveIt(tab) : this.saveOver(tab));
        if (tab.dirty || tab.standing) return false;
      }
      return true;
    };
    const question = unsavedCloseQuestion(lost.map(({ name }) => name));
    const isSaved = ({ kind }: DocumentTab) => kind === 'file' || kind === 'note';
    return { question, agents: [], ...(lost.every(isSaved) && { save }) };
  }

  /** Git is about to write the files that are open here. */
  async #saveForChange(concerned: Concerned): Promise<Outcome> {
    await this.saveAll();
    // Git reads what stands on disk now.
    for (const file of this.#files.values()) file.forgetPast();
    const left = this.#unsavedHere().filter(({ path }) => concerned(path));
    const names = left.map(({ name }) => name).join(', ');
    return left.length === 0 ? { ok: true } : { ok: false, error: `Not saved yet: ${names}` };
  }

  #unsavedHere(): DocumentTab[] {
    this.flushBuffers();
    return this.documents.tabs.filter((tab) => isUnsaved(tab) && this.#isHere(tab.path));
  }

  /** What git does in this checkout is no business of a file in another one. */
  #isHere(path: string): boolean {
    const root = this.git.here.status?.root ?? this.folder.workspace?.rootPath;
    return root === undefined || (inside(path, root) && this.worktrees.isOfActive(path));
  }

  /**
   * Saves everything before the window goes, and sees to it that the rest is kept for the next start. What is neither
   * saved nor kept goes only after a yes: false until then.
   */
  async prepareToLeave(ends: Ends): Promise<boolean> {
    await Promise.all([this.saveAll(), ...this.others.map((texts) => texts.settle())]);
    for (const tab of this.documents.tabs) if (isUnsaved(tab)) this.#fileOf(tab).kept.keep();
    await stored();
    const isLost = (tab: DocumentTab) => tab.dirty && !tab.isKept && this.documents.kindOf(tab.id)?.save !== undefined;
    const lost = this.documents.tabs.filter(isLost);
    if (lost.length === 0 || this.#givenUp) return true;
    const close = () => {
      this.#givenUp = true;
      for (const tab of lost) this.documents.kindOf(tab.id)?.closed?.(tab);
      if (ends === 'page') location.reload();
      else tarvik.window.close();
    };
    const keep = () => tarvik.window.stay();
    this.notice.ask({ ...this.#closeQuestion(lost), close, keep });
    return false;
  }

  /**
   * The save key: every changed file, whichever of them is in front. That one is also written over what others changed
   * or deleted meanwhile, when the developer was told of it before; the others wait for their own turn in front.
   */
  async saveActive(): Promise<void> {
    const front = this.documents.activeTab;
    if (!front) return;
    const saveIt = this.documents.kindOf(front.id)?.save;
    if (saveIt) return saveIt(front);
    this.flushBuffers();
    // Whoever types into a diff means the file behind it.
    const meant = front.file === undefined ? front : (this.documents.documentOf(front.file) ?? front);
    const changed = this.documents.tabs.filter((tab) => isUnsaved(tab) || (tab === meant && tab.standing));
    const waiting = changed.filter((tab) => tab.standing && tab !== meant);
    const saved = changed.filter((tab) => !waiting.includes(tab));
    await this.#saveEach(saved, meant);
    if (saved.some((tab) => tab.dirty || tab.standing)) return;
    if (waiting.length > 0) this.#sayStanding(waiting);
    else if (saved.length > 0)
      this.notice.flash(`Saved ${saved.length === 1 ? saved[0]!.name : `${saved.length} files`}`);
  }

  #sayStanding(tabs: DocumentTab[]): void {
    const [{ standing } = {}] = tabs;
    const alike = tabs.filter((tab) => tab.standing === standing);
    if (standing)
      this.notice.refuse(
        standingText(
          standing,
          alike.map(({ name }) => name),
        ),
      );
  }

  scheduleGitRefresh(): void {
    this.#gitTimer ??= setTimeout(() => {
      this.#gitTimer = null;
      void this.git.here.refresh();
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
  lostWith(ids: string[]): DocumentTab[] {
    const closing = ids.filter((id) => this.sections.holdersOf(id) === 1);
    const tabs = closing.map((id) => this.documents.documentOf(id)).filter((tab) => tab !== null);
    const files = tabs.flatMap(({ file }) => this.documents.documentOf(file ?? '') ?? []);
    return [...new Set([...tabs, ...files])].filter(
      (tab) => !this.#isHeld(tab.id, closing) && this.#isLostWhenClosed(tab),
    );
  }

  #isLostWhenClosed(tab: DocumentTab): boolean {
    this.flushBuffer(tab.id);
    return this.documents.kindOf(tab.id)?.save ? tab.dirty : isUnsaved(tab) && !this.#savesItself(tab);
  }

  /** Files that are edited without a tab, once for each view. */
  readonly #previewed: string[] = [];

  /** Opens a file for a view that shows it in passing, until that lets go of it. */
  async preview(path: string): Promise<DocumentTab | null> {
    this.#previewed.push(path);
    await this.documents.ensureTab(path);
    void this.reloadOpenFiles(new Set([path]));
    return this.documents.documentOf(path);
  }

  /** What was typed there is saved whatever the settings say, and gets a tab if it cannot be. */
  endPreview(path: string): void {
    this.#previewed.splice(this.#previewed.indexOf(path), 1);
    this.releaseTab(path, true);
  }

  /** Whether something shows a file, or another document edits it, that is not among those that close. */
  #isHeld(file: string, closing: string[] = []): boolean {
    const isShown = this.sections.heldAnywhere(file) && !closing.includes(file);
    const isEdited = this.documents.tabs.some((tab) => tab.file === file && !closing.includes(tab.id));
    return isShown || isEdited || this.#previewed.includes(file);
  }

  /** Lets go of a document that no pane shows any more. With autosave on, what was typed into it is written first. */
  releaseTab(id: string, saves = false): void {
    if (this.#isHeld(id)) return;
    this.flushBuffer(id);
    const tab = this.documents.documentOf(id);
    const atRiskFor = tab && !tab.dirty ? (this.#files.get(tab)?.atRiskFor ?? 0) : 0;
    if (tab && isUnsaved(tab) && (saves || this.#savesItself(tab))) void this.#saveAndRelease(tab);
    // Whoever closes a file right after its save has not stopped to care for what they typed.
    else if (atRiskFor > 0)
      setTimeout(() => this.documents.documentOf(id) === tab && this.releaseTab(id, true), atRiskFor);
    else this.#drop(id);
    if (tab) this.documents.kindOf(id)?.closed?.(tab);
    if (tab?.file !== undefined) this.releaseTab(tab.file);
  }

  async #saveAndRelease(tab: DocumentTab): Promise<void> {
    const { id, name } = tab;
    const outcome = await this.#write(tab);
    if (this.#afterHooks.has(tab)) return;
    // Somebody may have opened it again meanwhile, and typed on.
    const isGone = !this.#isHeld(id);
    if (outcome.ok) {
      if (isGone) this.releaseTab(id);
      return this.scheduleGitRefresh();
    }
    // Behind the tab in front: whoever types there goes on typing there.
    if (isGone) this.sections.placeInSection(this.sections.activeRoot, { kind: 'file', id }, true);
    // Else it could never be closed: now closing asks.
    if (!tab.standing) tab.unwritten ??= outcome.error;
    this.notice.refuse(tab.standing ? outcome.error : `${name}: ${outcome.error || 'could not be saved'}`);
  }

  /** Writes what was typed into a file, or into the files of a folder, before it moves or goes. */
  async saveWithin(path: string): Promise<Outcome> {
    for (const tab of this.#documentsIn(path)) {
      const outcome = await this.#write(tab);
      if (!outcome.ok) return outcome;
    }
    return { ok: true };
  }

  /** How many open files of a folder hold text that is not on disk. */
  unsavedWithin(path: string): number {
    this.flushBuffers();
    return this.#documentsIn(path).filter(isUnsaved).length;
  }

  /** Closes a file, or the files of a folder, in every pane and writes nothing: they have gone from the disk. */
  forgetWithin(path: string): void {
    for (const { id } of this.#documentsIn(path)) {
      this.sections.removeEverywhere(id);
      this.#drop(id);
    }
    this.sections.persistLayout();
  }

  /** What was typed in a folder that has gone is in no file: a section that can be seen shows it, to be saved elsewhere. */
  bringUnsaved(gone: string, root: string, inFront = false): void {
    const section = this.sections.byRoot.get(root);
    for (const { id } of this.#documentsIn(gone).filter(isUnsaved)) {
      // It may have come with the window before git tells of its worktree, and whoever is writing there writes on.
      if (!inFront && section && hasItem(section.tree, id)) continue;
      this.sections.removeEverywhere(id);
      this.sections.placeInSection(root, { kind: 'file', id }, !inFront);
    }
  }

  /**
   * What was kept over an end and has no tab that anybody would come to gets one: in its own checkout, or, where its
   * folder has gone or lies elsewhere by now, in the one on screen. Answers what has come.
   */
  async showKept(root: string): Promise<string[]> {
    const kept = (await tarvik.keeper.typedFiles(root).catch(() => [])).filter(
      (path) => !this.documents.documentOf(path),
    );
    const others = [...this.sections.byRoot.keys()].filter((other) => other !== root && other !== NO_ROOT);
    const [folders, checkouts] = await Promise.all([
      tarvik.fileStamps(kept.map((path) => path.slice(0, path.lastIndexOf('/')))).catch(() => []),
      tarvik.fileStamps(others).catch(() => []),
    ]);
    if (this.sections.activeRoot !== root) return [];
    // Its worktree was removed, and it has come to the project's own checkout: it is no other project's.
    const isAwaited = (path: string) =>
      others.some((other, at) => checkouts[at]?.exists && hasItem(this.sections.byRoot.get(other)!.tree, path));
    const isLost = (path: string, at: number) =>
      folders[at]?.exists === false && !folders[at].isAway && !isAwaited(path);
    const isUnshown = (path: string) => this.#isHere(path) && !this.sections.heldAnywhere(path);
    const shown = kept.filter((path, at) => isLost(path, at) || isUnshown(path));
    for (const id of shown) {
      this.sections.removeEverywhere(id);
      this.sections.placeInSection(root, { kind: 'file', id }, true);
    }
    await Promise.all(shown.map((id) => this.documents.ensureTab(id)));
    return shown;
  }

  /** A file or folder has another path now: its open documents stay where they are, under the new one. */
  async followMove(from: string, to: string): Promise<void> {
    const moves = this.#documentsIn(from).map((tab) => {
      if (tab.place) tab.place = movedPlace(tab.place, tab.id, from, to);
      return this.#moveTab(to + tab.id.slice(from.length), tab);
    });
    // Also what was typed into files that nobody has opened since the last start.
    void tarvik.keeper.moved(from, to).catch(() => {});
    await Promise.all(moves);
    this.sections.persistLayout();
    // Where it was, it may have been seen to be gone before anybody knew that it had moved.
    await this.reloadOpenFiles(new Set(this.#documentsIn(to).map(({ id }) => id)));
  }

  async #moveTab(moved: string, tab: DocumentTab): Promise<void> {
    const { id, kind } = tab;
    for (const one of [id, moved]) this.flushBuffer(one);
    const there = this.documents.documentOf(moved);
    if (there && isUnsaved(there)) return this.#meet(there, tab);
    this.#showAt(moved, id);
    if (there) this.#drop(moved);
    if (kind !== 'file' || tab.error !== undefined) {
      this.#drop(id);
      return isAside(moved) ? undefined : this.documents.ensureTab(moved);
    }
    if (stop(this.#saveTimers, id)) this.#saveSoon(moved);
    Object.assign(tab, { id: moved, path: moved, name: nameOf(moved) });
    this.#keep(tab);
    openTexts.get(id)?.moveTo(moved, tab.language);
    // The new name may be that of another language.
    const { languageId } = await tarvik.readFile(moved).catch(() => ({ languageId: tab.language }));
    if (languageId === tab.language || tab.id !== moved) return;
    tab.language = languageId;
    openTexts.get(moved)?.moveTo(moved, languageId);
  }

  /** What was typed in the place of a moved file, which others had deleted, is in none: it stays, beside what came. */
  async #meet(there: DocumentTab, moved: DocumentTab): Promise<void> {
    const { id } = moved;
    if (isUnsaved(moved)) {
      const saved = await answered(() =>
        tarvik.saveFile(there.path, moved.content, moved.stamp?.hash, there.place && { ...there.place }),
      );
      // Its own tab still has that text.
      if (!saved.ok) return this.notice.refuse(saved.error);
    }
    this.#showAt(there.id, id);
    this.#drop(id);
    await this.reloadOpenFiles(new Set([there.id]));
  }

  /** Wherever a document is shown, another one takes its place. */
  #showAt(moved: string, id: string): void {
    for (const [root, { tree }] of this.sections.byRoot) {
      if (!hasItem(tree, id)) continue;
      this.sections.amend(root, { tree: renameItem(removeItemEverywhere(tree, moved), id, moved) });
    }
  }

  #documentsIn(path: string): DocumentTab[] {
    return this.documents.tabs.filter((tab) => inside(tab.id, path));
  }

  #drop(id: string): void {
    stop(this.#mirrorTimers, id);
    stop(this.#saveTimers, id);
    stop(this.#keepTimers, id);
    const gone = this.documents.documentOf(id);
    if (gone) {
      if (gone.kind === 'file') this.#fileOf(gone).kept.drop();
      this.#files.delete(gone);
      this.documents.forget(gone);
    }
    openTexts.get(id)?.close();
  }

  // From the disk to the editor

  /** Its address changes with its version, and the picture is fetched anew. */
  async #followPicture(tab: DocumentTab): Promise<void> {
    const { media } = await tarvik.readFile(tab.path).catch(() => ({ media: undefined }));
    if (media && tab.media && media.version !== tab.media.version) tab.media = media;
  }

  /** What nobody sees and nobody has typed into is read once it is shown, however often it changes until then. */
  #canWait(tab: DocumentTab): boolean {
    if (tab.dirty || tab.standing || tab.error !== undefined || this.#previewed.includes(tab.id)) return false;
    if (this.#files.get(tab)?.atRiskFor) return false;
    const fronts = this.sections.paneGroups.map(({ activeId }) => activeId);
    return !fronts.some((front) => front === tab.id || this.documents.documentOf(front)?.file === tab.id);
  }

  /** Compares open files with the disk, all of them for null, and takes in what others wrote. */
  async reloadOpenFiles(ids: Set<string> | null): Promise<void> {
    const concerned = this.documents.tabs.filter(
      (tab) => (ids === null || ids.has(tab.id)) && !this.#isHeldBack(tab.path),
    );
    for (const tab of concerned) if (tab.media) void this.#followPicture(tab);
    const open = concerned.filter((tab) => tab.kind === 'file');
    if (open.length === 0) return;
    const stamps = await tarvik.fileStamps(open.map((tab) => tab.path)).catch(() => []);
    const isOpen = (tab: DocumentTab) => this.documents.documentOf(tab.id) === tab;
    const isDue = (tab: DocumentTab, isThere: boolean) => isOpen(tab) && !(isThere && this.#canWait(tab));
    const conflicts = await Promise.all(
      stamps.map((stamp, at) => isDue(open[at]!, stamp.exists) && this.#fileOf(open[at]!).look(stamp)),
    );
    for (const tab of open) if (isOpen(tab)) this.#keep(tab);
    // What both wrote stands together only here.
    for (const tab of open) if (isOpen(tab) && isUnsaved(tab) && !this.#saveTimers.has(tab.id)) this.#saveSoon(tab.id);
    const names = open.filter((tab, at) => conflicts[at] && isOpen(tab)).map((tab) => tab.name);
    if (names.length > 0) this.notice.refuse(standingText('conflict', names));
  }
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
