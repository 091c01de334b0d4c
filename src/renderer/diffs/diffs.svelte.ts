/** Changes as documents: text and picture diffs, and files in conflict. */
import type { BlameLine, GitChange } from '../../shared/git.ts';
import type { ConflictDocument, DiffDocument } from '../../shared/diffs.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { OtherTexts, Saving } from '../editor/saving.svelte.ts';
import type { DocumentTab } from '../editor/documents.ts';
import { answered } from '../failure.ts';
import { nameOf } from '../files/paths.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { sortChanges } from '../git/change-tree.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Reports } from '../git/reports.svelte.ts';
import { findItem } from '../panes/layout-tree.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import type { Tabs } from '../panes/tabs.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { placesFrom, stored } from '../state/keeper.ts';
import type { Worktrees } from '../worktrees/worktrees.svelte.ts';
import type { Place } from '../../shared/keeper.ts';
import { readJson, readText, removeText, writeText } from '../state/storage.ts';
import { changeLabel, diffTabId, mediaDiffId, mergeTabId, parseChangeId } from './change-ids.ts';

const INLINE_KEY = 'tarvik.diff.inline';
/** Nobody has read a warning sooner. */
const READING_MS = 1_500;
const MARKER = /<{7}|>{7}/;

export class Diffs implements OtherTexts {
  /** One column for every diff, instead of two sides. */
  inline = $state(readText(INLINE_KEY) === 'yes');

  constructor(
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private panes: Panes,
    private tabs: Tabs,
    private reports: Reports,
    private git: Git,
    worktrees: Worktrees,
    private documents: Documents,
    saving: Saving,
  ) {
    saving.others.push(this);
    documents.kinds.push(
      { prefix: 'diff:', label: changeLabel, perCheckout: true, read: (id) => this.#readDiff(id) },
      { prefix: 'media-diff:', label: changeLabel, perCheckout: true, read: (id) => this.#readMediaDiff(id) },
      {
        prefix: 'merge:',
        label: changeLabel,
        perCheckout: true,
        read: (id) => this.#readMerge(id),
        save: (tab) => this.markResolved(tab),
        closed: (tab) => this.#forgetMerge(tab),
      },
    );
    git.refreshed.add((checkout) => {
      if (checkout !== git.here) return;
      void this.#followMerges();
      void this.#followPictures();
    });
    worktrees.displaced.add(({ from, to, isGone }) => isGone || this.#moveRoot(from, to));
    worktrees.replaced.add((folder, left) => this.#moveRoot(folder, left));
  }

  /** Their checkout stands in another folder now, and what was chosen in its merges goes along. */
  #moveRoot(from: string, to: string): void {
    this.documents.moveRoot(from, to);
    const beginning = keptAt(from, '');
    for (const place of placesFrom(beginning)) {
      writeText(keptAt(to, place.slice(beginning.length)), readText(place)!);
      removeText(place);
    }
  }

  setInline(inline: boolean): void {
    this.inline = inline;
    writeText(INLINE_KEY, inline ? 'yes' : 'no');
  }

  /** The file on disk that a working diff edits; other diffs show what is no file. */
  #fileOf(id: string): string | null {
    const root = this.git.here.status?.root;
    return root && id.startsWith('diff:work:') ? `${root}/${parseChangeId(id)!.path}` : null;
  }

  /** Where a document's file lies: changes are named as git does, from the checkout on. */
  placeOf({ path }: DocumentTab): string {
    const root = this.git.here.status?.root ?? this.folder.workspace?.rootPath;
    return path.startsWith('/') || root === undefined ? path : `${root}/${path}`;
  }

  // Opening

  async openDiff(path: string, staged: boolean): Promise<void> {
    this.panes.leaveChat();
    await this.#openChange(staged ? 'staged' : 'work', path);
  }

  openCommitDiff(hash: string, path: string): Promise<void> {
    return this.#openChange(hash, path);
  }

  openMerge(path: string): Promise<void> {
    return this.#open([mergeTabId(path)], 'Could not load that conflict.');
  }

  /** A changed picture is shown as one, never as text. */
  #openChange(source: string, path: string): Promise<void> {
    return this.#open([mediaDiffId(source, path), diffTabId(source, path)], 'Could not load that diff.');
  }

  /** Brings the first of these documents to the front that is open already or can be built. */
  async #open(ids: string[], failure: string): Promise<void> {
    this.documents.revealEditor();
    const { here } = this.folder;
    const open = ids.find((id) => findItem(this.sections.layout, id).length > 0 && this.documents.documentOf(id));
    if (open !== undefined) {
      this.panes.activeTabId = open;
      return;
    }
    const asked = performance.now();
    for (const id of ids) {
      const tab = await this.documents.build(id);
      // The window has moved on, and nobody waits for this any more.
      if (here !== this.folder.here) return;
      if (!tab) continue;
      if (!this.panes.placeAside(asked, null, { kind: 'file', id })) this.panes.activeTabId = id;
      return;
    }
    this.notice.refuse(failure);
  }

