/**
 * The history in the bottom panel: one branch's, every branch's, or what two branches lack of each other. It follows
 * the repository while it is on screen, and keeps showing what was asked for.
 */
import { type LogCommit, refOf } from '../../shared/git.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { failureText } from '../failure.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Reports } from '../git/reports.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { readFlag, writeFlag } from '../state/storage.ts';

const LOG_ALL_KEY = 'tarvik.log.all';
const LOG_LIMIT = 200;
const LOG_ALL_LIMIT = 500;

type Comparison = {
  current: string;
  other: string;
  /** What `other` has and `current` lacks. */
  incoming: LogCommit[];
  outgoing: LogCommit[];
};

/** What the log shows, and how far down one was. */
type Place = { ref: string | null; all: boolean; other: string | null; commit: string | null; top: number };

export class GitLog {
  /** Newest first, each before its parents; null until the first answer. */
  commits = $state.raw<LogCommit[] | null>(null);
  selectedCommit = $state<string | null>(null);
  /** The ref of the branch on show; null means the one that is checked out. */
  logRef = $state<string | null>(null);
  logAll = $state(readFlag(LOG_ALL_KEY));
  compare = $state.raw<Comparison | null>(null);

  /** Each list ends there, and says so. */
  readonly limit = $derived(this.logAll && !this.compare ? LOG_ALL_LIMIT : LOG_LIMIT);
  /** How far down the view stands. */
  top = $state(0);
  /** Where one came from to a branch or a comparison. */
  #trail: Place[] = [];
  /** The ref of the branch to compare with, before the comparison is there. */
  #other: string | null = null;
  /** Raised by every read and every move: only the newest answer is shown. */
  #reading = 0;
  /** Where the branches stood when the log was read. */
  #readAt = '';

  constructor(
    private folder: Folder,
    private sections: Sections,
    private docks: Docks,
    private reports: Reports,
    private git: Git,
  ) {
    folder.moved.add(() => this.#forget());
    git.refreshed.add((checkout) => checkout === git.here && this.#follow());
    docks.shown.add((view) => {
      if (view === 'git') this.#follow();
    });
  }

  #forget(): void {
    this.#reading += 1;
    this.#readAt = '';
    this.commits = null;
    this.selectedCommit = null;
    this.logRef = null;
    this.compare = this.#other = null;
    this.#trail = [];
  }

  get #standing(): string {
    const { status, branches } = this.git.here;
    return [status?.branch, ...branches.map((branch) => `${refOf(branch)} ${branch.tip}`)].join('\n');
  }

  #follow(): void {
    const { status, branches } = this.git.here;
    const isGone = (ref: string | null) => ref !== null && !branches.some((branch) => refOf(branch) === ref);
    if (isGone(this.#other)) this.#other = null;
    if (isGone(this.logRef)) this.logRef = null;
    const isShown = this.sections.panelVisible && this.sections.bottomView === 'git';
    if (isShown && status?.isRepository && this.#readAt !== this.#standing) void this.refreshLog();
  }

  async refreshLog(): Promise<void> {
    const reading = ++this.#reading;
    this.#readAt = this.#standing;
    try {
      const show = this.#other === null ? await this.#read() : await this.#compared(this.#other);
      if (reading === this.#reading) show();
    } catch (error) {
      if (reading !== this.#reading) return;
      this.commits ??= [];
      this.reports.fail('Read the log', failureText(error));
    }
  }

  /** Reads, and answers how to show what was read. */
  async #read(): Promise<() => void> {
    const { git } = this.folder.here;
    const commits = this.logAll
      ? await git.logGraph(LOG_ALL_LIMIT)
      : await git.logGraph(LOG_LIMIT, this.logRef ?? 'HEAD');
    return () => {
      this.compare = null;
      this.commits = commits;
    };
  }

  async #compared(other: string): Promise<() => void> {
    const { git } = this.folder.here;
    const current = this.git.here.head;
    const [incoming, outgoing] = await Promise.all([
      git.log(LOG_LIMIT, `${current}..${other}`),
      git.log(LOG_LIMIT, `${other}..${current}`),
    ]);
    return () => {
      this.logRef = null;
      this.compare = { current, other, incoming, outgoing };
    };
  }

  setLogAll(on: boolean): Promise<void> {
    this.logAll = on;
    writeFlag(LOG_ALL_KEY, on);
    return this.openLogFor(null, on);
  }

  /** Shows the history of a branch, or of the one checked out. */
  openLogFor(ref: string | null, all = ref === null && this.logAll, asked?: number): Promise<void> {
    if (ref === null) this.#trail = [];
    else this.#leave();
    this.#other = null;
    this.logRef = ref;
    this.logAll = all;
    return this.#show(asked);
  }

  /** Shows a commit beside the log, which may not reach so far back. */
  async openCommit(hash: string): Promise<void> {
    const asked = performance.now();
    const { here } = this.git;
    const commit = await here.git.revParse(`${hash}^{commit}`);
    if (here !== this.git.here) return;
    if (this.compare || this.logRef !== null || this.commits === null) await this.openLogFor(null, this.logAll, asked);
    else this.docks.show('git', asked);
    if (here === this.git.here) this.selectedCommit = commit;
  }

  compareWith(other: string): Promise<void> {
    this.#leave();
    this.#other = other;
    return this.#show();
  }

  #leave(): void {
    const { logRef: ref, logAll: all, selectedCommit: commit, top } = this;
    this.#trail.push({ ref, all, other: this.#other, commit, top });
  }

  /** Answers how far down one was there. */
  async back(): Promise<number> {
    const place = this.#trail.pop() ?? { ref: null, all: readFlag(LOG_ALL_KEY), other: null, commit: null, top: 0 };
    this.#other = place.other;
    this.logRef = place.ref;
    this.logAll = place.all;
    await this.#show();
    this.selectedCommit = place.commit;
    return place.top;
  }

  #show(asked?: number): Promise<void> {
    const read = this.refreshLog();
    this.docks.show('git', asked);
    return read;
  }
}
