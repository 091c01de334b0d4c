/**
 * The open projects and their checkouts, and the moves between them. The window stands in one root at a time;
 * moving closes nothing, only closing a project ends what it held. The projects panel, the welcome screen and
 * agents' requests call these.
 */
import type { OpenedWorkspace } from '../../shared/folder.ts';
import type { TerminalSession } from '../../shared/terminals.ts';
import type { FoundRepository, WorktreeRow } from '../../shared/worktrees.ts';
import { failureText } from '../failure.ts';
import { projectCloseQuestion } from './close-questions.ts';
import { allGroups, hasItem, hasSelection, pruneItems, type PaneItem } from './layout-tree.ts';
import { RemoteState } from './remotes.svelte.ts';
import { readJson, readText, removeText, writeText } from './storage.ts';
import { NO_ROOT } from './stored-layout.ts';
import {
  addWorkspace,
  closeTargets,
  groupName,
  heldBy,
  inside,
  learnRepository,
  ownerOf,
  parseWorkspaces,
  removeWorkspace,
  replaceWithRepositories,
  setCollapsed,
  workspaceName,
  WORKSPACES_KEY,
  worktreeTitle,
  type WorkspaceEntry,
} from './workspaces-list.ts';

/** The root that the window stood in last, for the next launch. */
const LAST_ROOT_KEY = 'tarvik.root.last';
const REOPEN_TRIES = 4;

/** An open project as the panel draws it. */
export type WorkspaceGroup = {
  entry: WorkspaceEntry;
  name: string;
  current: boolean;
  rows: WorktreeRow[];
  /** Its rows are those of the repository on screen, read as they change. */
  live: boolean;
  /** Repositories found inside a plain folder, while they may be offered. */
  suggestion: FoundRepository[] | null;
};

export class WorkspaceState extends RemoteState {
  openWorkspaces = $state.raw<WorkspaceEntry[]>(parseWorkspaces(readJson(WORKSPACES_KEY)));
  /** The checkouts of the repository on screen, its own first. */
  worktrees = $state.raw<WorktreeRow[]>([]);
  /** By entry: the rows last seen of the projects that are not on screen. */
  workspaceRows = $state.raw<ReadonlyMap<string, WorktreeRow[]>>(new Map());
  foundRepositories = $state.raw<ReadonlyMap<string, FoundRepository[]>>(new Map());
  /** The row that the window is moving to; the panel shows it as chosen meanwhile. */
  switchingRow = $state<string | null>(null);
  worktreeCreating = $state(false);

  /** The section on its way back; whoever wants its shell waits for it. */
  restoring: Promise<void> = Promise.resolve();
  #adoptions = 0;
  #readingOthers = false;

  readonly cachedCheckouts = $derived(
    new Map([...this.workspaceRows].map(([path, rows]) => [path, rows.map((row) => row.path)])),
  );
  readonly activeWorkspaceIndex = $derived(this.workspace ? this.#ownerOf(this.workspace.rootPath) : -1);
  readonly activeWorkspacePath = $derived(this.openWorkspaces[this.activeWorkspaceIndex]?.path ?? null);
  readonly liveRepository = $derived(
    this.workspace && this.#isCurrent(this.workspace.rootPath) ? this.#mainCheckout() : null,
  );
  readonly workspaceTree = $derived(this.openWorkspaces.map((entry) => this.#groupOf(entry)));

  #mainCheckout(): string | null {
    return this.worktrees.find((row) => row.main)?.path ?? null;
  }

  /** Whether a root is a checkout of the repository on screen, or lies in one. */
  #isCurrent(root: string): boolean {
    return this.worktrees.some((row) => inside(root, row.path));
  }

  #ownerOf(root: string, repository: string | null = null): number {
    const current = this.#isCurrent(root);
    return ownerOf(this.openWorkspaces, {
      root,
      repository: current ? this.#mainCheckout() : repository,
      checkouts: current ? this.worktrees.map((row) => row.path) : [],
      cached: this.cachedCheckouts,
    });
  }

  isLive(path: string): boolean {
    if (this.liveRepository === null) return false;
    return path === this.liveRepository || this.#isCurrent(path);
  }

  rowsFor(path: string): WorktreeRow[] {
    return this.isLive(path) ? this.worktrees : (this.workspaceRows.get(path) ?? []);
  }

