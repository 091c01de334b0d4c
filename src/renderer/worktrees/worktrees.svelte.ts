/** The open projects and the checkouts of each, as the panel lists them. */
import type { TerminalSession } from '../../shared/terminals.ts';
import type { BranchPull, GitHubRepo } from '../../shared/github.ts';
import type { FoundRepository, WorktreeConfig, WorktreeRow } from '../../shared/worktrees.ts';
import { inside } from '../../shared/paths.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { NO_ROOT } from '../panes/stored-layout.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import { outOfSight } from '../state/background-pace.ts';
import { writeText, readJson } from '../state/storage.ts';
import type { Arrangement } from './arrangement.svelte.ts';
import { type Displaced, displacedSince, readSeen, SEEN_KEY } from './displaced.ts';
import { type PullsKey, pullsDue, pullsKey } from './pull-polling.ts';
import { arrangeRows, pinBase, type RowBlock } from './row-order.ts';
import {
  addProject,
  allowRepositories,
  declineRepositories,
  groupName,
  heldBy,
  learnRepository,
  ownerOf,
  parseProjects,
  removeProject,
  setCollapsed,
  withoutCheckout,
  folderName,
  PROJECTS_KEY,
  worktreeTitle,
  type ProjectEntry,
} from './project-list.ts';

/** An open project as the panel draws it. */
export type OpenProject = {
  entry: ProjectEntry;
  name: string;
  current: boolean;
  rows: WorktreeRow[];
  /** Its rows are those of the repository on screen, read as they change. */
  live: boolean;
  /** Repositories found inside a plain folder, while they may be offered. */
  suggestion: FoundRepository[] | null;
};

/** The newest pull request of a row's branch, and where it is. */
export type RowPull = BranchPull & { repo: GitHubRepo };

const WATCH_MS = 3_000;
const SCAN_AFTER_MS = 1_000;
/** The other projects are read with every third look at the one on screen. */
const OTHERS_EVERY = 3;
/** The main process reads no more at once. */
const MOST_LISTED = 16;
const NO_CONFIG: WorktreeConfig = { root: '', setup: '', agent: '' };

