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
import type { Asked, Keyboard } from '../keyboard/keyboard.svelte.ts';
import { allGroups, hasItem, hasSelection, pruneItems } from '../panes/layout-tree.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { NO_ROOT } from '../panes/stored-layout.ts';
import type { Folder } from '../state/folder.svelte.ts';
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

/** The folder that the window came to last, until that has back what it held. */
type Arrival = { root: string; restored: Promise<void> };

export class Moves {
  /** The launch still reopens the last project: no welcome screen flashes up meanwhile. */
  reopening = $state(false);
  #arrival = $state.raw<Arrival | null>(null);
  /** Where the folder on screen is now, once somebody has moved it. */
  #movedAway: string | null = null;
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
    worktrees.displaced.add(({ from, to, isGone }) => {
      if (!isGone) git.moveDraft(from, to);
      // Whoever was writing a text there goes on in it.
      if (!isGone) keyboard.followMove(from, to);
      const root = folder.workspace?.rootPath;
      if (!isGone && root !== undefined && inside(root, from)) this.#movedAway = movedPath(root, from, to);
    });
    branches.elsewhere.add((folder) => this.#goToWork(folder));
    agents.visited.add((folder, asked) => this.#goToWork(folder, asked));
    conversations.abandoned.add((root) => root === sections.activeRoot && this.#fill(root, null));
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
    if (root === this.folder.workspace?.rootPath && this.folder.target === null) return;
    // Within one repository the device, the variant and the consoles stay with the developer.
    const repository = this.folder.workspace?.repository;
    let sameRepository =
      this.worktrees.liveRepository !== null && this.worktrees.rows.some(({ path }) => path === row?.path);
    const target = { root, name: row ? worktreeTitle(row) : folderName(root), row: row?.path ?? root };
    this.folder.setOut(target);
    try {
      const goBack = this.#showAhead(root, asked);
      const opened = await tarvik.openFolder(root).catch(() => null);
      if (opened) {
        // Nothing is listed in a worktree that somebody has just removed.
        sameRepository ||= repository !== undefined && opened.repository === repository;
        await this.#adopt(opened, { asked, sameRepository, keepConsoles: true });
      } else {
        goBack();
        const folder = sameRepository ? 'That worktree' : folderName(root);
        this.notice.refuse(`${folder} could not be opened. Its folder may have moved.`);
      }
      if (sameRepository) await this.worktrees.refreshWorktrees();
    } finally {
      this.folder.endMove(target);
    }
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

  /** Nothing can be done in a folder that somebody has removed: back to the repository, or to where the window was. */
  async #leaveGone(): Promise<void> {
    const root = this.folder.workspace?.rootPath;
    if (root === undefined || this.folder.target !== null || (await this.folder.exists(root))) return;
    const movedTo = this.#movedAway;
    this.#movedAway = null;
    const places = [
      movedTo,
      this.folder.workspace?.repository,
      this.#cameFrom,
      ...this.worktrees.openProjects.map(({ path }) => path),
    ];
    for (const place of new Set(places)) {
      if (root !== this.folder.workspace?.rootPath) break;
      if (!place || place === root || !(await this.folder.exists(place))) continue;
      this.keyboard.cutOff('texts and shells');
      // Whoever is in a chat writes on there.
      await this.#moveTo(place);
    }
    const now = this.folder.workspace?.rootPath;
    if (now === undefined || root === now) return;
    await this.restored;
    this.saving.bringUnsaved(root, now, true);
    if (now === movedTo) this.notice.flash(`${folderName(root)} was moved. You are in ${now} now.`);
    else this.notice.refuse(`${folderName(root)} was moved or deleted. You are in ${folderName(now)} now.`);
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
    for (const root of [...new Set(roots)].slice(0, REOPEN_TRIES)) {
      const goBack = this.#showAhead(root, asked);
      // Its shells need not wait for the folder, only for it to be there.
      if (this.isAhead)
        void this.folder.exists(root).then((exists) => void (exists && this.terminals.restoreShells(root)));
      const opened = await tarvik.openFolder(root).catch(() => null);
      if (this.folder.workspace) return;
      if (opened) return this.#adopt(opened, { asked, keepConsoles: true });
      goBack();
    }
  }

  // Arriving

  /** What a folder held when it was left is shown before the folder is open; answers how to go back if it never is. */
  #showAhead(root: string, asked: Asked): () => void {
    const before = this.sections.activeRoot;
    const section = this.sections.byRoot.get(root);
    if (!section || !hasSelection(section.tree)) return () => {};
    this.sections.activate(root);
    this.#goIn(asked);
    return () => {
      this.#arrival = null;
      if (this.isAhead && this.sections.activeRoot === root) this.sections.activate(before);
    };
  }

  /** Whoever asked to come here types on in what is in front, and anybody only in the text that came along. */
  #goIn(asked: Asked): void {
    const isMeant = !this.keyboard.hasGoneOn(asked) || this.keyboard.wasIn(this.panes.activeTabId);
    if (isMeant) this.documents.awaitFront();
    this.keyboard.givePane(undefined, asked);
  }

  /** Makes an opened folder the one that the window stands in. */
  async #adopt(
    info: OpenedWorkspace,
    { asked, ...how }: { asked: Asked; sameRepository?: boolean; keepConsoles?: boolean },
  ): Promise<void> {
    const root = info.rootPath;
    const arrival: Arrival = { root, restored: this.restored };
    this.#arrival = arrival;
    if (this.saving.autoSave) await this.saving.saveAll();
    // Another folder was opened while files were written: the last one asked for wins.
    if (this.#arrival !== arrival) return;
    this.saving.flushBuffers();

    const left = this.folder.workspace?.rootPath;
    if (left !== undefined && left !== root) this.#cameFrom = left;
    this.worktrees.enterProject(root, info.repository ?? null);
    this.folder.moveTo(info, how);
    const gitRead = this.git.here.refresh();
    if (info.repository !== undefined) void this.worktrees.refreshWorktrees();
    this.sections.activate(root);
    this.#goIn(asked);
    writeText(LAST_ROOT_KEY, root);

    const [listing] = await Promise.allSettled([this.tree.expandDirectory(root), this.recentFolders.load()]);
    if (this.#arrival !== arrival || this.sections.activeRoot !== root) return;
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
    await this.saving.showKept(root);
    await shells;
    await this.#fill(root, asked);
  }

  /** Gives a section that holds nothing its agent, or a shell; once, so that what is closed there stays closed. */
  async #fill(root: string, asked: Asked): Promise<void> {
    const section = this.sections.byRoot.get(root);
    if (!section || allGroups(section.tree).some((group) => group.items.length > 0)) return;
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
