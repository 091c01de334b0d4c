/**
 * The open projects and their checkouts, and the moves between them. The window stands in one root at a time;
 * moving closes nothing, only closing a project ends what it held. The projects panel, the welcome screen and
 * agents' requests call these.
 */
import type { OpenedWorkspace } from '../../shared/folder.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { Agents } from '../agents/agents.svelte.ts';
import type { Conversations } from '../agents/conversations.svelte.ts';
import type { Devices } from '../devices/devices.svelte.ts';
import { inside } from '../../shared/paths.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import { failureText } from '../failure.ts';
import { projectCloseQuestion } from '../frame/close-questions.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import { allGroups, type PaneItem, hasItem, pruneItems, hasSelection } from '../panes/layout-tree.ts';
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { NO_ROOT } from '../panes/stored-layout.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { writeText, readText, removeText } from '../state/storage.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { Tree } from '../tree/tree.svelte.ts';
import type { Arrangement } from './arrangement.svelte.ts';
import {
  closeTargets,
  removeWorkspace,
  replaceWithRepositories,
  workspaceName,
  worktreeTitle,
  type WorkspaceEntry,
} from './workspaces-list.ts';
import { deepest, type Worktrees } from './worktrees.svelte.ts';

/** The root that the window stood in last, for the next launch. */
const LAST_ROOT_KEY = 'tarvik.root.last';

const REOPEN_TRIES = 4;

