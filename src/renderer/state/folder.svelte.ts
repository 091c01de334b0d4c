/** The open folder: where it is, and who is told when the window leaves it or its files change. */
import type { DiskChanges } from '../../shared/files.ts';
import type { OpenedWorkspace } from '../../shared/folder.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { nameOf } from '../files/paths.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { Listeners } from './listeners.ts';

/** How the window came to where it is now. */
export type Move = {
  /** Null: to the welcome screen. */
  root: string | null;
  /** Between two checkouts of one repository the device and the variant stay with the developer. */
  sameRepository: boolean;
  keepConsoles: boolean;
};

/** Where the window is going. */
export type Target = {
  root: string;
  /** What the developer knows it by. */
  name: string;
  /** The checkout that the panel shows as chosen on the way. */
  row: string;
  /** Whoever asked for it does nothing else: what they type on the way is for what comes up there. */
  isAwaited?: boolean;
};

/** Whether something is about a file, by its absolute path. */
export type Concerned = (path: string) => boolean;

export class Folder {
  workspace = $state<OpenedWorkspace | null>(null);
  /** Raised when the window moves to another folder: an answer about the one left is dropped. */
  workspaceSeq = 0;

  /** The window stands elsewhere now: whoever keeps something of the folder left forgets it, and asks for nothing yet. */
  readonly moved = new Listeners<[Move]>();
  /** Git is about to write files here: what is typed goes to disk first, and what cannot stops it. */
  readonly willChange = new Listeners<[Concerned], Promise<Outcome>>();
  /** Asks for what is typed into files here and not on disk yet, by path. */
  readonly unsaved = new Listeners<[], string[]>();
  /** Somebody changed files here. */
  readonly changed = new Listeners<[DiskChanges]>();

  constructor(private notice: Notice) {}

  /**
   * The requests about the folder on screen. Taken before the work begins, they stay with it while the window moves on;
   * whoever has waited compares them with those of now before saying anything about what is on screen.
   */
  get here(): typeof tarvik {
    if (!this.workspace) return tarvik;
    const { rootPath } = this.workspace;
    const here = tarvik.at(rootPath);
    this.#roots.set(here, rootPath);
    return here;
  }

  readonly #roots = new WeakMap<typeof tarvik, string>();

  /** The folder that the window is on its way to; its panes may be on screen already. */
  target = $state.raw<Target | null>(null);

  /** The window begins to go there. */
  readonly setsOut = new Listeners<[root: string]>();
  readonly #onTheWay = new Set<() => void>();

  setOut(target: Target): void {
    this.#turnTo(target);
    this.setsOut.tell(target.root);
  }

  /** Wherever it led to. A newer move has a target of its own. */
  endMove(target: Target): void {
    if (this.target === target) this.#turnTo(null);
  }

  #turnTo(target: Target | null): void {
    this.target = target;
    for (const tell of this.#onTheWay) tell();
  }

  /** Settled once the window stands where it is going now, at once where it stands still; false: it never came there. */
  async arrives(): Promise<boolean> {
    const root = this.target?.root;
    if (root === undefined) return true;
    while (this.target?.root === root) {
      await new Promise<void>((resolve) => {
        const tell = () => (this.#onTheWay.delete(tell), resolve());
        this.#onTheWay.add(tell);
      });
    }
    return this.target === null && this.workspace?.rootPath === root;
  }

  /** Whether these requests are about what the developer has before them. */
  isHere(requests: typeof tarvik): boolean {
    return requests === this.here && this.target === null;
  }

  /** What is said of work in a folder that the window has left meanwhile names that folder. */
  said(text: string, about: typeof tarvik): string {
    const root = this.isHere(about) ? undefined : this.#roots.get(about);
    return root === undefined ? text : `${nameOf(root)}: ${text}`;
  }

  start(): void {
    tarvik.onFilesChanged((changes) => {
      if (this.workspace) this.changed.tell(changes);
    });
  }

  moveTo(workspace: OpenedWorkspace | null, how: Partial<Move> = {}): void {
    this.workspace = workspace;
    // Another one may have been asked for meanwhile.
    if (!workspace || workspace.rootPath === this.target?.root) this.#turnTo(null);
    this.workspaceSeq += 1;
    this.moved.tell({ root: workspace?.rootPath ?? null, sameRepository: false, keepConsoles: false, ...how });
  }

  /**
   * Runs what writes files here, once nothing typed can be lost by it.
   * @param concerned what cannot be saved stops it only where it is about these files
   */
  async changing<T>(action: () => Promise<Outcome<T>>, concerned: Concerned = () => true): Promise<Outcome<T>> {
    const answers = await Promise.all(this.willChange.tell(concerned));
    const refusal = answers.find((answer) => !answer.ok);
    return refusal ? ({ ok: false, error: refusal.error } as Outcome<T>) : action();
  }

  /** One of which nothing can be learned counts as there. */
  async exists(folder: string): Promise<boolean> {
    const [stamp] = await tarvik.fileStamps([folder]).catch(() => []);
    return stamp?.exists ?? true;
  }

  copyPath(path: string, relative: boolean): void {
    this.notice.copyText(relative ? this.relative(path) : path, 'Path copied');
  }

  /** A path as it reads inside the open folder. */
  relative(path: string): string {
    const root = this.workspace?.rootPath;
    return root !== undefined && path.startsWith(`${root}/`) ? path.slice(root.length + 1) : path;
  }
}
