import { existsSync, type FSWatcher, readFileSync, realpathSync, watch } from 'node:fs';
import { lstat, readdir, stat } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { DiskChanges } from '../../shared/files.ts';
import { inside } from '../../shared/paths.ts';
import { checkoutFolder, gitFolderOf, isCheckout } from '../git/checkout-folder.ts';
import { knownRepository } from '../git/repository.ts';
import { ChangeQueue } from './change-queue.ts';
import { isTemporary } from './documents.ts';
import { ignoredIn, IgnoreRules } from './ignored.ts';

/** Several writes of one file within this time (ms) are one change. */
const GATHERING = 50;
/** Of a larger tree, the rest is watched while the folder is already in use. */
const FOLDERS_AT_START = 1000;
/** Half of what the system lets one user watch: other programs watch too. All watches share it. */
const ROOM = inotifyLimit('max_user_watches', 8192) / 2;
let watched = 0;
/** The main process has other things to do between two bundles of folders. */
const BUNDLE = 100;

/** After an error everything is watched anew, at first after so long (ms) and at last after so long. */
const PAUSE = 1_000;
const LONGEST_PAUSE = 60_000;
/** While the repository of a worktree is away, it is looked for again after so long (ms). */
const AWAY = 2_000;

/** Folders of git's own that say nothing about a checkout's state, or that hold the state of other checkouts. */
const GIT_STORES = new Set(['objects', 'logs', 'hooks', 'lfs', 'modules', 'rr-cache', 'worktrees']);

/** A folder to be watched with all below it, and the checkout whose rules say what git ignores there. */
type Branch = { folder: string; checkout: string };

/**
 * Tells what changes below one folder, whoever changes it.
 *
 * Each folder is watched by itself, and before it is listed: so nothing is missed in folders that are made and
 * filled in one go, as `git checkout` and agents do. What git ignores is left out, or every build would keep the
 * whole program busy; an ignored folder that somebody looks into all the same is added by `follow`.
 *
 * On a Mac all watches of a program share one stream, and from the 4,097th on the system refuses it to all of them. There
 * one watch serves a whole tree; the folders are noted instead, and say which of its events count.
 */
export class FolderWatch {
  /** Each folder whose changes count, with its own watch if it has one. */
  #watchers = new Map<string, FSWatcher | null>();
  /** Those that serve all below a folder. */
  #trees = new Map<string, FSWatcher>();
  #pause = PAUSE;
  #followed = new Set<string>();
  #git: { own: string; shared: string } | null = null;
  /** Checkouts inside this one, by the folder where git keeps their HEAD: a commit there changes them for us. */
  #nested = new Map<string, string>();
  #queue = new ChangeQueue();
  #changed = new Set<string>();
  #renamed = new Set<string>();
  #settling: Promise<void> | null = null;
  #started = () => {};
  #stopped = false;
  /** Which folder stands at the root; null while none does. */
  #place: string | null = null;
  /** Git's files lie elsewhere, and are not there: a disk is away, or somebody is renaming their folder. */
  #isGitAway = false;
  /** Settles when every folder is watched that will be. */
  #whole: Promise<void> = Promise.resolve();
  #leftOut = false;

  /** The system drops what comes beyond this in one burst, and does not say so. */
  #burstLimit = inotifyLimit('max_queued_events', 16384) * 0.75;
  #burst = 0;
  #lost = false;

  private constructor(
    readonly root: string,
    private renamed: (paths: string[]) => void,
    private room: number,
    private byTree: boolean,
  ) {}

  /**
   * Fails when the folder itself cannot be watched. `renamed` is told what may have come or gone.
   * @param share of the room that this watch may fill: whoever is looked at less leaves some to the others
   */
  static async start(
    root: string,
    renamed: (paths: string[]) => void,
    share = 1,
    byTree = process.platform === 'darwin',
  ): Promise<FolderWatch> {
    const started = new FolderWatch(root, renamed, byTree ? Infinity : ROOM * share, byTree);
    started.#place = await placeAt(root);
    started.#isGitAway = isGitAway(root);
    started.#watch(root);
    await new Promise<void>((resolve, reject) => {
      started.#started = resolve;
      started.#whole = started.#watchAll().then(() => started.#tellOfBeginning());
      started.#whole.then(resolve, reject);
    });
    return started;
  }

  /** Waits until all of it is watched. False: there was no room for some folders, whose changes go by unseen. */
  async isWhole(): Promise<boolean> {
    await this.#whole;
    return !this.#leftOut;
  }