  async jumpToSource(path: string, line?: number, column = 1): Promise<void> {
    const root = this.git.here.status?.root ?? this.folder.workspace?.rootPath;
    if (root) await this.documents.openFile(`${root}/${path}`, line === undefined ? undefined : { line, column });
  }

  /** Goes on from a file's last change to the next changed file, in the commit window's order; false at either end. */
  async stepFile(id: string, direction: 1 | -1): Promise<boolean> {
    // A key held down does not ask again and again for the file that is on its way.
    if (this.#stepping) return true;
    this.#stepping = true;
    try {
      return await this.#stepFile(id, direction);
    } finally {
      this.#stepping = false;
    }
  }

  #stepping = false;

  async #stepFile(id: string, direction: 1 | -1): Promise<boolean> {
    const here = parseChangeId(id);
    const { status } = this.git.here;
    if (!here || !status || !['work', 'staged'].includes(here.source)) return false;
    const isNew = (change: GitChange) => change.status === 'untracked';
    const listed = (changes: GitChange[], source: string) => changes.map(({ path }) => ({ path, source }));
    const staged = listed(status.staged, 'staged');
    const changed = listed(
      status.unstaged.filter((change) => !isNew(change)),
      'work',
    );
    const added = listed(status.unstaged.filter(isNew), 'work');
    const isHere = ({ path, source }: { path: string; source: string }) => path === here.path && source === here.source;
    if (![...staged, ...changed, ...added].some(isHere)) {
      // Its last change has just been staged or reverted: one goes on from where it stood.
      const wasAdded = status.staged.some(({ path, status }) => path === here.path && status === 'added');
      (here.source === 'staged' ? staged : wasAdded ? added : changed).push(here);
    }
    const files = [...sortChanges(staged), ...sortChanges(changed), ...sortChanges(added)];
    const next = files[files.findIndex(isHere) + direction];
    if (!next) return false;

    const ids = [mediaDiffId(next.source, next.path), diffTabId(next.source, next.path)];
    const open = ids.find((one) => findItem(this.sections.layout, one).length > 0 && this.documents.documentOf(one));
    const diffLanding = direction === 1 ? 'first' : 'last';
    if (open !== undefined) {
      this.documents.documentOf(open)!.diffLanding = diffLanding;
      this.panes.activeTabId = open;
      return true;
    }
    const requests = this.folder.here;
    for (const nextId of ids) {
      const tab = await this.documents.build(nextId);
      if (requests !== this.folder.here) return true;
      if (!tab) continue;
      tab.diffLanding = diffLanding;
      this.#replaceTab(id, nextId);
      return true;
    }
    return false;
  }