export class Worktrees {
  constructor(
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private docks: Docks,
    private arrangement: Arrangement,
  ) {
    folder.moved.add(({ root, sameRepository }) => {
      if (root === null) this.rows = [];
      if (sameRepository) return;
      // What is typed there belongs to the project left.
      this.settingsOpen = false;
      this.config = NO_CONFIG;
    });
    folder.changed.add(({ paths, bulk }) => {
      const root = folder.workspace?.rootPath;
      if (root === undefined || root !== this.activeProject || this.rows.length > 0) return;
      // Somebody may have cloned a repository into it; or a log grows there all day.
      const isNear = (path: string) => path.slice(root.length + 1).split('/').length <= 2;
      if (!bulk && !paths.some(isNear)) return;
      this.#scanSoon ??= setTimeout(() => {
        this.#scanSoon = undefined;
        if (root === this.activeProject) void this.scanFolder(root);
      }, SCAN_AFTER_MS);
    });
    docks.shown.add((view) => {
      if (view !== 'worktrees') return;
      void this.refreshWorktrees();
      void this.refreshOtherProjects();
      this.follow();
    });
  }

  openProjects = $state.raw<ProjectEntry[]>(parseProjects(readJson(PROJECTS_KEY)));
  /** The checkouts of the repository on screen, its own first. */
  rows = $state.raw<WorktreeRow[]>([]);
  /** By entry: the rows last seen of the projects that are not on screen. */
  otherRows = $state.raw<ReadonlyMap<string, WorktreeRow[]>>(new Map());
  foundRepositories = $state.raw<ReadonlyMap<string, FoundRepository[]>>(new Map());
  /** The settings of the repository on screen. */
  config = $state.raw<WorktreeConfig>(NO_CONFIG);
  settingsOpen = $state(false);
  /** By row. */
  pulls = $state.raw<ReadonlyMap<string, RowPull>>(new Map());
  /** A worktree is being made or removed: nobody begins with another meanwhile. */
  busy = $state(false);
  /** A project was opened that was not in the list. */
  readonly added = new Listeners();
  /** The folder on screen is in no checkout that git knows: it may have gone. */
  readonly missed = new Listeners();
  /** A worktree was moved or removed, and not by the window: what stood there belongs elsewhere now. */
  readonly displaced = new Listeners<[Displaced]>();
  #seen = readSeen(readJson(SEEN_KEY));
  /** The folders that were told of as gone. A record of them stays until somebody prunes it. */
  readonly #gone = new Set<string>();
  /** When the window was last come back to. */
  #focusedAt = 0;
  #readingOthers = false;
  #scanSoon: ReturnType<typeof setTimeout> | undefined;
  #pullsAsked = new Map<string, PullsKey & { at: number }>();
  #watching: ReturnType<typeof setInterval> | null = null;

  readonly cachedCheckouts = $derived(
    new Map([...this.otherRows].map(([path, rows]) => [path, rows.map((row) => row.path)])),
  );
  readonly activeProjectIndex = $derived.by(() =>
    this.folder.workspace ? this.#ownerOf(this.folder.workspace.rootPath, this.folder.workspace.repository) : -1,
  );
  readonly activeProject = $derived(this.openProjects[this.activeProjectIndex]?.path ?? null);
  /** Its own checkout; a bare one has none, and one of its worktrees stands for it. */
  readonly liveRepository = $derived.by(() =>
    this.folder.workspace && this.#isCurrent(this.folder.workspace.rootPath, this.folder.workspace.repository)
      ? (this.#mainCheckout() ?? this.rows[0]!.path)
      : null,
  );
  /** What was last seen of the project on screen from elsewhere is old. */
  readonly #checkouts = $derived.by(() => [
    ...this.rows,
    ...[...this.otherRows].flatMap(([path, rows]) => (this.isLive(path) ? [] : rows)),
  ]);
  readonly projectRows = $derived(this.openProjects.map((entry) => this.#groupOf(entry)));

  #mainCheckout(): string | null {
    return this.rows.find((row) => row.main)?.path ?? null;
  }

  /** Whether a root is a checkout of the repository on screen, or lies in one. */
  #isCurrent(root: string, repository: string | null = null): boolean {
    return checkoutOf(this.rows, root, repository) !== null;
  }

  #ownerOf(root: string, repository: string | null = null): number {
    const current = this.#isCurrent(root, repository);
    return ownerOf(this.openProjects, {
      root,
      repository: current ? this.#mainCheckout() : repository,
      checkouts: current ? this.rows.map((row) => row.path) : [],
      cached: this.cachedCheckouts,
    });
  }

  isLive(path: string): boolean {
    if (this.liveRepository === null) return false;
    // A repository may lie in the folder of another one.
    const known = this.openProjects.find((entry) => entry.path === path)?.repository;
    if (known && this.#mainCheckout() !== null) return known === this.liveRepository;
    return path === this.liveRepository || this.#isCurrent(path);
  }

  /** Of every project it is known, or was known once, what checkouts it has. */
  get hasReadAll(): boolean {
    return this.openProjects.every(({ path }) => this.isLive(path) || this.otherRows.has(path));
  }

  rowsFor(path: string): WorktreeRow[] {
    return this.isLive(path) ? this.rows : (this.otherRows.get(path) ?? []);
  }

  #groupOf(entry: ProjectEntry): OpenProject {
    const rows = this.arrangement.arranged(this.rowsFor(entry.path));
    const found = entry.offerRepositories ? (this.foundRepositories.get(entry.path) ?? []) : [];
    return {
      entry,
      name: groupName(entry, rows),
      current: entry.path === this.activeProject,
      rows,
      live: this.isLive(entry.path),
      suggestion: found.length > 0 ? found : null,
    };
  }

  setOpenProjects(list: ProjectEntry[]): void {
    this.openProjects = list;
    writeText(PROJECTS_KEY, JSON.stringify(list));
  }

  /** Forgets the rows of projects that are no longer open. */
  pruneRows(): void {
    const open = new Set(this.openProjects.map((entry) => entry.path));
    const kept = [...this.otherRows].filter(([path]) => open.has(path));
    if (kept.length < this.otherRows.size) this.otherRows = new Map(kept);
  }

  /** The panel's side of a move: the rows left are kept, those last seen of the project arrived in come back. */
  enterProject(root: string, repository: string | null = null): void {
    const left = this.activeProject;
    if (left !== null && this.isLive(left) && this.rows.length > 0) {
      const rows = this.rows.map((row) => ({ ...row, active: false }));
      this.otherRows = new Map(this.otherRows).set(left, rows);
    }
    if (this.#ownerOf(root, repository) < 0) {
      this.setOpenProjects(addProject(this.openProjects, root, repository));
      this.added.tell();
    }
    if (!this.#isCurrent(root, repository)) {
      const cached = [...this.otherRows.values()].find((rows) => checkoutOf(rows, root, repository)) ?? [];
      const here = deepest(cached, root);
      this.rows = cached.map((row) => ({ ...row, active: row === here }));
    }
  }

  setBusy(busy: boolean): void {
    this.busy = busy;
  }

  // The rows of the projects

  /** The window is worked in again: whoever sees the list sees it as it is now. */
  catchUp(): void {
    this.#focusedAt = Date.now();
    if (!this.docks.isOpen('worktrees')) return;
    void this.refreshWorktrees();
    void this.refreshOtherProjects();
  }

  /** Reads the checkouts of the repository on screen. It runs every few seconds: what fails is tried again. */
  async refreshWorktrees(): Promise<void> {
    const root = this.folder.workspace?.rootPath;
    if (root === undefined) {
      this.rows = [];
      return;
    }
    const { repository } = this.folder.workspace!;
    let rows = await this.folder.here.worktrees.list().catch(() => null);
    const isGone = rows?.length === 0 && this.rows.length > 0 && !(await this.folder.exists(root));
    // git cannot be asked in a folder that is gone, but its repository tells where that went.
    if (isGone && repository) rows = (await tarvik.worktrees.listFor([repository]).catch(() => null))?.[0] ?? [];
    if (!rows || root !== this.folder.workspace?.rootPath) return;
    // Nobody tells anything about the checkouts any more.
    if (!isGone || rows.length > 0) {
      const before = this.rows;
      this.rows = withUnchanged(rows, before);
      this.learnActiveRepository();
      this.#findDisplaced(this.openProjects[this.activeProjectIndex], rows, before);
      void this.#refreshPulls(rows);
    }
    // git lets anybody remove the worktree that the window stands in; another checkout may hold its place.
    if (!rows.some((row) => row.path === root && !row.prunable)) this.missed.tell();
  }

  /** Worktrees are moved and removed by plain git, too, and by whoever has their disk. */
  #findDisplaced(project: ProjectEntry | undefined, rows: WorktreeRow[], before: WorktreeRow[] = []): void {
    // What the window itself removes ends with it.
    if (!project || this.busy) return;
    const repository = project.repository ?? project.path;
    const { places, displaced } = displacedSince(this.#seen[repository] ?? {}, rows);
    if (JSON.stringify(places) !== JSON.stringify(this.#seen[repository])) {
      this.#seen = { ...this.#seen, [repository]: places };
      writeText(SEEN_KEY, JSON.stringify(this.#seen));
    }
    for (const { path, prunable } of rows) if (!prunable) this.#gone.delete(path);
    for (const one of displaced) {
      if (this.#gone.has(one.from) && one.isGone) continue;
      if (one.isGone) this.#gone.add(one.from);
      else this.#bringAlong(one, before.find(({ path }) => path === one.from)?.label);
      this.displaced.tell(one);
    }
  }

  /** A worktree is the same one in its new folder. */
  #bringAlong({ from, to }: Displaced, label: string | undefined): void {
    this.sections.moveRoots(from, to);
    this.arrangement.move(from, to);
    if (label === undefined) return;
    void tarvik.worktrees.rename(to, label);
    void tarvik.worktrees.rename(from, '');
  }

  /** Looks again and again as long as somebody sees the list. */
  follow(): void {
    if (!this.docks.isOpen('worktrees')) return;
    void this.loadConfig().catch(() => {});
    let ticks = 0;
    this.#watching ??= setInterval(() => {
      if (!this.docks.isOpen('worktrees')) {
        clearInterval(this.#watching!);
        this.#watching = null;
      } else if (!outOfSight('worktrees')) {
        void this.refreshWorktrees();
        if (++ticks % OTHERS_EVERY === 0) void this.refreshOtherProjects();
      }
    }, WATCH_MS);
  }

  async loadConfig(): Promise<void> {
    const root = this.folder.workspace?.rootPath;
    const config = await this.folder.here.worktrees.config();
    if (root === this.folder.workspace?.rootPath) this.config = config;
  }

  /** The form begins with what is stored now. */
  async toggleSettings(): Promise<void> {
    if (this.settingsOpen) return void (this.settingsOpen = false);
    const project = this.activeProject;
    await this.loadConfig().catch(() => {});
    if (project !== this.activeProject) return;
    this.expandActiveProject();
    this.settingsOpen = true;
  }

  /** Fails when they cannot be stored. */
  async saveConfig(changes: Partial<WorktreeConfig>): Promise<void> {
    const root = this.folder.workspace?.rootPath;
    const config = await this.folder.here.worktrees.setConfig(changes);
    if (root === this.folder.workspace?.rootPath) this.config = config;
  }

  async #refreshPulls(rows: WorktreeRow[]): Promise<void> {
    const project = (rows.find((row) => row.main) ?? rows[0])?.path;
    if (project === undefined) return;
    const key = pullsKey(rows);
    const now = Date.now();
    if (!pullsDue(this.#pullsAsked.get(project), key, now, this.#focusedAt)) return;
    this.#pullsAsked.set(project, { ...key, at: now });
    const branches = key.branches === '' ? [] : key.branches.split('\n');
    const answer = await tarvik.github.branchPulls(project, branches).catch(() => null);
    if (!answer || answer.error !== null) return;
    const { repo, pulls } = answer;
    const next = new Map(this.pulls);
    for (const { path, branch } of rows) {
      const pull = branch !== null && repo ? pulls[branch] : undefined;
      if (pull) next.set(path, { ...pull, repo: repo! });
      else next.delete(path);
    }
    if (JSON.stringify([...next]) !== JSON.stringify([...this.pulls])) this.pulls = next;
  }

  /** A project's rows as they are drawn and moved: those whose pull requests build on each other as one. */
  blocksOf(group: OpenProject): RowBlock[] {
    return pinBase(arrangeRows(group.rows, this.pulls));
  }

  /** Runs the project's set-up command in a worktree again. */
  async setupWorktree(path: string): Promise<void> {
    // The command of its own project, wherever the window is by now.
    const outcome = await tarvik.at(path).worktrees.setup(path);
    if (!outcome.ok) return this.notice.refuse(outcome.error || 'Setup could not be started.');
    await this.refreshWorktrees();
    this.docks.show('run');
  }

  /** Two entries of one repository, its own checkout and a worktree opened by hand, become one. */
  learnActiveRepository(): void {
    const main = this.#mainCheckout();
    if (!main || !this.activeProject || !this.#isCurrent(this.activeProject)) return;
    this.#changeList(learnRepository(this.openProjects, this.activeProjectIndex, main));
  }

  #changeList(list: ProjectEntry[]): void {
    if (JSON.stringify(list) === JSON.stringify(this.openProjects)) return;
    this.setOpenProjects(list);
    this.pruneRows();
  }

  /**
   * Reads the checkouts of the other projects: of folded ones once, for agents may work or be owed there, unless
   * somebody needs to know.
   */
  async refreshOtherProjects({ folded = false } = {}): Promise<void> {
    const isDue = ({ path, collapsed }: ProjectEntry) => folded || !collapsed || !this.otherRows.has(path);
    const wanted = this.openProjects.filter((entry) => isDue(entry) && !this.isLive(entry.path));
    if (this.#readingOthers || wanted.length === 0) return;
    this.#readingOthers = true;
    try {
      const paths = wanted.map((entry) => entry.path);
      const parts = Array.from({ length: Math.ceil(paths.length / MOST_LISTED) }, (_, at) =>
        tarvik.worktrees.listFor(paths.slice(at * MOST_LISTED, (at + 1) * MOST_LISTED)),
      );
      const answers = (await Promise.all(parts)).flat();
      const gone = await foldersGone(wanted.filter(({ repository }, at) => repository && answers[at]?.length === 0));
      const seen = this.otherRows;
      const known = new Map(seen);
      let list = gone.reduce(withoutCheckout, this.openProjects);
      for (const [at, { path }] of wanted.entries()) {
        const rows = answers[at];
        const before = known.get(path) ?? [];
        if (!rows || this.isLive(path)) continue;
        // A folder that is gone has no checkouts: that says nothing about the others.
        const left = gone.includes(path) ? before.map((row) => (row.main ? { ...row, prunable: true } : row)) : rows;
        known.set(path, withUnchanged(left, before));
        void this.#refreshPulls(rows);
        const main = rows.find((row) => row.main)?.path;
        const index = list.findIndex((entry) => entry.path === path);
        if (!main || index < 0 || list[index]!.repository === main) continue;
        const listed = list.some((entry) => entry.repository === main);
        list = listed ? removeProject(list, path) : learnRepository(list, index, main);
      }
      if (JSON.stringify([...known]) !== JSON.stringify([...this.otherRows])) this.otherRows = known;
      this.#changeList(list);
      for (const entry of this.openProjects) {
        const at = wanted.findIndex(({ path }) => path === entry.path);
        if (answers[at] && !this.isLive(entry.path)) this.#findDisplaced(entry, answers[at], seen.get(entry.path));
      }
    } catch {
      // The rows last seen stay.
    } finally {
      this.#readingOthers = false;
    }
  }

  /** Its folder has just been removed. */
  forgetRow(path: string): void {
    const others = (rows: WorktreeRow[]) => rows.filter((row) => row.path !== path);
    this.rows = others(this.rows);
    this.otherRows = new Map([...this.otherRows].map(([entry, rows]) => [entry, others(rows)]));
    this.#changeList(withoutCheckout(this.openProjects, path));
  }

  /** The deepest checkout, of any open project, that holds a folder. */
  worktreeHolding(directory: string): WorktreeRow | null {
    return deepest(this.#checkouts, directory);
  }

  /** Whether a shell stands on a checkout's row, and not on that of one nested in it. */
  onRow(terminal: Pick<TerminalSession, 'cwd'>, path: string): boolean {
    return inside(terminal.cwd, path) && (this.worktreeHolding(terminal.cwd)?.path ?? path) === path;
  }

  /** The checkout that a tab's file belongs to, when it is another than the one on screen. */
  elsewhere(target: string): string | null {
    if (this.sections.activeRoot === NO_ROOT || !target || inside(target, this.sections.activeRoot)) return null;
    const row = deepest(this.rows, target);
    return row && worktreeTitle(row);
  }

  /** False: it lies in another checkout of the repository on screen, which may stand in a folder of this one. */
  isOfActive(target: string): boolean {
    return deepest(this.rows, target)?.active ?? true;
  }

  /** The checkout of the repository on screen that the window stands in. */
  get activeWorktree(): WorktreeRow | null {
    const { workspace } = this.folder;
    return workspace && checkoutOf(this.rows, workspace.rootPath, workspace.repository ?? null);
  }

  toggleProject(path: string): void {
    const entry = this.openProjects.find((listed) => listed.path === path);
    if (!entry) return;
    this.setOpenProjects(setCollapsed(this.openProjects, path, !entry.collapsed));
    if (entry.collapsed && path !== this.activeProject) void this.refreshOtherProjects();
  }

  expandActiveProject(): void {
    const path = this.activeProject;
    if (path !== null) this.setOpenProjects(setCollapsed(this.openProjects, path, false));
  }

  /** The folder on screen is no repository, and has no checkouts; repositories may lie in it. */
  showPlainFolder(root: string): void {
    this.rows = [];
    if (this.activeProject === root) void this.scanFolder(root);
  }

  /** Looks for repositories directly inside a plain folder; they are only offered. */
  async scanFolder(path: string): Promise<void> {
    try {
      const found = await tarvik.worktrees.findRepositories(path);
      this.foundRepositories = new Map(this.foundRepositories).set(path, found);
    } catch {
      // What was found before stays offered.
    }
  }

  /** The no to the offer to open them. */
  keepAsFolder(path: string): void {
    this.setOpenProjects(declineRepositories(this.openProjects, path));
  }

  /** Asks again. */
  async findRepositoriesIn(path: string): Promise<void> {
    this.setOpenProjects(allowRepositories(this.openProjects, path));
    await this.scanFolder(path);
    if (this.foundRepositories.get(path)?.length) return;
    this.notice.refuse(`No git repositories directly inside ${folderName(path)}.`);
  }

  projectName(path: string): string {
    return this.projectRows.find((group) => group.entry.path === path)?.name ?? folderName(path);
  }

  /** A test for the folders that belong to a project, and not to another one opened inside it. */
  heldByProject(path: string): (folder: string) => boolean {
    const roots = (group: OpenProject) => [group.entry.path, ...group.rows.map((row) => row.path)];
    const own = this.projectRows.filter((group) => group.entry.path === path).flatMap(roots);
    const others = this.projectRows.filter((group) => group.entry.path !== path).flatMap(roots);
    return (folder) => heldBy(folder, own, others);
  }
}

async function foldersGone(entries: ProjectEntry[]): Promise<string[]> {
  if (entries.length === 0) return [];
  const paths = entries.map(({ path }) => path);
  const stamps = await tarvik.fileStamps(paths);
  return paths.filter((_, at) => stamps[at]?.exists === false);
}

/** The new rows, of which those that say nothing new are the old ones: they are not drawn again. */
function withUnchanged(rows: WorktreeRow[], old: WorktreeRow[]): WorktreeRow[] {
  const known = new Map(old.map((row) => [JSON.stringify(row), row]));
  const next = rows.map((row) => known.get(JSON.stringify(row)) ?? row);
  return next.length === old.length && next.every((row, at) => row === old[at]) ? old : next;
}

/** The checkout that a folder belongs to. The folder's repository may be another one, which lies in a checkout. */
function checkoutOf(rows: WorktreeRow[], folder: string, repository: string | null): WorktreeRow | null {
  const row = deepest(rows, folder);
  if (!row || repository === null || repository === row.path) return row;
  return inside(folder, repository) && inside(repository, row.path) ? null : row;
}

export function deepest<Place extends { path: string }>(rows: readonly Place[], directory: string): Place | null {
  return rows
    .filter((row) => inside(directory, row.path))
    .reduce<Place | null>((best, row) => (best && best.path.length >= row.path.length ? best : row), null);
}