export class Projects {
  constructor(
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private keyboard: Keyboard,
    private panes: Panes,
    private docks: Docks,
    private git: Git,
    private arrangement: Arrangement,
    private worktrees: Worktrees,
    private documents: Documents,
    private saving: Saving,
    private terminals: Terminals,
    private agents: Agents,
    private conversations: Conversations,
    private tree: Tree,
    private devices: Devices,
  ) {
    worktrees.missed.add(() => void this.#leaveGone());
    agents.visited.add((folder) => this.goToCheckout(folder));
    conversations.abandoned.add((root) => root === sections.activeRoot && this.fill(root));
  }

  recentFolders = $state<string[]>([]);
  favouriteFolders = $state<string[]>([]);
  /** The launch still reopens the last project: no welcome screen flashes up meanwhile. */
  reopening = $state(false);
  /** The name of the project or worktree that the window is moving to. */
  switchingTo = $state<string | null>(null);
  /** The row that the window is moving to; the panel shows it as chosen meanwhile. */
  switchingRow = $state<string | null>(null);

  /** The section on its way back; whoever wants its shell waits for it. */
  restoring: Promise<void> = Promise.resolve();
  /** The root that gets back what it held: an empty pane there will have a shell or an agent in a moment. */
  filling = $state<string | null>(null);
  #adoptions = 0;
  /** The folder that the window moves to, or moved to last. */
  #target = $state<string | null>(null);
  /** Where the window stood before. */
  #cameFrom: string | null = null;

  /** Gives a section that holds nothing its agent, or a shell; once, so that what is closed there stays closed. */
  async fill(root: string): Promise<void> {
    const section = this.sections.byRoot.get(root);
    if (!section || allGroups(section.tree).some((group) => group.items.length > 0)) return;
    if (this.conversations.owes(root)) return;
    if (!this.arrangement.hasNoAgent(root) && (await this.agents.openWorktreeAgent(root))) return;
    // One that was left on the way is filled when somebody comes back.
    if (root !== this.sections.activeRoot) return;
    await this.terminals.newTerminal({ root, cwd: root, background: true });
  }

  /** The window is worked in again: asks once for what the slowed polls have passed over. */
  catchUp(): void {
    this.worktrees.focusedAt = Date.now();
    this.git.refreshSoon();
    if (this.terminals.shells.length > 0) void this.terminals.look();
    if (!this.docks.isOpen('worktrees')) return;
    void this.worktrees.refreshWorktrees();
    void this.worktrees.refreshOtherWorkspaces();
  }

  // The folder lists and the ways to open a folder

  async loadRecent(): Promise<void> {
    const [recent, favourites] = await Promise.all([tarvik.getRecentFolders(), tarvik.getFavouriteFolders()]);
    this.recentFolders = recent;
    this.favouriteFolders = favourites;
  }

  async toggleFavourite(folder: string): Promise<void> {
    this.favouriteFolders = await tarvik.setFavourite(folder, !this.favouriteFolders.includes(folder));
  }

  /** Takes a folder off the lists; the folder itself is left alone. */
  async forgetWorkspace(folder: string): Promise<void> {
    if (folder === this.folder.workspace?.rootPath) {
      this.notice.refuse('That project is open. Open another one first.');
      return;
    }
    this.recentFolders = await tarvik.forgetFolder(folder);
    this.favouriteFolders = await tarvik.getFavouriteFolders();
    this.notice.flash(`Removed ${workspaceName(folder)} from Tarvik`);
  }

  async openFolderDialog(): Promise<void> {
    const opened = await tarvik.openFolderDialog();
    if (opened) await this.adoptWorkspace(opened);
  }

  async openFolder(folder: string): Promise<void> {
    const opened = await tarvik.openFolder(folder);
    if (opened) await this.adoptWorkspace(opened);
    else this.notice.refuse('That folder could not be opened.');
  }

  /** At page start: the project that was open last, unless something opened one already. */
  async restoreLastWorkspace(): Promise<void> {
    if (this.folder.workspace) return;
    this.reopening = true;
    try {
      await this.reopenFirst();
    } finally {
      // The welcome screen begins with the folder used last, and with the keyboard there.
      if (!this.folder.workspace) await this.loadRecent().catch(() => {});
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

  async reopenFirst(): Promise<void> {
    const roots = [...this.#firstRoots, ...this.worktrees.openWorkspaces.map((entry) => entry.path)];
    // Once it is open no page is told of it again, and this one may be reloaded before it hears so.
    const { folder } = document.documentElement.dataset;
    if (folder) writeText(LAST_ROOT_KEY, folder);
    for (const root of [...new Set(roots)].slice(0, REOPEN_TRIES)) {
      const goBack = this.#showAhead(root);
      // Its shells need not wait for the folder, only for it to be there.
      if (this.isAhead)
        void this.folderExists(root).then((exists) => void (exists && this.terminals.restoreShells(root)));
      const opened = await tarvik.openFolder(root).catch(() => null);
      if (this.folder.workspace) return;
      if (opened) return this.adoptWorkspace(opened, false, true);
      goBack();
    }
  }

  // Moving

  /**
   * Makes an opened folder the one that the window stands in. Within one repository the device, the variant and
   * the consoles stay with the developer.
   */
  async adoptWorkspace(info: OpenedWorkspace, sameRepository = false, keepConsoles = sameRepository): Promise<void> {
    const adoption = ++this.#adoptions;
    if (this.saving.autoSave) await this.saving.saveAll();
    // Another folder was opened while files were written: the last one asked for wins.
    if (adoption !== this.#adoptions) return;
    this.saving.flushBuffers();

    const root = info.rootPath;
    if (this.folder.workspace && root !== this.folder.workspace.rootPath)
      this.#cameFrom = this.folder.workspace.rootPath;
    this.worktrees.enterWorkspace(root, info.repository ?? null);
    this.folder.moveTo(info, { sameRepository, keepConsoles });
    const gitRead = this.git.here.refresh();
    if (info.repository !== undefined) void this.worktrees.refreshWorktrees();
    this.filling = root;
    this.sections.activate(root);
    this.keyboard.givePane();
    writeText(LAST_ROOT_KEY, root);

    const [listing] = await Promise.allSettled([this.tree.expandDirectory(root), this.loadRecent()]);
    if (adoption !== this.#adoptions || this.sections.activeRoot !== root) return;
    // A folder that cannot be listed still has shells and files to come back to. One that is being left already is
    // closed to the page.
    const isLeft = this.switchingTo !== null && this.#target !== root;
    if (listing.status === 'rejected' && !isLeft) this.notice.refuse(failureText(listing.reason));
    // Not waited for: the tree paints before files are read.
    this.restoring = this.restoreSection()
      .catch(() => {})
      .finally(() => {
        if (adoption === this.#adoptions) this.filling = null;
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
    if (isRepository) {
      void this.worktrees.refreshWorktrees();
    } else {
      this.worktrees.worktrees = [];
      if (this.worktrees.activeWorkspacePath === root) void this.worktrees.scanWorkspace(root);
    }
    if (this.docks.isOpen('worktrees')) void this.worktrees.refreshOtherWorkspaces();
  }

  /** Brings back what the section on screen held: its shells, its documents, or at least a shell. */
  async restoreSection(): Promise<void> {
    const root = this.sections.activeRoot;
    const shells = this.terminals.restoreShells(root).catch(() => {});
    const items = this.sections.paneGroups.flatMap((group) => group.items).filter(isFile);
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
    await shells;
    await this.fill(root);
  }

  /** Moves to the checkout that holds a folder, unless the window stands there. */
  async goToCheckout(folder: string): Promise<void> {
    const groups = this.worktrees.workspaceTree;
    const row = deepest(
      groups.flatMap(({ rows }) => rows),
      folder,
    );
    const group = groups.find(({ rows }) => row && rows.includes(row));
    if (group && row && row.path !== this.folder.workspace?.rootPath) await this.openInWorkspace(group.entry, row);
    else this.panes.leaveChat();
  }

  get isOpening(): boolean {
    return this.reopening || this.switchingTo !== null;
  }

  /** The window moves to a folder whose panes are not on screen yet. */
  get isLeaving(): boolean {
    return this.switchingTo !== null && this.sections.activeRoot !== this.#target;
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

  /** What a folder held when it was left is shown before the folder is open; answers how to go back if it never is. */
  #showAhead(root: string): () => void {
    const before = this.sections.activeRoot;
    const section = this.sections.byRoot.get(root);
    if (!section || !hasSelection(section.tree)) return () => {};
    this.sections.activate(root);
    this.keyboard.givePane();
    return () => {
      this.filling = null;
      if (this.isAhead && this.sections.activeRoot === root) this.sections.activate(before);
    };
  }

  /** Opens a project, or one of its checkouts. */
  async openInWorkspace(entry: WorkspaceEntry, worktree: WorktreeRow | null = null): Promise<void> {
    this.panes.leaveChat();
    const ownFolder = !worktree || (worktree.main && inside(entry.path, worktree.path));
    const row = worktree?.path ?? entry.path;
    this.switchingRow = row;
    try {
      await this.moveTo(entry, worktree, ownFolder ? entry.path : worktree.path);
    } finally {
      if (this.switchingRow === row) this.switchingRow = null;
    }
  }

  async moveTo(entry: WorkspaceEntry, worktree: WorktreeRow | null, target: string): Promise<void> {
    const sameRepository =
      worktree !== null &&
      this.worktrees.liveRepository !== null &&
      this.worktrees.worktrees.some((row) => row.path === worktree.path);
    const section = this.sections.byRoot.get(target);
    const showShell = worktree !== null && (!section || !hasSelection(section.tree));

    if (sameRepository || target === this.folder.workspace?.rootPath) {
      await this.openWorktree(target);
    } else {
      const name = worktree ? worktreeTitle(worktree) : workspaceName(entry.path);
      this.switchingTo = name;
      this.#target = target;
      this.folder.isLeaving = true;
      try {
        const goBack = this.#showAhead(target);
        const opened = await tarvik.openFolder(target).catch(() => null);
        if (!opened) {
          goBack();
          this.notice.refuse(`${workspaceName(target)} could not be opened. Its folder may have moved.`);
          return;
        }
        await this.adoptWorkspace(opened, false, true);
      } finally {
        // A newer move says its own name.
        if (this.switchingTo === name) this.#arrive();
      }
    }
    await this.restoring;
    // Whoever has gone on meanwhile does not want it where they are now.
    if (showShell && this.standsIn(target)) await this.agents.showWorktreeTerminal(worktree);
  }

  /** Where the window wanted to go, or back where it was. */
  #arrive(): void {
    this.switchingTo = null;
    this.folder.isLeaving = false;
  }

  /** Moves to another checkout of the repository on screen. */
  async openWorktree(path: string): Promise<void> {
    this.panes.leaveChat();
    if (path === this.folder.workspace?.rootPath) return;
    const row = this.worktrees.worktrees.find((known) => known.path === path);
    const marks = this.switchingRow === null;
    if (marks) this.switchingRow = path;
    const name = row?.name ?? workspaceName(path);
    this.switchingTo = name;
    this.#target = path;
    this.folder.isLeaving = true;
    try {
      const goBack = this.#showAhead(path);
      const opened = await tarvik.openFolder(path).catch(() => null);
      if (!opened) {
        goBack();
        this.notice.refuse('That worktree could not be opened.');
        void this.worktrees.refreshWorktrees();
        return;
      }
      await this.adoptWorkspace(opened, true);
      await this.worktrees.refreshWorktrees();
    } finally {
      if (this.switchingTo === name) this.#arrive();
      if (marks && this.switchingRow === path) this.switchingRow = null;
    }
  }

  /** Nothing can be done in a folder that somebody has removed: back to the repository, or to where the window was. */
  async #leaveGone(): Promise<void> {
    const root = this.folder.workspace?.rootPath;
    if (root === undefined || this.switchingTo !== null || (await this.folderExists(root))) return;
    const places = [
      this.folder.workspace?.repository,
      this.#cameFrom,
      ...this.worktrees.openWorkspaces.map(({ path }) => path),
    ];
    for (const place of new Set(places)) {
      if (root !== this.folder.workspace?.rootPath) break;
      if (!place || place === root || !(await this.folderExists(place))) continue;
      this.keyboard.cutOff('texts and shells');
      await this.openWorktree(place);
    }
    if (root === this.folder.workspace?.rootPath) return;
    await this.restoring;
    this.#bringUnsaved(root);
  }

  /** What was typed in a folder that has gone is in no file: it comes along, to be copied or saved elsewhere. */
  #bringUnsaved(gone: string): void {
    for (const { id, path, dirty } of this.documents.tabs) {
      if (!dirty || !inside(path, gone)) continue;
      this.sections.removeEverywhere(id);
      this.sections.placeInSection(this.sections.activeRoot, { kind: 'file', id });
    }
  }

  /** The yes to that offer. */
  async openRepositoriesIn(path: string): Promise<void> {
    const found = this.worktrees.foundRepositories.get(path) ?? [];
    if (found.length === 0) return;
    const standsHere = this.folder.workspace?.rootPath === path;
    const repositories = found.map(({ repository }) => repository);
    this.worktrees.setOpenWorkspaces(replaceWithRepositories(this.worktrees.openWorkspaces, path, repositories));
    this.worktrees.pruneRows();
    const first =
      this.worktrees.openWorkspaces.find((entry) => entry.path === repositories[0]) ??
      this.worktrees.openWorkspaces.find((entry) => entry.repository === repositories[0]);
    if (standsHere && first) await this.openInWorkspace(first);
    void this.worktrees.refreshOtherWorkspaces();
  }

  /** Closes a project; when agents work in it, only after a yes. */
  async closeWorkspace(path: string): Promise<void> {
    if (!this.worktrees.openWorkspaces.some((entry) => entry.path === path)) return;
    const held = this.worktrees.heldByWorkspace(path);
    const agents = this.terminals.withAgents
      .filter(({ id, cwd }) => !this.terminals.isChatTerminal(id) && held(cwd))
      .map(({ agent }) => agent);
    if (agents.length === 0) return this.putAwayWorkspace(path);
    const question = projectCloseQuestion(this.worktrees.projectName(path), agents);
    this.notice.ask({ question, agents, close: () => this.putAwayWorkspace(path) });
  }

  /** Closes a project: its shells and tasks end, its tabs keep their places for the day it is opened again. */
  async putAwayWorkspace(path: string): Promise<void> {
    if (!this.worktrees.openWorkspaces.some((entry) => entry.path === path)) return;
    const name = this.worktrees.projectName(path);
    const held = this.worktrees.heldByWorkspace(path);

    const isHere = () => path === this.worktrees.activeWorkspacePath;
    for (const entry of closeTargets(this.worktrees.openWorkspaces, path)) {
      if (!isHere()) break;
      await this.openInWorkspace(entry);
    }
    const there = !isHere() || (await this.folderExists(this.folder.workspace?.rootPath ?? path));
    if (isHere() && there && this.saving.autoSave) await this.saving.saveAll();
    // Asked again: another project may have been opened while files were written.
    const toWelcome = isHere();

    this.worktrees.setOpenWorkspaces(removeWorkspace(this.worktrees.openWorkspaces, path));
    this.worktrees.pruneRows();
    const closed = [...this.sections.byRoot.keys()].filter(
      (root) => root !== NO_ROOT && held(root) && (toWelcome || root !== this.sections.activeRoot),
    );
    for (const root of closed) this.putDownSection(root);
    // Nobody could see or stop them any more.
    const open = this.worktrees.openWorkspaces.map((entry) => entry.path);
    tarvik.endTasks(closed, toWelcome ? open : [...open, this.sections.activeRoot]);
    if (toWelcome) this.leaveForWelcome();
    this.notice.flash(
      there ? `Closed ${name}. It is still in your recent projects.` : `Closed ${name}. Its folder is gone.`,
    );
  }

  async folderExists(folder: string): Promise<boolean> {
    try {
      const [stamp] = await tarvik.fileStamps([folder]);
      return stamp?.exists ?? true;
    } catch {
      return true;
    }
  }

  leaveForWelcome(): void {
    this.filling = null;
    this.saving.flushBuffers();
    this.sections.activate(NO_ROOT);
    this.folder.moveTo(null, { keepConsoles: true });
    this.keyboard.give('welcome');
    document.title = 'Tarvik';
    removeText(LAST_ROOT_KEY);
    void this.loadRecent();
  }

  /** Ends what a section runs, but keeps its arrangement: its documents come back with it. */
  putDownSection(root: string): void {
    const section = this.sections.byRoot.get(root);
    if (!section) return;
    const items = allGroups(section.tree).flatMap((group) => group.items);
    const tree = pruneItems(section.tree, (item) => isFile(item) || !this.terminals.isChatTerminal(item.id));
    this.sections.amend(root, { tree });
    for (const item of items) {
      if (!isFile(item)) {
        if (!this.terminals.isChatTerminal(item.id)) this.terminals.closeTerminal(item.id);
        continue;
      }
      const tab = this.documents.tabs.find((open) => open.id === item.id);
      const elsewhere = [...this.sections.byRoot].some(([other, { tree }]) => other !== root && hasItem(tree, item.id));
      if (tab && !tab.dirty && !elsewhere) this.saving.releaseTab(item.id);
    }
    this.sections.persistLayout();
  }

  /** Forgets the section of a worktree whose folder was removed. */
  dropSection(root: string): void {
    this.conversations.forget(root);
    const section = this.sections.byRoot.get(root);
    if (!section || root === this.sections.activeRoot) return;
    this.sections.forget(root);
    for (const item of allGroups(section.tree).flatMap((group) => group.items)) {
      if (!isFile(item)) {
        if (!this.terminals.isChatTerminal(item.id)) this.terminals.closeTerminal(item.id);
      } else if (!this.sections.heldAnywhere(item.id)) this.saving.releaseTab(item.id);
    }
    this.sections.persistLayout();
  }
}

const isFile = (item: PaneItem) => item.kind === 'file';