  /** A review of twenty files is one tab that moves, not twenty tabs. */
  #replaceTab(id: string, next: string): void {
    const holders = findItem(this.sections.layout, id).map(({ group }) => group);
    const pane = holders.find((group) => group.id === this.sections.focusedGroupId) ?? holders[0];
    if (!pane) {
      this.panes.activeTabId = next;
      return;
    }
    const index = pane.items.findIndex((item) => item.id === id);
    this.panes.placeItem(pane.id, { kind: 'file', id: next }, index + 1);
    // What was typed there and nobody saves would go with its last tab.
    if (!this.sections.owners.get('file')?.question?.([id])) this.tabs.closeItem(pane.id, id);
  }

  /** Builds the open diffs of a file anew: its changes may have been staged or committed since. */
  async refreshTabs(path: string): Promise<void> {
    const ids = [diffTabId('work', path), diffTabId('staged', path)];
    for (const id of ids) {
      const tab = this.documents.documentOf(id);
      const fresh = tab && (await this.folder.here.git.diff(path, id === ids[1]).catch(() => null));
      if (fresh && JSON.stringify(fresh) !== JSON.stringify(tab.diff)) tab.diff = fresh;
    }
  }

  // Who wrote each line of both sides

  async blameSides(diff: DiffDocument, source: string, typed: string): Promise<[BlameLine[], BlameLine[]]> {
    const { git } = this.folder.here;
    const blame = (revision: string | null, contents: string | null) => git.blameText(diff.path, revision, contents);
    if (source === 'work') {
      const isNew = diff.originalLabel === 'Untracked';
      return Promise.all([isNew ? [] : blame(null, diff.original), blame(null, typed)]);
    }
    if (source === 'staged') return Promise.all([blame('HEAD', null), blame(null, typed)]);
    return Promise.all([blame(`${source}^`, null), blame(source, null)]);
  }

  // Reading

  async #readDiff(id: string): Promise<DocumentTab | null> {
    const { source, path } = parseChangeId(id) ?? {};
    if (source === undefined || path === undefined) return null;
    const { here } = this.folder;
    const { git } = here;
    const working = source === 'work' || source === 'staged';
    const request = working ? git.diff(path, source === 'staged') : git.commitFileDiff(source, path);
    const diff = await request.catch(() => null);
    if (!diff) return null;
    // A tab that comes back with its folder may be here before git has said where the files lie.
    if (source === 'work' && this.git.here.status === null) await this.git.here.refresh();
    // The window has gone on, and a file of that name there is another one.
    if (here !== this.folder.here) return null;
    const file = this.#fileOf(id);
    if (file !== null) await this.documents.ensureTab(file);
    return {
      ...document(id, 'diff', path),
      ...text(diff.languageId, diff.modified),
      diff,
      ...(file !== null && { file }),
    };
  }

  async #readMediaDiff(id: string): Promise<DocumentTab | null> {
    const { source, path } = parseChangeId(id) ?? {};
    if (source === undefined || path === undefined) return null;
    const mediaChange = await this.folder.here.git.mediaDiff(path, source).catch(() => null);
    return mediaChange && { ...document(id, 'media', path), mediaChange };
  }

  /** A picture that is drawn over, staged or committed shows what stands on each side by now. */
  async #followPictures(): Promise<void> {
    const { here } = this.folder;
    for (const { id, mediaChange } of this.documents.tabs.filter((tab) => tab.mediaChange)) {
      const { source, path } = parseChangeId(id)!;
      const tab = this.documents.documentOf(id);
      if (!tab || !['work', 'staged'].includes(source)) continue;
      const now = await here.git.mediaDiff(path, source).catch(() => null);
      if (here !== this.folder.here) return;
      if (now && JSON.stringify(now) !== JSON.stringify(mediaChange)) tab.mediaChange = now;
    }
  }

  async #readMerge(id: string): Promise<DocumentTab | null> {
    const path = id.slice(mergeTabId('').length);
    const conflict = await this.folder.here.git.conflict(path).catch(() => null);
    const root = this.folder.workspace?.rootPath;
    const place = keptAt(root, path);
    const kept = readJson(place) as KeptMerge | null;
    // Git may be at it, and tell no more than that.
    if (!conflict) return null;
    const isAnother = !conflict.conflictKind || (kept && !isSameChoice(conflict, kept.conflict));
    if (kept && isAnother) {
      this.#putAside({ path, content: kept.content });
      removeText(place);
    }
    // Somebody has settled it since.
    if (!conflict.conflictKind) return null;
    const tab = { ...document(id, 'merge', path), ...text(conflict.languageId, conflict.merged), conflict };
    if (!kept || isAnother) return tab;
    // The file as it was then: what others wrote there since is told of before anything goes over it.
    const { merged } = kept.conflict;
    return {
      ...tab,
      conflict: { ...conflict, merged },
      content: kept.content,
      baseline: merged,
      dirty: true,
      isKept: true,
    };
  }

  // Conflicts

  /** When somebody was told that others wrote into a file in conflict. */
  #toldAt = new WeakMap<DocumentTab, number>();
  #resolving = new WeakSet<DocumentTab>();

  /**
   * Writes a merge and stages it, once nothing in it is left to decide. A double click asks once; the next file can be
   * settled while the last one is still on its way.
   */
  markResolved(tab: DocumentTab): Promise<void> {
    return this.#once(tab, () => this.#resolve(tab));
  }

  /** Settles what is no text with one side, as it is. */
  takeSide(tab: DocumentTab, side: 'ours' | 'theirs'): Promise<void> {
    const { here } = this.folder;
    const whole = $state.snapshot(tab.conflict!.whole!);
    return this.#once(tab, () => this.#settle(tab, here, () => here.git.takeSide(tab.path, side, whole)));
  }

  async #once(tab: DocumentTab, act: () => Promise<void>): Promise<void> {
    if (this.#resolving.has(tab) || performance.now() - (this.#toldAt.get(tab) ?? -Infinity) < READING_MS) return;
    this.#resolving.add(tab);
    try {
      await act();
    } finally {
      this.#resolving.delete(tab);
    }
  }

  async #resolve(tab: DocumentTab): Promise<void> {
    if (tab.conflict!.whole) return this.notice.refuse(`${nameOf(tab.path)} is no text: keep yours or take theirs.`);
    if (MARKER.test(tab.content)) return this.notice.refuse('Conflict markers remain. Resolve them before saving.');
    const { here } = this.folder;
    const { git } = here;
    const now = await git.conflict(tab.path).catch(() => null);
    const known = tab.conflict!;
    if (now && now.merged !== known.merged) {
      // Pressed again, it goes over what was just told of, once that could be read.
      tab.conflict = { ...known, merged: now.merged };
      this.#toldAt.set(tab, performance.now());
      const what = now.conflictKind ? 'has changed on disk' : 'is not in conflict any more';
      return this.notice.refuse(`${nameOf(tab.path)} ${what}. Mark it resolved again to write over it.`);
    }
    await this.#settle(tab, here, () => git.resolveConflict(tab.path, tab.content));
  }

  async #settle(tab: DocumentTab, here: Folder['here'], act: () => Promise<Outcome>): Promise<void> {
    const settled: Outcome = await answered(act);
    if (!settled.ok) {
      this.notice.refuse(settled.error);
      // What was chosen between may be another choice by now.
      return this.git.here.refresh();
    }
    tab.dirty = false;
    this.#forgetMerge(tab);
    if (here !== this.folder.here) {
      // What stands on screen now may be a conflict of the same name in another checkout.
      this.documents.forget(tab);
      return;
    }
    this.#closeEverywhere(tab.id);
    this.notice.flash(`Resolved ${nameOf(tab.path)}`);
    await this.git.here.refresh();
  }

  #closeEverywhere(id: string): void {
    for (const { group } of findItem(this.sections.layout, id)) this.tabs.closeItem(group.id, id);
  }

  editMerge(id: string, content: string): void {
    const tab = this.documents.documentOf(id);
    if (!tab) return;
    Object.assign(tab, { content, dirty: content !== tab.baseline });
    if (!tab.dirty) return this.#forgetMerge(tab);
    this.#keeping.set(tab, this.#keeping.get(tab) ?? setTimeout(() => this.#keepMerge(tab), KEEP_MS));
  }

  readonly #keeping = new Map<DocumentTab, ReturnType<typeof setTimeout>>();

  #keepMerge(tab: DocumentTab): void {
    clearTimeout(this.#keeping.get(tab));
    this.#keeping.delete(tab);
    tab.isKept = true;
    const { content, conflict } = tab;
    writeText(keptAt(tab.root, tab.path), JSON.stringify({ content, conflict } satisfies Partial<KeptMerge>));
  }

  /** It was settled, or given up. */
  #forgetMerge(tab: DocumentTab): void {
    clearTimeout(this.#keeping.get(tab));
    this.#keeping.delete(tab);
    tab.isKept = false;
    removeText(keptAt(tab.root, tab.path));
  }

  // Before the window goes

  get areWaiting(): boolean {
    return this.#keeping.size > 0;
  }

  async settle(): Promise<void> {
    this.saveAtOnce();
    await stored();
  }

  saveAtOnce(): void {
    for (const tab of this.#keeping.keys()) this.#keepMerge(tab);
    void stored();
  }

  /**
   * An agent, or git in a shell, may go on with the same files: a merge that nobody touched here shows what they wrote,
   * and goes once it is settled. What was chosen here stays for as long as it is about the same versions.
   */
  async #followMerges(): Promise<void> {
    const { here } = this.folder;
    // The same file may be in conflict in another checkout, too.
    const isHere = (tab: DocumentTab) => this.documents.documentOf(tab.id) === tab;
    const merges = () => this.documents.tabs.filter((tab) => tab.kind === 'merge' && isHere(tab));
    for (const { id, path } of merges()) {
      const conflict = await here.git.conflict(path).catch(() => null);
      if (here !== this.folder.here) return;
      const tab = merges().find((one) => one.id === id);
      if (!tab || !conflict) continue;
      // A window that has ended had begun to settle it.
      if (!tab.dirty && readText(keptAt(tab.root, path)) !== null) {
        await this.documents.build(id);
        continue;
      }
      const isAnother = conflict.conflictKind !== undefined && !isSameChoice(conflict, tab.conflict!);
      if (tab.dirty && !isAnother) continue;
      if (tab.dirty) {
        this.#putAside(tab);
        this.#forgetMerge(tab);
      }
      if (!conflict.conflictKind) this.#closeEverywhere(id);
      else if (isAnother || JSON.stringify(conflict) !== JSON.stringify(tab.conflict))
        Object.assign(tab, { conflict, content: conflict.merged, baseline: conflict.merged, dirty: false });
    }
  }

  /** Written now, it would take back what has come into the file since. */
  #putAside({ path, content }: Pick<DocumentTab, 'path' | 'content'>): void {
    const text = `${nameOf(path)} is not in conflict between these versions any more. The details are what you had made of it.`;
    this.reports.show(text, true, content);
  }
}

/** What somebody has made of a conflict so far, and the versions that it is about. */
type KeptMerge = { content: string; conflict: ConflictDocument };

/** So long after a change it is kept: that takes the whole text along, and its three versions. */
const KEEP_MS = 1_000;

const keptAt = (root: string | undefined, path: string): Place => `tarvik.merge:${root}/${path}`;

/** Whether a conflict is still between the same versions. While somebody settles it, git may answer with none. */
const isSameChoice = ({ base, ours, theirs }: ConflictDocument, known: ConflictDocument): boolean =>
  [base, ours, theirs].every((text) => !text) ||
  (base === known.base && ours === known.ours && theirs === known.theirs);

const document = (id: string, kind: DocumentTab['kind'], path: string): DocumentTab => ({
  ...{ id, kind, path, name: changeLabel(id), dirty: false },
  ...text('plaintext', ''),
});

const text = (language: string, content: string) => ({ language, content, baseline: content });
