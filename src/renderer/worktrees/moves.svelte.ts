/**
 * The window's way from one folder to another: it stands in one at a time, and moving closes nothing. What a folder
 * held when it was left is there again on return.
 */
import type { OpenedWorkspace } from '../../shared/folder.ts';
import { inside, movedPath } from '../../shared/paths.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { Agents } from '../agents/agents.svelte.ts';
import type { Conversations } from '../agents/conversations.svelte.ts';
import type { Devices } from '../devices/devices.svelte.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import { failureText } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Branches } from '../git/branches.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import { lettersEnded } from '../keyboard/composing.ts';
import type { Asked, Keyboard } from '../keyboard/keyboard.svelte.ts';
import { allGroups, hasItem, hasSelection, type PaneGroup, pruneItems } from '../panes/layout-tree.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { NO_ROOT } from '../panes/stored-layout.ts';
import type { Folder, Target } from '../state/folder.svelte.ts';
import { bringFrom } from '../state/keeper.ts';
import { readText, removeText, writeText } from '../state/storage.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { Tree } from '../tree/tree.svelte.ts';
import type { Arrangement } from './arrangement.svelte.ts';
import type { RecentFolders } from './recent-folders.svelte.ts';
import { folderName, worktreeTitle, type ProjectEntry } from './project-list.ts';
import { deepest, type Worktrees } from './worktrees.svelte.ts';

/** The root that the window stood in last, for the next launch. */
const LAST_ROOT_KEY = 'tarvik.root.last';

const REOPEN_TRIES = 4;
/** Somebody who moves a worktree all the time is not followed for ever. */
const MOST_FOLLOWED = 20;

/** The folder that the window came to last, until that has back what it held. */
type Arrival = { root: string; restored: Promise<void> };

/** A folder that the person is in, or on the way to, as others move it. */
type Place = {
  /** Null: it is gone. */
  now: string | null;
  /** By what path its documents are known. */
  files: string;
  /** While the window is on its way there. */
  target?: Target;
};

const placeAt = (root: string): Place => ({ now: root, files: root });

export class Moves {
  /** The launch still reopens the last project: no welcome screen flashes up meanwhile. */
  reopening = $state(false);
  /** The folder that it opens now. */
  first = $state<string | null>(null);
  #arrival = $state.raw<Arrival | null>(null);
  #here: Place | null = null;
  #goal: Place | null = null;
  #isLeaving = false;
  /** Where the window stood before. */
  #cameFrom: string | null = null;