  next(ms: number): Promise<DiskChanges | null> {
    if (this.#stopped) return Promise.resolve(null);
    void this.#seeRoot();
    this.#seeGit();
    return this.#queue.next(this.#isGitAway ? Math.min(ms, AWAY) : ms);
  }

  /** A disk that was away comes back, and a folder is made anew in the place of the old one: nobody tells of either. */
  async #seeRoot(): Promise<void> {
    const place = await placeAt(this.root);
    if (place === this.#place || this.#stopped) return;
    this.#place = place;
    if (place !== null) this.#readAgain();
  }

  /** Nothing below the root tells that git's files are there again. */
  #seeGit(): void {
    const wasAway = this.#isGitAway;
    this.#isGitAway = isGitAway(this.root);
    if (wasAway && !this.#isGitAway) this.#readAgain();
  }

  /** Whatever happened went by unseen. */
  #readAgain(): void {
    this.#lost = true;
    this.#changed.add(this.root);
    this.#settling ??= this.#settle();
  }

  /** Adds what changed elsewhere and concerns those who listen here. */
  tell(paths: string[]): void {
    this.#queue.add(paths, paths.length);
  }

  /** Watches a folder that somebody sees, also when git ignores it. */
  follow(folder: string): void {
    if (!inside(folder, this.root)) return;
    void this.#seeRoot();
    if (this.#watchers.has(folder) || this.#isGit(folder)) return;
    this.#followed.add(folder);
    this.#tryToWatch(folder);
  }

  stop(): void {
    this.#stopped = true;
    this.#forgetAll();
    this.#queue.release();
  }

  #watch(folder: string): void {
    if (this.#stopped || this.#watchers.has(folder)) return;
    // What a link leads to lies elsewhere.
    if (this.byTree && !(this.#followed.has(folder) && realpathSync(folder) !== folder)) {
      this.#watchTree(folder);
      this.#watchers.set(folder, null);
      return;
    }
    const watcher = watch(folder, { persistent: false }, (kind, name) =>
      this.#notice(name === null ? folder : join(folder, name), kind === 'rename'),
    );
    watcher.on('error', () => watcher.close());
    this.#watchers.set(folder, watcher);
    watched += 1;
  }

  #watchTree(folder: string): void {
    if ([...this.#trees.keys()].some((tree) => inside(folder, tree))) return;
    const watcher = watch(folder, { persistent: false, recursive: true }, (kind, name) => {
      this.#pause = PAUSE;
      const path = name === null ? folder : join(folder, name);
      if (path === folder || this.#watchers.has(dirname(path))) this.#notice(path, kind === 'rename');
    });
    watcher.on('error', () => void this.#watchAgain());
    this.#trees.set(folder, watcher);
  }

  async #watchAgain(): Promise<void> {
    // The system refuses all at once.
    if (this.#trees.size === 0) return;
    this.#forgetAll();
    const pause = this.#pause;
    this.#pause = Math.min(2 * pause, LONGEST_PAUSE);
    await delay(pause, undefined, { ref: false });
    this.#readAgain();
  }

  /** A folder that has gone meanwhile, or that we may not read, goes unwatched. */
  #tryToWatch(folder: string): boolean {
    try {
      this.#watch(folder);
      return true;
    } catch (error) {
      this.#leftOut ||= (error as NodeJS.ErrnoException).code === 'ENOSPC';
      return false;
    }
  }

  #forget(isGone: (folder: string) => boolean): void {
    for (const [folder, watcher] of this.#watchers) {
      if (!isGone(folder)) continue;
      this.#watchers.delete(folder);
      if (!watcher) continue;
      watcher.close();
      watched -= 1;
    }
  }

  #forgetAll(): void {
    this.#forget(() => true);
    for (const tree of this.#trees.values()) tree.close();
    this.#trees.clear();
  }

  async #watchAll(): Promise<void> {
    // Git's folder mostly lies in it, and needs no tree of its own then.
    this.#tryToWatch(this.root);
    await this.#watchGit();
    await this.#grow([{ folder: this.root, checkout: this.root }]);
    for (const folder of this.#followed) this.#tryToWatch(folder);
  }

  /** What was written in one of many folders before its turn had come went by unseen: git knows of it. */
  #tellOfBeginning(): void {
    if (this.#watchers.size > FOLDERS_AT_START && this.#git) this.#notice(join(this.#git.own, 'index'), false);
  }

  /** A commit made in a terminal changes nothing but git's own files. */
  async #watchGit(): Promise<void> {
    const repository = await knownRepository(this.root).catch(() => null);
    if (!repository) return void (this.#git = null);
    const { gitFolder: own, sharedFolder: shared } = repository;
    this.#git = { own, shared };
    await this.#grow([...new Set([shared, own])].map((folder) => ({ folder, checkout: folder })));
  }

  /** Watches folders with all below them, level by level. What they hold is added to `found`. */
  async #grow(branches: Branch[], found?: Set<string>): Promise<void> {
    const rules = new IgnoreRules(this.root);
    try {
      for (let level = branches; level.length > 0 && !this.#stopped;) {
        const below: Branch[] = [];
        for (let at = 0; at < level.length; at += BUNDLE) {
          const bundle = level.slice(at, at + BUNDLE);
          below.push(...(await Promise.all(bundle.map((branch) => this.#watchBranch(branch, found)))).flat());
          if (this.#watchers.size > FOLDERS_AT_START) this.#started();
        }
        level = await this.#withoutIgnored(below, rules);
      }
    } finally {
      rules.end();
    }
  }

  /** Answers the folders directly below. */
  async #watchBranch({ folder, checkout }: Branch, found?: Set<string>): Promise<Branch[]> {
    this.#leftOut ||= watched > this.room;
    if (watched > this.room || !this.#tryToWatch(folder)) return [];
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    // A checkout inside this one follows its own rules.
    const isOwn = entries.some((entry) => entry.name === '.git') && isCheckout(folder);
    const nearest = isOwn ? folder : checkout;
    if (isOwn && folder !== this.root) this.#watchNested(folder);
    const branches: Branch[] = [];
    for (const entry of entries) {
      const path = join(folder, entry.name);
      found?.add(path);
      if (entry.isDirectory() && !this.#isStore(path)) branches.push({ folder: path, checkout: nearest });
    }
    return branches;
  }

  #watchNested(checkout: string): void {
    const folder = gitFolderOf(checkout);
    if (this.#tryToWatch(folder)) this.#nested.set(folder, checkout);
  }

  async #withoutIgnored(branches: Branch[], rules?: IgnoreRules): Promise<Branch[]> {
    const kept: Branch[] = [];
    for (const checkout of new Set(branches.map((branch) => branch.checkout))) {
      const own = branches.filter((branch) => branch.checkout === checkout);
      const names = own.map((branch) => relative(checkout, branch.folder));
      const ask = () => (checkout === this.root && rules ? rules.ignored(names) : ignoredIn(checkout, names));
      const ignored = this.#isGit(checkout) ? null : await ask();
      kept.push(...own.filter((_, at) => !ignored?.has(names[at]!)));
    }
    return kept;
  }

  #isGit(path: string): boolean {
    if (!this.#git) return false;
    if (inside(path, this.#git.own)) return true;
    // Checkouts may lie inside the folder of the repository that they share.
    const { shared } = this.#git;
    return inside(path, shared) && !(inside(this.root, shared) && inside(path, this.root));
  }

  #isStore(path: string): boolean {
    const name = basename(path);
    if (name === '.git' || path === this.#git?.own || path === this.#git?.shared) return true;
    const parent = dirname(path);
    return GIT_STORES.has(name) && (parent === this.#git?.own || parent === this.#git?.shared);
  }

  #isNoise(path: string): boolean {
    const name = basename(path);
    if (isTemporary(name)) return true;
    if (this.#nested.has(dirname(path))) return name.endsWith('.lock');
    if (!this.#isGit(path)) return false;
    const { own, shared } = this.#git!;
    // What lies beside the shared branches is the state of another checkout.
    return name.endsWith('.lock') || (own !== shared && dirname(path) === shared && name !== 'packed-refs');
  }

  #notice(path: string, renamed: boolean): void {
    if (this.#burst++ === 0) setImmediate(() => (this.#burst = 0));
    if (this.#burst > this.#burstLimit) this.#lost = true;
    else if (this.#isNoise(path)) return;
    const nested = this.#nested.get(dirname(path));
    this.#changed.add(nested ?? path);
    if (renamed && !nested) this.#renamed.add(path);
    this.#settling ??= this.#settle();
  }

  async #settle(): Promise<void> {
    while (this.#changed.size > 0 && !this.#stopped) {
      await delay(GATHERING, undefined, { ref: false });
      const changed = this.#changed;
      const renamed = this.#renamed;
      const lost = this.#lost;
      this.#changed = new Set();
      this.#renamed = new Set();
      this.#lost = false;
      // Whatever goes wrong here, the page reads everything again and misses nothing.
      await this.#take(changed, renamed, lost).catch(() => this.#queue.add([], 0, true));
    }
    this.#settling = null;
  }

  async #take(changed: Set<string>, renamed: Set<string>, lost: boolean): Promise<void> {
    if (lost) {
      this.#forgetAll();
      await this.#watchAll();
    } else if (renamed.size > 0) {
      await this.#adapt(renamed, changed);
    }
    const paths = [...changed];
    const told = paths.map((path) => this.#belowRoot(path));
    this.#queue.add(told, told.length, lost);

    const rules = paths.filter((path) => basename(path) === '.gitignore');
    this.renamed(lost ? [this.root] : [...rules, ...renamed].filter((path) => !this.#isGit(path)));
    // They may let in folders that were left out.
    if (rules.length > 0) await this.#watchAll();
  }

  /** Follows folders that came, went or have a new name. What the new ones hold has changed as well. */
  async #adapt(renamed: Set<string>, changed: Set<string>): Promise<void> {
    // A watcher stays with its folder, wherever that moves, and would go on telling its old name.
    const gone = new Set([...renamed].filter((path) => this.#watchers.has(path)));
    if (gone.size > 0) this.#forget((folder) => isBelowOneOf(folder, gone));

    const folders = (await foldersAmong(renamed)).filter((path) => !this.#isStore(path));
    const branches = folders.map((folder) => ({ folder, checkout: this.#checkoutOf(folder) }));
    await this.#grow(await this.#withoutIgnored(branches), changed);

    if (renamed.has(join(this.root, '.git'))) await this.#watchGit();
    for (const folder of this.#followed) {
      if (this.#watchers.has(folder) || !isBelowOneOf(folder, renamed) || !this.#tryToWatch(folder)) continue;
      for (const name of await readdir(folder).catch(() => [])) changed.add(join(folder, name));
    }
  }

  #checkoutOf(folder: string): string {
    if (this.#isGit(folder)) return folder;
    let checkout = dirname(folder);
    while (checkout !== this.root && inside(checkout, this.root) && !isCheckout(checkout)) checkout = dirname(checkout);
    return checkout;
  }

  /** Git's files may lie elsewhere; for those who listen they are all in the folder's own ".git". */
  #belowRoot(path: string): string {
    if (inside(path, this.root) || !this.#git) return path;
    const { own, shared } = this.#git;
    return join(this.root, '.git', relative(inside(path, own) ? own : shared, path));
  }
}

/** From so many on, one look at their folder takes less time than one at each of them. */
const MANY_SIBLINGS = 100;

async function foldersAmong(paths: Iterable<string>): Promise<string[]> {
  const siblings = new Map<string, Set<string>>();
  for (const path of paths) {
    const parent = dirname(path);
    siblings.set(parent, (siblings.get(parent) ?? new Set()).add(basename(path)));
  }
  const found = await Promise.all([...siblings].map(([parent, names]) => foldersIn(parent, names)));
  return found.flat();
}

async function foldersIn(parent: string, names: Set<string>): Promise<string[]> {
  if (names.size >= MANY_SIBLINGS) {
    const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
    return entries.flatMap((entry) => (entry.isDirectory() && names.has(entry.name) ? join(parent, entry.name) : []));
  }
  const paths = [...names].map((name) => join(parent, name));
  const found = await Promise.all(paths.map((path) => lstat(path).catch(() => null)));
  return paths.filter((_, at) => found[at]?.isDirectory());
}

const placeAt = (folder: string): Promise<string | null> =>
  stat(folder).then(
    ({ dev, ino }) => `${dev} ${ino}`,
    () => null,
  );

function isGitAway(folder: string): boolean {
  const checkout = checkoutFolder(folder);
  return checkout !== null && !existsSync(gitFolderOf(checkout));
}

function isBelowOneOf(path: string, folders: Set<string>): boolean {
  for (let at = path; ; at = dirname(at)) {
    if (folders.has(at)) return true;
    if (at === dirname(at)) return false;
  }
}

function inotifyLimit(name: string, otherwise: number): number {
  try {
    return Number(readFileSync(`/proc/sys/fs/inotify/${name}`, 'utf8')) || otherwise;
  } catch {
    return otherwise;
  }
}