  #groupOf(entry: WorkspaceEntry): WorkspaceGroup {
    const rows = this.rowsFor(entry.path);
    const found = entry.offerRepositories ? (this.foundRepositories.get(entry.path) ?? []) : [];
    return {
      entry,
      name: groupName(entry, rows),
      current: entry.path === this.activeWorkspacePath,
      rows,
      live: this.isLive(entry.path),
      suggestion: found.length > 0 ? found : null,
    };
  }

  setOpenWorkspaces(list: WorkspaceEntry[]): void {
    this.openWorkspaces = list;
    writeText(WORKSPACES_KEY, JSON.stringify(list));
  }

  /** Forgets the rows of projects that are no longer open. */
  pruneRows(): void {
    const open = new Set(this.openWorkspaces.map((entry) => entry.path));
    const kept = [...this.workspaceRows].filter(([path]) => open.has(path));
    if (kept.length < this.workspaceRows.size) this.workspaceRows = new Map(kept);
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
    if (folder === this.workspace?.rootPath) {
      this.flash('That project is open. Open another one first.');
      return;
    }
    this.recentFolders = await tarvik.forgetFolder(folder);
    this.favouriteFolders = await tarvik.getFavouriteFolders();
    this.flash(`Removed ${workspaceName(folder)} from Tarvik`);
  }

  async openFolderDialog(): Promise<void> {
    const opened = await tarvik.openFolderDialog();
    if (opened) await this.adoptWorkspace(opened);
  }

  async openFolder(folder: string): Promise<void> {
    const opened = await tarvik.openFolder(folder);
    if (opened) await this.adoptWorkspace(opened);
    else this.flash('That folder could not be opened.');
  }

  /** At page start: the project that was open last, unless something opened one already. */
  async restoreLastWorkspace(): Promise<void> {
    if (this.workspace) return;
    this.reopening = true;
    try {
      await this.reopenFirst();
    } finally {
      this.reopening = false;
    }
  }

  async reopenFirst(): Promise<void> {
    // The folder that Tarvik was started on, then the one it was left on.
    const { folder } = document.documentElement.dataset;
    const first = [folder, readText(LAST_ROOT_KEY)].filter((root) => !!root);
    // Once it is open no page is told of it again, and this one may be reloaded before it hears so.
    if (folder) writeText(LAST_ROOT_KEY, folder);
    const roots = [...(first as string[]), ...this.openWorkspaces.map((entry) => entry.path)];
    for (const root of [...new Set(roots)].slice(0, REOPEN_TRIES)) {
      const opened = await tarvik.openFolder(root).catch(() => null);
      if (this.workspace) return;
      if (opened) return this.adoptWorkspace(opened, false, true);
    }
  }

  // Moving

  /**
   * Makes an opened folder the one that the window stands in. Within one repository the device, the variant and
   * the consoles stay with the developer.
   */
  async adoptWorkspace(info: OpenedWorkspace, sameRepository = false, keepConsoles = sameRepository): Promise<void> {
    const adoption = ++this.#adoptions;
    if (this.autoSave) await this.saveAll();
    // Another folder was opened while files were written: the last one asked for wins.
    if (adoption !== this.#adoptions) return;
    this.flushBuffers();

    const root = info.rootPath;
    this.enterWorkspace(root, info.repository ?? null);
    this.workspace = info;
    this.workspaceSeq += 1;
    this.clearGit(true);
    const gitRead = this.refreshGit();
    this.activate(root);
    writeText(LAST_ROOT_KEY, root);

    this.enterDevices(root, sameRepository);
    this.clearTree();
    if (!keepConsoles) this.disposeConsoles();
    this.clearFind();
    if (!sameRepository) this.worktreeCreating = false;

    const [listing] = await Promise.allSettled([this.expandDirectory(root), this.loadRecent()]);
    // A folder that cannot be listed still has shells and files to come back to.
    if (listing.status === 'rejected') this.flash(failureText(listing.reason));
    if (adoption !== this.#adoptions || this.activeRoot !== root) return;
    // Not waited for: the tree paints before files are read.
    this.restoring = this.restoreSection().catch(() => {});
    void this.refreshProject();
    void gitRead.then(() => this.#readAround(root));
  }

  /** What follows from the first git status of a root. */
  async #readAround(root: string): Promise<void> {
    if (this.activeRoot !== root) return;
    if (this.git?.isRepository) {
      void this.refreshLog();
      void this.refreshWorktrees();
    } else {
      this.worktrees = [];
      if (this.activeWorkspacePath === root) void this.scanWorkspace(root);
    }
    if (this.isSideOpen('worktrees')) void this.refreshOtherWorkspaces();
  }

  /** The panel's side of a move: the rows left are kept, those last seen of the project arrived in come back. */
  enterWorkspace(root: string, repository: string | null = null): void {
    const left = this.activeWorkspacePath;
    if (left !== null && this.isLive(left) && this.worktrees.length > 0) {
      const rows = this.worktrees.map((row) => ({ ...row, active: false }));
      this.workspaceRows = new Map(this.workspaceRows).set(left, rows);
    }
    if (this.#ownerOf(root, repository) < 0) {
      this.setOpenWorkspaces(addWorkspace(this.openWorkspaces, root, repository));
    }
    if (!this.#isCurrent(root)) {
      const cached = [...this.workspaceRows.values()].find((rows) => rows.some((row) => row.path === root)) ?? [];
      this.worktrees = cached.map((row) => ({ ...row, active: row.path === root }));
    }
  }

  /** Brings back what the section on screen held: its shells, its documents, or at least a shell. */
  async restoreSection(): Promise<void> {
    const root = this.activeRoot;
    const shells = this.restoreShells(root).catch(() => {});
    const items = this.paneGroups.flatMap((group) => group.items).filter(isFile);
    const files = [...new Set(items.map((item) => item.id))];
    const isOpen = (id: string) => this.tabs.some((tab) => tab.id === id);

    const held = new Set(files.filter(isOpen));
    const missing = files.filter((id) => !held.has(id));
    await Promise.all(missing.map((id) => this.ensureTab(id)));
    if (this.activeRoot !== root) return;
    const failed = new Set(missing.filter((id) => !isOpen(id)));
    if (failed.size > 0) this.layout = pruneItems(this.layout, (item) => !failed.has(item.id));

    // The watch follows only the folder on screen: what changed meanwhile was not seen.
    await this.reloadOpenFiles(held);
    await shells;
    await this.fill(root);
  }

  /** Opens a project, or one of its checkouts. */
  async openInWorkspace(entry: WorkspaceEntry, worktree: WorktreeRow | null = null): Promise<void> {
    this.leaveChat();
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
      worktree !== null && this.liveRepository !== null && this.worktrees.some((row) => row.path === worktree.path);
    const section = this.sections.get(target);
    const showShell = worktree !== null && (!section || !hasSelection(section.tree));

    if (sameRepository || target === this.workspace?.rootPath) {
      await this.openWorktree(target);
    } else {
      const name = worktree ? worktreeTitle(worktree) : workspaceName(entry.path);
      this.switchingTo = name;
      try {
        const opened = await tarvik.openFolder(target);
        if (!opened) {
          this.flash(`${workspaceName(target)} could not be opened. Its folder may have moved.`);
          return;
        }
        await this.adoptWorkspace(opened, false, true);
      } finally {
        // A newer move says its own name.
        if (this.switchingTo === name) this.switchingTo = null;
      }
    }
    await this.restoring;
    if (showShell) await this.showWorktreeTerminal(worktree);
  }

  /** Moves to another checkout of the repository on screen. */
  async openWorktree(path: string): Promise<void> {
    this.leaveChat();
    if (path === this.workspace?.rootPath) return;
    const row = this.worktrees.find((known) => known.path === path);
    const marks = this.switchingRow === null;
    if (marks) this.switchingRow = path;
    const name = row?.name ?? workspaceName(path);
    this.switchingTo = name;
    try {
      const opened = await tarvik.openFolder(path);
      if (!opened) {
        this.flash('That worktree could not be opened.');
        void this.refreshWorktrees();
        return;
      }
      await this.adoptWorkspace(opened, true);
      await this.refreshWorktrees();
    } finally {
      if (this.switchingTo === name) this.switchingTo = null;
      if (marks) this.switchingRow = null;
    }
  }

  // The rows of the projects

  /** Reads the checkouts of the repository on screen. */
  async refreshWorktrees(): Promise<void> {
    this.learnActiveRepository();
  }

  /** Runs the project's set-up command in a worktree again. */
  async setupWorktree(path: string): Promise<void> {
    const outcome = await tarvik.worktrees.setup(path);
    if (!outcome.ok) return this.flash(outcome.error || 'Setup could not be started.');
    await this.refreshWorktrees();
    this.showBottom('run');
  }

  /** Two entries of one repository, its own checkout and a worktree opened by hand, become one. */
  learnActiveRepository(): void {
    const main = this.#mainCheckout();
    if (!main || !this.activeWorkspacePath || !this.#isCurrent(this.activeWorkspacePath)) return;
    this.#changeList(learnRepository(this.openWorkspaces, this.activeWorkspaceIndex, main));
  }

  #changeList(list: WorkspaceEntry[]): void {
    if (JSON.stringify(list) === JSON.stringify(this.openWorkspaces)) return;
    this.setOpenWorkspaces(list);
    this.pruneRows();
  }

  /** Reads the checkouts of the other projects that are unfolded. */
  async refreshOtherWorkspaces(): Promise<void> {
    const wanted = this.openWorkspaces.filter((entry) => !entry.collapsed && !this.isLive(entry.path));
    if (this.#readingOthers || wanted.length === 0) return;
    this.#readingOthers = true;
    try {
      const answers = await tarvik.worktrees.listFor(wanted.map((entry) => entry.path));
      const known = new Map(this.workspaceRows);
      let list = this.openWorkspaces;
      for (const [at, { path }] of wanted.entries()) {
        const rows = answers[at];
        if (!rows || this.isLive(path)) continue;
        known.set(path, rows);
        const main = rows.find((row) => row.main)?.path;
        const index = list.findIndex((entry) => entry.path === path);
        if (!main || index < 0 || list[index]!.repository === main) continue;
        const listed = list.some((entry) => entry.repository === main);
        list = listed ? removeWorkspace(list, path) : learnRepository(list, index, main);
      }
      if (JSON.stringify([...known]) !== JSON.stringify([...this.workspaceRows])) this.workspaceRows = known;
      this.#changeList(list);
    } catch {
      // The rows last seen stay.
    } finally {
      this.#readingOthers = false;
    }
  }

  /** The deepest checkout, of any open project, that holds a folder. */
  worktreeHolding(directory: string): WorktreeRow | null {
    return deepest([...this.worktrees, ...[...this.workspaceRows.values()].flat()], directory);
  }

  /** Whether a shell stands on a checkout's row, and not on that of one nested in it. */
  onRow(terminal: Pick<TerminalSession, 'cwd'>, path: string): boolean {
    return inside(terminal.cwd, path) && (this.worktreeHolding(terminal.cwd)?.path ?? path) === path;
  }

  /** The checkout that a tab's file belongs to, when it is another than the one on screen. */
  elsewhere(target: string): string | null {
    if (this.activeRoot === NO_ROOT || !target || inside(target, this.activeRoot)) return null;
    const row = deepest(this.worktrees, target);
    return row && worktreeTitle(row);
  }

  /** The checkout of the repository on screen that the window stands in. */
  get activeWorktree(): WorktreeRow | null {
    return this.worktrees.find((row) => row.active) ?? null;
  }

  /** What a shell's tab is called: one in which an agent works goes by its branch. */
  terminalLabel(id: string): string {
    const terminal = this.terminals.find((live) => live.id === id);
    if (!terminal) return this.pendingShells.get(id)?.title ?? 'Terminal';
    if (!this.terminalAgents.has(id)) return terminal.title;
    const row = deepest(this.worktrees, terminal.cwd);
    if (row) return row.branch ?? row.name;
    const here = this.activeRoot !== NO_ROOT && inside(terminal.cwd, this.activeRoot);
    return (here && this.git?.branch) || terminal.title;
  }

  elsewhereTerminal(id: string): string | null {
    return this.elsewhere(this.terminals.find((terminal) => terminal.id === id)?.cwd ?? '');
  }

  toggleWorkspace(path: string): void {
    const entry = this.openWorkspaces.find((listed) => listed.path === path);
    if (!entry) return;
    this.setOpenWorkspaces(setCollapsed(this.openWorkspaces, path, !entry.collapsed));
    if (entry.collapsed && path !== this.activeWorkspacePath) void this.refreshOtherWorkspaces();
  }

  expandActiveWorkspace(): void {
    const path = this.activeWorkspacePath;
    if (path !== null) this.setOpenWorkspaces(setCollapsed(this.openWorkspaces, path, false));
  }

  /** Looks for repositories directly inside a plain folder; they are only offered. */
  async scanWorkspace(path: string): Promise<void> {
    try {
      const found = await tarvik.worktrees.findRepositories(path);
      this.foundRepositories = new Map(this.foundRepositories).set(path, found);
    } catch {
      // What was found before stays offered.
    }
  }

  /** The yes to that offer. */
  async openRepositoriesIn(path: string): Promise<void> {
    const found = this.foundRepositories.get(path) ?? [];
    if (found.length === 0) return;
    const standsHere = this.workspace?.rootPath === path;
    const repositories = found.map(({ repository }) => repository);
    this.setOpenWorkspaces(replaceWithRepositories(this.openWorkspaces, path, repositories));
    this.pruneRows();
    const first =
      this.openWorkspaces.find((entry) => entry.path === repositories[0]) ??
      this.openWorkspaces.find((entry) => entry.repository === repositories[0]);
    if (standsHere && first) await this.openInWorkspace(first);
    void this.refreshOtherWorkspaces();
  }

  // Closing

  #nameOf(path: string): string {
    return this.workspaceTree.find((group) => group.entry.path === path)?.name ?? workspaceName(path);
  }

  /** A test for the folders that belong to a project, and not to another one opened inside it. */
  heldByWorkspace(path: string): (folder: string) => boolean {
    const roots = (group: WorkspaceGroup) => [group.entry.path, ...group.rows.map((row) => row.path)];
    const own = this.workspaceTree.filter((group) => group.entry.path === path).flatMap(roots);
    const others = this.workspaceTree.filter((group) => group.entry.path !== path).flatMap(roots);
    return (folder) => heldBy(folder, own, others);
  }

  /** Closes a project; when agents work in it, only after a yes. */
  async closeWorkspace(path: string): Promise<void> {
    if (!this.openWorkspaces.some((entry) => entry.path === path)) return;
    const held = this.heldByWorkspace(path);
    const agents = this.terminals
      .filter((terminal) => !this.isChatTerminal(terminal.id) && held(terminal.cwd))
      .flatMap((terminal) => this.terminalAgents.get(terminal.id) ?? []);
    if (agents.length === 0) return this.putAwayWorkspace(path);
    const question = projectCloseQuestion(this.#nameOf(path), agents);
    this.closeQuestion = { question, agents, close: () => this.putAwayWorkspace(path) };
  }

  /** Closes a project: its shells end, its tabs keep their places for the day it is opened again. */
  async putAwayWorkspace(path: string): Promise<void> {
    if (!this.openWorkspaces.some((entry) => entry.path === path)) return;
    const name = this.#nameOf(path);
    const held = this.heldByWorkspace(path);

    const isHere = () => path === this.activeWorkspacePath;
    for (const entry of closeTargets(this.openWorkspaces, path)) {
      if (!isHere()) break;
      await this.openInWorkspace(entry);
    }
    const there = !isHere() || (await this.folderExists(this.workspace?.rootPath ?? path));
    if (isHere() && there && this.autoSave) await this.saveAll();
    // Asked again: another project may have been opened while files were written.
    const toWelcome = isHere();

    this.setOpenWorkspaces(removeWorkspace(this.openWorkspaces, path));
    this.pruneRows();
    for (const root of this.sections.keys()) {
      if (root !== NO_ROOT && held(root) && (toWelcome || root !== this.activeRoot)) this.putDownSection(root);
    }
    if (toWelcome) this.leaveForWelcome();
    this.flash(there ? `Closed ${name}. It is still in your recent projects.` : `Closed ${name}. Its folder is gone.`);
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
    this.flushBuffers();
    this.activate(NO_ROOT);
    this.workspace = null;
    this.workspaceSeq += 1;
    this.clearGit(false);
    this.worktrees = [];
    this.clearTree();
    this.clearFind();
    this.leaveDevices();
    removeText(LAST_ROOT_KEY);
    void this.loadRecent();
  }

  /** Ends what a section runs, but keeps its arrangement: its documents come back with it. */
  putDownSection(root: string): void {
    const section = this.sections.get(root);
    if (!section) return;
    const items = allGroups(section.tree).flatMap((group) => group.items);
    const tree = pruneItems(section.tree, (item) => isFile(item) || !this.isChatTerminal(item.id));
    this.amend(root, { tree });
    for (const item of items) {
      if (!isFile(item)) {
        if (!this.isChatTerminal(item.id)) this.closeTerminal(item.id);
        continue;
      }
      const tab = this.tabs.find((open) => open.id === item.id);
      const elsewhere = [...this.sections].some(([other, { tree }]) => other !== root && hasItem(tree, item.id));
      if (tab && !tab.dirty && !elsewhere) this.releaseTab(item.id);
    }
    this.persistLayout();
  }

  /** Forgets the section of a worktree whose folder was removed. */
  dropSection(root: string): void {
    const section = this.sections.get(root);
    if (!section || root === this.activeRoot) return;
    this.sections = new Map([...this.sections].filter(([other]) => other !== root));
    for (const item of allGroups(section.tree).flatMap((group) => group.items)) {
      if (!isFile(item)) {
        if (!this.isChatTerminal(item.id)) this.closeTerminal(item.id);
      } else if (!this.heldAnywhere(item.id)) this.releaseTab(item.id);
    }
    this.persistLayout();
  }
}

const isFile = (item: PaneItem) => item.kind === 'file';

function deepest(rows: WorktreeRow[], directory: string): WorktreeRow | null {
  return rows
    .filter((row) => inside(directory, row.path))
    .reduce<WorktreeRow | null>((best, row) => (best && best.path.length >= row.path.length ? best : row), null);
}
