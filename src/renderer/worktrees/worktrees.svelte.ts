/** The open projects and the checkouts of each, as the panel lists them. */
import type { TerminalSession } from '../../shared/terminals.ts';
import type { BranchPull, GitHubRepo } from '../../shared/github.ts';
import type { FoundRepository, WorktreeConfig, WorktreeRow } from '../../shared/worktrees.ts';
import { inside, movedPath } from '../../shared/paths.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { NO_ROOT } from '../panes/stored-layout.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import { outOfSight } from '../state/background-pace.ts';
import { keepAgain } from '../state/keeper.ts';
import { writeText, readJson } from '../state/storage.ts';
import type { Arrangement } from './arrangement.svelte.ts';
import { changesSince, type Displaced, type Place, type Places, readSeen, SEEN_KEY } from './displaced.ts';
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
/** One whose disk does not answer for so long (ms) keeps the rows last read: the others do not wait for it. */
const PATIENCE_MS = 5_000;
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
    folder.changed.add(() => this.#lookAtPlace());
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
  /** The folder on screen may have gone, or been renamed. */
  readonly missed = new Listeners();
  /**
   * A worktree was moved or removed, and not by the window: what stood there belongs elsewhere now. Of several that are
   * moved, what makes room is told of first.
   */
  readonly displaced = new Listeners<[Displaced]>();
  /** One that was gone stands in its old folder again, as when its disk is back: only what has left it is to return. */
  readonly returned = new Listeners<[Displaced]>();
  /** Another worktree stands where one was removed: what is left of that one is `left`, and not for the next. */
  readonly replaced = new Listeners<[folder: string, left: string]>();
  /** All that was displaced since they were read last has been told of: these were moved, from where to where. */
  readonly settled = new Listeners<[moved: readonly Displaced[]]>();
  #seen = readSeen(readJson(SEEN_KEY));
  /** By repository: when the list that was read last was asked for. An older one may arrive after it. */
  readonly #askedAt = new Map<string, number>();
  /** When the window was last come back to. */
  #focusedAt = 0;
  #readingOthers: Promise<void> | null = null;
  readonly #listing = new Map<string, Promise<WorktreeRow[][]>>();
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
    const rows = this.arrangement.arranged(this.rowsFor(entry.path), entry.repository);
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
    if (!this.docks.isOpen('worktrees')) return void this.#lookAtPlace();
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
    const asked = performance.now();
    let rows = await this.folder.here.worktrees.list().catch(() => null);
    const isGone = rows?.length === 0 && this.rows.length > 0 && !(await this.folder.exists(root));
    // git cannot be asked in a folder that is gone, but its repository tells where that went.
    if (isGone && repository) rows = (await tarvik.worktrees.listFor([repository]).catch(() => null))?.[0] ?? [];
    if (!rows || root !== this.folder.workspace?.rootPath) return;
    // Nobody tells anything about the checkouts any more.
    if (!isGone || rows.length > 0) {
      const project = this.openProjects[this.activeProjectIndex];
      if (project && !this.#isNewest(project, asked)) return;
      this.rows = withUnchanged(rows, this.rows);
      this.learnActiveRepository();
      this.#findDisplaced(this.openProjects[this.activeProjectIndex], rows);
      void this.#refreshPulls(rows);
    }
    // git lets anybody remove the worktree that the window stands in; another checkout may hold its place.
    if (!rows.some((row) => row.path === root && !row.prunable)) this.missed.tell();
  }

  /** Reads where all worktrees are now, also those of folded projects. */
  async readAll(): Promise<void> {
    const here = Promise.race([this.refreshWorktrees(), passed(PATIENCE_MS)]);
    await Promise.all([here, this.refreshOtherProjects({ folded: true })]);
  }

  /**
   * A file was read in another worktree than the one that stands in its place now: has that one moved? False while
   * nobody can tell.
   * @param record of the one that stands there now
   */
  async findMoved(path: string, record: string | undefined): Promise<boolean> {
    await this.readAll();
    const row = this.worktreeHolding(path);
    return !row || row.prunable || row.record === record;
  }

  #isNewest({ path, repository }: ProjectEntry, asked: number): boolean {
    const key = repository ?? path;
    if (asked < (this.#askedAt.get(key) ?? 0)) return false;
    this.#askedAt.set(key, asked);
    return true;
  }

  /** Worktrees are moved and removed by plain git, too, and by whoever has their disk. */
  #findDisplaced(project: ProjectEntry | undefined, rows: WorktreeRow[]): void {
    // What the window itself removes ends with it.
    if (project && !this.busy) this.#follow(project.repository ?? project.path, rows);
  }

  /** Somebody may have moved it since the last start, or moved another one there: before anything begins there. */
  async findLast(root: string): Promise<void> {
    const seen = Object.entries(this.#seen).filter(([, places]) => Object.keys(places).length > 0);
    // Without an answer nobody can tell.
    const record = seen.length > 0 ? await tarvik.worktrees.recordAt(root).catch(() => undefined) : undefined;
    if (record === undefined) return;
    for (const [repository, places] of seen) {
      const last = Object.entries(places).find(([, { path, isGone }]) => !isGone && inside(root, path));
      const before = record === null ? undefined : places[record];
      const hasCome = before !== undefined && !inside(root, before.path);
      if ((last?.[0] ?? record) === record && !hasCome) continue;
      const [rows] = await tarvik.worktrees.listFor([repository]).catch(() => []);
      if (rows) this.#follow(repository, rows);
    }
  }

  #follow(repository: string, rows: WorktreeRow[]): void {
    const before = this.#seen[repository] ?? {};
    const { places, gone, taken, anew, back, moved, steps } = changesSince(before, rows);
    if (JSON.stringify(places) === JSON.stringify(before)) return;
    this.#remember(repository, places);
    for (const one of gone) this.displaced.tell(one);
    for (const folder of taken) this.#makeRoom(folder);
    for (const folder of anew) keepAgain(folder);
    for (const one of steps) this.#displace(one);
    for (const one of back) this.returned.tell(one);
    if (gone.length + moved.length > 0) this.settled.tell(moved);
    if (taken.length + moved.length === 0) return;
    const left = taken.map((folder): [string, null] => [folder, null]);
    const now = [...left, ...moved.map(({ from, to }): [string, string] => [from, to])];
    // Then they have their own names.
    void tarvik.worktrees.follow(now).then(
      () => this.refreshWorktrees(),
      () => {},
    );
  }

  /** A repository's own folder was renamed, of which git keeps no record. */
  followRename(from: string, to: string): void {
    const now = (path: string) => movedPath(path, from, to);
    const moved = (rows: WorktreeRow[]) => rows.map((row) => ({ ...row, path: now(row.path) }));
    this.rows = moved(this.rows);
    this.otherRows = new Map([...this.otherRows].map(([path, rows]) => [now(path), moved(rows)]));
    const list = this.openProjects.map((entry) => {
      const { path, repository } = entry;
      return { ...entry, path: now(path), repository: repository && now(repository) };
    });
    // It may have been opened by its new name already.
    this.setOpenProjects(list.filter(({ path }, at) => list.findIndex((other) => other.path === path) === at));
    const one = { record: '', from, to, isGone: false };
    this.#displace(one);
    this.settled.tell([one]);
    void tarvik.worktrees.follow([[from, to]]).catch(() => {});
  }

  #displace(one: Displaced): void {
    this.sections.moveRoots(one.from, one.to);
    this.arrangement.move(one.from, one.to);
    this.displaced.tell(one);
  }

  #remember(repository: string, places: Places): void {
    this.#seen = { ...this.#seen, [repository]: places };
    writeText(SEEN_KEY, JSON.stringify(this.#seen));
  }

  #makeRoom(folder: string): void {
    const left = `${folder} (removed)`;
    this.sections.moveRoots(folder, left);
    this.arrangement.forget(folder);
    this.replaced.tell(folder, left);
    // The window is about to leave the one that it shows.
    const unseen = [...this.sections.byRoot.keys()].filter((root) => root !== this.sections.activeRoot);
    for (const root of unseen) if (inside(root, left)) this.sections.forget(root);
  }

  /** A worktree is new there: what is left of one that stood there before is not for it. */
  begin(path: string): void {
    if (this.#forgetPlace((place) => place.isGone === true && place.path === path)) this.#makeRoom(path);
  }

  /** The window comes to a folder before anybody has listed what stands there: it may be a removed one's. */
  async meet(root: string): Promise<void> {
    const left = Object.values(this.#seen).flatMap((places) => Object.entries(places));
    const gone = left.filter(([, { path, isGone }]) => isGone && inside(root, path));
    if (gone.length === 0) return;
    const record = await tarvik.worktrees.recordAt(root).catch(() => null);
    // Its disk may be there again.
    if (!gone.some(([known]) => known === record)) for (const [, { path }] of gone) this.begin(path);
  }

  /** Answers whether there was any. */
  #forgetPlace(isMeant: (place: Place) => boolean): boolean {
    let has = false;
    for (const [repository, places] of Object.entries(this.#seen)) {
      const others = Object.entries(places).filter(([, place]) => !isMeant(place));
      if (others.length === Object.keys(places).length) continue;
      this.#remember(repository, Object.fromEntries(others));
      has = true;
    }
    return has;
  }

  /** Nobody reads the list while it is closed: has somebody moved or removed the worktree on screen? */
  async #lookAtPlace(): Promise<void> {
    const row = this.activeWorktree;
    if (!row || row.main) return void this.missed.tell();
    const record = await tarvik.worktrees.recordAt(row.path).catch(() => row.record);
    if ((record ?? undefined) !== row.record) await this.refreshWorktrees();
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
   * somebody needs to know. Who does waits for a reading that goes on, for its rows may be old.
   */
  async refreshOtherProjects({ folded = false } = {}): Promise<void> {
    if (this.#readingOthers && !folded) return this.#readingOthers;
    const before = this.#readingOthers ?? Promise.resolve();
    const reading = before.then(() => this.#readOthers(folded)).catch(() => {});
    this.#readingOthers = reading;
    await reading;
    if (this.#readingOthers === reading) this.#readingOthers = null;
  }

  async #readOthers(folded: boolean): Promise<void> {
    const isDue = ({ path, collapsed }: ProjectEntry) => folded || !collapsed || !this.otherRows.has(path);
    const wanted = this.openProjects.filter((entry) => isDue(entry) && !this.isLive(entry.path));
    if (wanted.length === 0) return;
    const asked = performance.now();
    const answers = await Promise.all(wanted.map(({ path }) => this.#listOf(path)));
    const gone = await foldersGone(wanted.filter(({ repository }, at) => repository && answers[at]?.length === 0));
    const known = new Map(this.otherRows);
    let list = gone.reduce(withoutCheckout, this.openProjects);
    const read: [path: string, rows: WorktreeRow[]][] = [];
    for (const [at, entry] of wanted.entries()) {
      const { path } = entry;
      const rows = answers[at];
      const before = known.get(path) ?? [];
      // The window has just come to it: were this answer the newest, the list on screen would stay empty.
      const isArriving = path === this.activeProject && rows?.length;
      if (!rows || isArriving || this.isLive(path) || !this.#isNewest(entry, asked)) continue;
      read.push([path, rows]);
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
    for (const [path, rows] of read) {
      const entry = this.openProjects.find((open) => open.path === path);
      if (entry && !this.isLive(path)) this.#findDisplaced(entry, rows);
    }
  }

  /** Null: it has not answered in time. It is not asked again before it has. */
  async #listOf(path: string): Promise<WorktreeRow[] | null> {
    const listing =
      this.#listing.get(path) ?? tarvik.worktrees.listFor([path]).finally(() => this.#listing.delete(path));
    this.#listing.set(path, listing);
    return Promise.race([listing.then(([rows]) => rows ?? null).catch(() => null), passed(PATIENCE_MS)]);
  }

  /** Its folder has just been removed. */
  forgetRow(path: string): void {
    const others = (rows: WorktreeRow[]) => rows.filter((row) => row.path !== path);
    this.rows = others(this.rows);
    this.otherRows = new Map([...this.otherRows].map(([entry, rows]) => [entry, others(rows)]));
    this.#changeList(withoutCheckout(this.openProjects, path));
    this.#forgetPlace((place) => place.path === path);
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

const passed = (ms: number) => new Promise<null>((resolve) => setTimeout(() => resolve(null), ms));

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