  constructor(
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private keyboard: Keyboard,
    private panes: Panes,
    private docks: Docks,
    private git: Git,
    branches: Branches,
    private arrangement: Arrangement,
    private worktrees: Worktrees,
    private documents: Documents,
    private saving: Saving,
    private terminals: Terminals,
    private agents: Agents,
    private conversations: Conversations,
    private tree: Tree,
    private devices: Devices,
    private recentFolders: RecentFolders,
  ) {
    worktrees.missed.add(() => void this.#leaveGone());
    worktrees.settled.add(() => void this.#leaveGone());
    worktrees.displaced.add(({ from, to, isGone }) => {
      if (!isGone) git.moveDraft(from, to);
      // Whoever was writing a text there goes on in it.
      if (!isGone) keyboard.followMove(from, to);
      for (const place of this.#places) {
        if (place.now === null || !inside(place.now, from)) continue;
        place.now = isGone ? null : movedPath(place.now, from, to);
        if (place.now === null) continue;
        place.files = place.now;
        if (!place.target || place.target !== folder.target) continue;
        // Its panes are on screen already, and stay there.
        place.target = { ...place.target, root: place.now, row: movedPath(place.target.row, from, to) };
        folder.setOut(place.target);
      }
    });
    worktrees.replaced.add((folder, left) => {
      git.moveDraft(folder, null);
      for (const place of this.#places) if (place.now === null) place.files = movedPath(place.files, folder, left);
    });
    branches.elsewhere.add((folder) => this.#goToWork(folder));
    agents.visited.add((folder, asked) => this.#goToWork(folder, asked));
    conversations.abandoned.add((root) => root === sections.activeRoot && this.#fill(root, null));
  }

  get #places(): Place[] {
    return [this.#here, this.#goal].filter((place) => place !== null);
  }

  // Where the window is

  get isOpening(): boolean {
    return this.reopening || this.folder.target !== null;
  }

  /** The window moves to a folder whose panes are not on screen yet. */
  get isLeaving(): boolean {
    const { target } = this.folder;
    return target !== null && this.sections.activeRoot !== target.root;
  }

  /** The window stands there, and is not on its way elsewhere. */
  standsIn(root: string): boolean {
    return this.sections.activeRoot === root && !this.isLeaving;
  }

  /** The panes on screen are those of a folder that is still being opened. */
  get isAhead(): boolean {
    const { activeRoot } = this.sections;
    return activeRoot !== NO_ROOT && activeRoot !== this.folder.workspace?.rootPath;
  }

  /** It gets back what it held: an empty pane there will have a shell or an agent in a moment. */
  isFilling(root: string): boolean {
    return this.#arrival?.root === root;
  }

  /** Settled when the folder that the window came to last has back what it held. */
  get restored(): Promise<void> {
    return this.#arrival?.restored ?? Promise.resolve();
  }

  /** The window is worked in again: asks once for what the slowed polls have passed over, and what nobody tells of. */
  catchUp(): void {
    this.sections.tellPlace();
    this.git.refreshSoon();
    void this.saving.reloadOpenFiles(null);
    if (this.terminals.shells.length > 0) void this.terminals.look();
    this.worktrees.catchUp();
  }

  // Ways to move

  async openFolderDialog(): Promise<void> {
    const opened = await tarvik.openFolderDialog();
    if (opened) await this.#adopt(opened, { asked: performance.now() });
  }

  async openFolder(folder: string): Promise<void> {
    const asked = performance.now();
    const opened = await tarvik.openFolder(folder);
    if (opened) await this.#adopt(opened, { asked });
    else this.notice.refuse('That folder could not be opened.');
  }

  /**
   * Opens a project, or one of its checkouts, with its agent, or with a shell where nothing stands yet.
   * @param asked the press that asked for it; null: the window goes there by itself
   */
  async openProject(
    entry: ProjectEntry,
    worktree: WorktreeRow | null = null,
    asked: Asked = performance.now(),
  ): Promise<void> {
    const ownFolder = !worktree || (worktree.main && inside(entry.path, worktree.path));
    const root = ownFolder ? entry.path : worktree.path;
    const section = this.sections.byRoot.get(root);
    const isEmpty = !section || !hasSelection(section.tree);
    const isAway = () => {
      const agents = worktree ? this.terminals.agentsOn(worktree) : [];
      const panes = this.sections.byRoot.get(root)?.tree;
      // Its tab may stand in the panes of another checkout.
      return agents.length > 0 && !agents.some(({ id }) => panes && hasItem(panes, id));
    };
    if (worktree && isAway()) this.agents.showAhead(root, worktree);
    await this.goTo(root, worktree, asked);
    await this.restored;
    // Whoever has gone on meanwhile does not want it where they are now.
    if (!worktree || !this.standsIn(root)) return;
    if (isEmpty || isAway()) await this.agents.showWorktreeTerminal(worktree, asked);
  }

  /**
   * Brings the window into a folder.
   * @param row the checkout that is meant, if one is: a project may have been opened in a folder inside it
   */
  async goTo(root: string, row?: WorktreeRow | null, asked: Asked = performance.now()): Promise<void> {
    this.panes.leaveChat();
    await this.#moveTo(root, row, asked);
  }

  async #moveTo(
    root: string,
    row: WorktreeRow | null = this.worktrees.worktreeHolding(root),
    asked: Asked = null,
  ): Promise<void> {
    const isHere = root === this.folder.workspace?.rootPath && root === this.#here?.now;
    if (isHere && this.folder.target === null) {
      if (asked !== null) this.keyboard.givePane(undefined, asked);
      return;
    }
    // Within one repository the device, the variant and the consoles stay with the developer.
    const repository = this.folder.workspace?.repository;
    let sameRepository =
      // It goes after its own folder, whatever that is called now.
      root === this.#here?.now ||
      (this.worktrees.liveRepository !== null && this.worktrees.rows.some(({ path }) => path === row?.path));
    const isAwaited = !this.keyboard.hasGoneOn(asked);
    const target = { root, name: row ? worktreeTitle(row) : folderName(root), row: row?.path ?? root, isAwaited };
    const goal: Place = { ...placeAt(root), target };
    this.#goal = goal;
    this.folder.setOut(target);
    try {
      const goBack = this.#showAhead(goal, asked);
      let isThere = false;
      while (!isThere) {
        const opened = await this.#open(goal, row?.record);
        if (!opened) break;
        // Nothing is listed in a worktree that somebody has just removed.
        sameRepository ||= repository !== undefined && opened.repository === repository;
        isThere = await this.#adopt(opened, { asked, sameRepository, keepConsoles: true }, goal);
      }
      if (!isThere) {
        goBack();
        const folder = sameRepository ? 'That worktree' : folderName(root);
        this.notice.refuse(`${folder} could not be opened. Its folder may have moved.`);
      }
      if (sameRepository) await this.worktrees.refreshWorktrees();
    } finally {
      const isBack = this.folder.target === goal.target && this.#here !== goal;
      this.folder.endMove(goal.target!);
      // Where nothing comes up, what was typed for it is for nobody; nor is the rest.
      if (this.sections.activeRoot !== root && this.folder.target?.root !== root) this.terminals.forgetEarly(root);
      if (isBack) this.keyboard.turnBack();
      if (this.#goal === goal) this.#goal = null;
      // It may have moved on while the window was on its way.
      if (this.#here?.now !== this.folder.workspace?.rootPath) void this.#leaveGone();
    }
  }

  /** Opens the worktree that is meant, wherever somebody has moved it meanwhile. */
  async #open(goal: Place, record: string | undefined): Promise<OpenedWorkspace | null> {
    for (let tries = 0; goal.now !== null && tries < REOPEN_TRIES; tries++) {
      const root: string = goal.now;
      // Before another project that stands there now is opened for it.
      if (await this.#followRename(root)) continue;
      const [opened, there] = await Promise.all([
        tarvik.openFolder(root).catch(() => null),
        record === undefined ? undefined : tarvik.worktrees.recordAt(root).catch(() => record),
      ]);
      if (there !== record) await this.worktrees.readAll();
      if (goal.now !== root) continue;
      if (opened) Object.assign(goal, placeAt(opened.rootPath));
      return opened;
    }
    return null;
  }

  /** Answers whether the project's own folder was renamed: what belongs there is known by its new name then. */
  async #followRename(root: string): Promise<boolean> {
    const renamed = await tarvik.worktrees.renamed(root).catch(() => null);
    if (renamed) this.worktrees.followRename(...renamed);
    return renamed !== null;
  }

  /** To the checkout, or the project without any, that holds a folder. */
  async #goToWork(folder: string, asked: Asked = performance.now()): Promise<void> {
    const places = this.worktrees.projectRows.flatMap(({ entry, rows }) =>
      (rows.length > 0 ? rows : [null]).map((row) => ({ path: row?.path ?? entry.path, entry, row })),
    );
    const place = deepest(places, folder);
    if (place && place.path !== this.folder.workspace?.rootPath) await this.openProject(place.entry, place.row, asked);
    else this.panes.leaveChat();
  }

  /** The window goes with a worktree that somebody moves. In a folder that is gone nothing can be done. */
  async #leaveGone(): Promise<void> {
    // One after the other: the second would leave what the first is about to come to.
    if (this.#isLeaving) return;
    this.#isLeaving = true;
    try {
      for (let tries = 0; tries < MOST_FOLLOWED && (await this.#leaveOnce()); tries++);
    } finally {
      this.#isLeaving = false;
    }
  }

  /** Answers whether to look again: while the window is on its way somebody may move on what it goes to. */
  async #leaveOnce(): Promise<boolean> {
    const [root, here] = [this.folder.workspace?.rootPath, this.#here];
    // Whoever is on the way looks again on arrival.
    if (root === undefined || !here || this.folder.target !== null) return false;
    const { now } = here;
    if (now !== null) {
      const exists = await this.folder.exists(now);
      if (here.now !== now) return true;
      if (exists && now === root) return this.#followRename(root);
      if (exists) await this.#moveTo(now);
      else await this.worktrees.readAll();
      if (now !== root && this.folder.workspace?.rootPath === now)
        this.#sayOnArrival(() => this.notice.flash(`${folderName(root)} was moved. You are in ${now} now.`));
      // What git still has on record there was moved at this very moment, and is not gone.
      const isListed = this.worktrees.rows.some(({ path, main, prunable }) => path === now && !main && !prunable);
      if (isListed || this.folder.workspace?.rootPath !== root || here.now !== now) return true;
    }
    return this.#goHome(root, here);
  }

  /** After a repository whose folder was renamed; else back to the repository, or to where the window was. */
  async #goHome(root: string, here: Place): Promise<boolean> {
    if (await this.#followRename(root)) return true;
    const projects = this.worktrees.openProjects.map(({ path }) => path);
    for (const place of new Set([this.folder.workspace?.repository, this.#cameFrom, ...projects])) {
      if (root !== this.folder.workspace?.rootPath) break;
      if (!place || place === root || !(await this.folder.exists(place))) continue;
      this.keyboard.cutOff('texts and shells');
      this.#bringWork(here.files, place);
      // Whoever is in a chat writes on there.
      await this.#moveTo(place);
    }
    const now = this.folder.workspace?.rootPath;
    if (now === undefined || root === now) return false;
    if (here.files !== root) this.sections.forget(here.files);
    const said = `${folderName(root)} was moved or deleted. You are in ${folderName(now)} now.`;
    this.#sayOnArrival(() => this.notice.refuse(said));
    return true;
  }

  /** What comes back there has news of its own, which would go over it. The window may be moving on meanwhile. */
  #sayOnArrival(say: () => void): void {
    const root = this.folder.workspace?.rootPath;
    void this.restored.then(() => root === this.folder.workspace?.rootPath && say());
  }

  /** What nobody would find in the panes of a folder that is gone; in front what one was in, to go on there. */
  #bringWork(gone: string, root: string): void {
    const front = this.sections.focusedGroup;
    const item = front?.items.find(({ id }) => id === front.activeId);
    this.saving.bringUnsaved(gone, root, true);
    this.terminals.leaveSections(gone, root);
    const section = this.sections.byRoot.get(root);
    if (item && section && hasItem(section.tree, item.id)) this.sections.placeInSection(root, item);
  }

  leaveForWelcome(): void {
    this.#arrival = null;
    this.saving.flushBuffers();
    this.sections.activate(NO_ROOT);
    this.folder.moveTo(null, { keepConsoles: true });
    this.keyboard.give('welcome');
    document.title = 'Tarvik';
    removeText(LAST_ROOT_KEY);
    void this.recentFolders.load();
  }

  // At page start

  /** The project that was open last, unless something opened one already. */
  async restoreLast(): Promise<void> {
    if (this.folder.workspace) return;
    this.reopening = true;
    try {
      await this.#reopenFirst();
    } finally {
      // The welcome screen begins with the folder used last, and with the keyboard there.
      if (!this.folder.workspace) await this.recentFolders.load().catch(() => {});
      this.reopening = false;
      if (!this.folder.workspace) this.keyboard.give('welcome');
    }
  }

  /** The folder that Tarvik was started on, then the one it was left on. */
  get #firstRoots(): string[] {
    return [document.documentElement.dataset.folder, readText(LAST_ROOT_KEY)].filter((root) => !!root) as string[];
  }

  /** What stands in front in the panes of the project that opens first. */
  get firstFiles(): string[] {
    const section = this.sections.byRoot.get(this.#firstRoots[0] ?? '');
    const items = section
      ? allGroups(section.tree).map(({ items, activeId }) => items.find(({ id }) => id === activeId))
      : [];
    return items.flatMap((item) => (item?.kind === 'file' && item.id.startsWith('/') ? item.id : []));
  }

  async #reopenFirst(): Promise<void> {
    const asked = performance.now();
    const roots = [...this.#firstRoots, ...this.worktrees.openProjects.map((entry) => entry.path)];
    // Once it is open no page is told of it again, and this one may be reloaded before it hears so.
    const { folder } = document.documentElement.dataset;
    if (folder) writeText(LAST_ROOT_KEY, folder);
    for (const last of [...new Set(roots)].slice(0, REOPEN_TRIES)) {
      const place = placeAt(last);
      // Whoever names a folder means what stands there now.
      this.#goal = last === folder ? null : place;
      await this.worktrees.findLast(last);
      this.#goal = null;
      const root = place.now;
      if (root === null) continue;
      this.first = root;
      const goBack = this.#showAhead(place, asked);
      // Its shells need not wait for the folder, only for it to be there.
      if (this.isAhead)
        void this.folder.exists(root).then((exists) => void (exists && this.terminals.restoreShells(root)));
      const opened = await tarvik.openFolder(root).catch(() => null);
      if (this.folder.workspace) return;
      if (opened) return void (await this.#adopt(opened, { asked, keepConsoles: true }));
      goBack();
      this.terminals.forgetEarly(root);
    }
  }

  // Arriving

  /** What a folder held when it was left is shown before the folder is open; answers how to go back if it never is. */
  #showAhead(goal: Place, asked: Asked): () => void {
    const before = this.sections.activeRoot;
    const root = goal.files;
    // Somebody has moved what is on screen: whoever types there types on.
    if (root === before) return () => {};
    const section = this.sections.byRoot.get(root);
    if (!section || !hasSelection(section.tree)) return () => {};
    this.sections.activate(root);
    this.#goIn(asked);
    return () => {
      this.#arrival = null;
      if (this.isAhead && this.sections.activeRoot === goal.files) this.sections.activate(this.#here?.files ?? before);
    };
  }

  /** Whoever asked to come here types on in what is in front, and anybody only in the text that came along. */
  #goIn(asked: Asked): void {
    const isMeant = !this.keyboard.hasGoneOn(asked) || this.keyboard.wasIn(this.panes.activeTabId);
    if (isMeant) this.documents.awaitFront();
    this.keyboard.givePane(undefined, asked);
  }

  /** Makes an opened folder the one that the window stands in. False: somebody has moved what is meant elsewhere. */
  async #adopt(
    info: OpenedWorkspace,
    { asked, ...how }: { asked: Asked; sameRepository?: boolean; keepConsoles?: boolean },
    place = placeAt(info.rootPath),
  ): Promise<boolean> {
    const root = info.rootPath;
    const arrival: Arrival = { root, restored: this.restored };
    this.#arrival = arrival;
    if (this.saving.autoSave) await this.saving.saveAll();
    await this.worktrees.meet(root);
    await bringFrom(root);
    await lettersEnded();
    // Another folder was opened while files were written: the last one asked for wins.
    if (this.#arrival !== arrival) return true;
    if (place.now !== root) return false;
    this.saving.flushBuffers();

    const left = this.folder.workspace?.rootPath;
    if (left !== undefined && left !== root) this.#cameFrom = left;
    this.#here = place;
    this.worktrees.enterProject(root, info.repository ?? null);
    this.folder.moveTo(info, how);
    const gitRead = this.git.here.refresh();
    if (info.repository !== undefined) void this.worktrees.refreshWorktrees();
    const isShown = this.sections.activeRoot === root;
    this.sections.activate(root);
    if (isShown) this.keyboard.givePane(undefined, asked);
    else this.#goIn(asked);
    writeText(LAST_ROOT_KEY, root);

    const [listing] = await Promise.allSettled([this.tree.expandDirectory(root), this.recentFolders.load()]);
    if (this.#arrival !== arrival || this.sections.activeRoot !== root) return true;
    // A folder that cannot be listed still has shells and files to come back to. One that is being left already is
    // closed to the page.
    const isLeft = this.folder.target !== null && this.folder.target.root !== root;
    if (listing.status === 'rejected' && !isLeft) this.notice.refuse(failureText(listing.reason));
    // Not waited for: the tree paints before files are read.
    arrival.restored = this.#restoreSection(root, asked)
      .catch(() => {})
      .finally(() => {
        if (this.#arrival === arrival) this.#arrival = null;
      });
    void this.devices.refreshProject();
    void gitRead.then(() => this.#readAround(root));
    return true;
  }

  /** What follows from the first git status of a root. */
  async #readAround(root: string): Promise<void> {
    if (this.sections.activeRoot !== root) return;
    // Its answer may have been overtaken by the next question.
    const isRepository = this.git.here.status?.isRepository ?? this.folder.workspace?.repository !== undefined;
    // Somebody may make a repository of a plain folder.
    this.worktrees.follow();
    if (isRepository) void this.worktrees.refreshWorktrees();
    else this.worktrees.showPlainFolder(root);
    if (this.docks.isOpen('worktrees') || !this.worktrees.hasReadAll) void this.worktrees.refreshOtherProjects();
  }

  /** Brings back what a section held: its shells, its documents, or at least a shell. */
  async #restoreSection(root: string, asked: Asked): Promise<void> {
    const shells = this.terminals.restoreShells(root).catch(() => {});
    const items = this.sections.paneGroups.flatMap((group) => group.items).filter(({ kind }) => kind === 'file');
    const files = [...new Set(items.map((item) => item.id))];
    const isOpen = (id: string) => this.documents.documentOf(id) !== null;

    const held = new Set(files.filter(isOpen));
    const missing = files.filter((id) => !held.has(id));
    await Promise.all(missing.map((id) => this.documents.ensureTab(id)));
    if (this.sections.activeRoot !== root) return;
    const failed = new Set(missing.filter((id) => !isOpen(id)));
    if (failed.size > 0) this.sections.layout = pruneItems(this.sections.layout, (item) => !failed.has(item.id));

    // The watch follows only the folder on screen: what changed meanwhile was not seen.
    await this.saving.reloadOpenFiles(held);
    const brought = await this.saving.showKept(root);
    await shells;
    await this.#fill(root, asked, brought);
  }

  /**
   * Gives a section that holds nothing its agent, or a shell; once, so that what is closed there stays closed.
   * @param brought unsaved texts that have just come to it, unasked: they stand in for neither
   */
  async #fill(root: string, asked: Asked, brought: string[] = []): Promise<void> {
    const section = this.sections.byRoot.get(root);
    const holds = ({ items }: PaneGroup) => items.some(({ id }) => !brought.includes(id));
    if (!section || allGroups(section.tree).some(holds)) return;
    if (this.conversations.owes(root)) return;
    if (!this.arrangement.hasNoAgent(root) && (await this.agents.openWorktreeAgent(root))) return;
    // One that was left on the way is filled when somebody comes back.
    if (root !== this.sections.activeRoot) return;
    const row = this.worktrees.worktreeHolding(root);
    // What it has already may stand in the panes of another checkout.
    if (row?.path === root && this.terminals.on(row).length > 0) return this.agents.showWorktreeTerminal(row, asked);
    await this.terminals.newTerminal({ root, cwd: root, background: true });
  }
}
