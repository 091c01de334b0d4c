/** Who is signed in to GitHub, and the pull requests that concern them. */
import type {
  GitHubAccount,
  ProjectAccount,
  PullRequestLists,
  SignInResult,
  SignInStart,
} from '../../shared/github.ts';
import { isRecent } from '../../shared/recent.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { answered, failureText } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Branches } from '../git/branches.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Remotes } from '../git/remotes.svelte.ts';
import type { Settings } from '../settings/settings.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { readText, writeText } from '../state/storage.ts';

const SCOPE_KEY = 'tarvik.github.pullScope';
const REFRESH_KEY = 'tarvik.github.autoRefresh';
const TICK = 15_000;
const EVERY_SEEN = 60_000;
const EVERY_UNSEEN = 5 * EVERY_SEEN;

type Scope = PullRequestLists['scope'];
type Code = Exclude<SignInStart, { error: string }>;

export class GitHub {
  accounts = $state.raw<GitHubAccount[]>([]);
  /** Names of those whose tokens lie in a keyring that was not opened. */
  locked = $state.raw<string[]>([]);
  /** As whom the repository on screen works. */
  project = $state.raw<ProjectAccount | null>(null);
  /** Whether one can sign in by a code. */
  deviceFlow = $state(false);
  /** Whether a sign-in outlasts the program. */
  persistent = $state(true);
  /** The code that waits to be entered on GitHub's pages. */
  deviceCode = $state.raw<Code | null>(null);
  /** A sign-in is being started, or a token looked at. */
  busy = $state(false);
  /** Why the last sign-in failed. */
  error = $state<string | null>(null);

  /** The lists last fetched; null before that. A failure leaves them as they were, and says so in their `error`. */
  pulls = $state.raw<PullRequestLists | null>(null);
  pullsLoading = $state(false);
  pullScope = $state<Scope>(readText(SCOPE_KEY) === 'all' ? 'all' : 'repo');
  autoRefresh = $state(readText(REFRESH_KEY) !== 'false');

  readonly active = $derived(this.accounts.find(({ id }) => id === this.project?.accountId) ?? null);

  /** The newest reading of the accounts, and the newest fetch of the lists: an answer to an earlier one is dropped. */
  #reading = 0;
  #fetch = 0;
  /** What the lists were fetched for. */
  #fetchedFor: string | null = null;
  #fetchedAt = 0;
  /** The folder for which the accounts were read last. */
  #readFor: string | null = null;

  constructor(
    private notice: Notice,
    private settings: Settings,
    private folder: Folder,
    private docks: Docks,
    private git: Git,
    private remotes: Remotes,
    private branches: Branches,
  ) {
    folder.moved.add(({ sameRepository }) => {
      if (!sameRepository) this.#forgetLists();
    });
    // The first status of a folder comes before whatever GitHub has to say of it.
    git.refreshed.add(({ root }) => {
      if (root === this.#readFor || root !== git.here.root) return;
      this.#readFor = root;
      void this.refresh();
    });
    docks.shown.add((view) => {
      if (view === 'pulls') this.refreshPullsIfOlder(TICK);
    });
  }

  start(): void {
    addEventListener('focus', () => void this.refresh());
    tarvik.github.onAccounts(() => void this.refresh(true));
    setInterval(() => this.tick(), TICK);
  }

  #forgetLists(): void {
    this.#fetchedFor = null;
    this.#fetchedAt = 0;
    this.pulls = null;
    // An answer that is still on its way is about something else.
    this.#fetch += 1;
    this.pullsLoading = false;
  }

  /** Reads who is signed in, and fetches the lists when they are old or about something else. */
  async refresh(accountsChanged = false): Promise<void> {
    const reading = ++this.#reading;
    const { here } = this.folder;
    const state = await here.github.state().catch(() => null);
    if (!state || reading !== this.#reading || here !== this.folder.here) return;
    this.accounts = state.accounts;
    this.locked = state.locked;
    this.project = state.project;
    this.deviceFlow = state.deviceFlow;
    this.persistent = state.persistent;
    if (state.accounts.length === 0) return this.#forgetLists();
    const { repository, rootPath } = this.folder.workspace ?? {};
    // The worktrees of a repository share its lists.
    const wanted = `${repository ?? rootPath ?? ''} ${state.project?.accountId}`;
    if (wanted === this.#fetchedFor && !accountsChanged) return this.refreshPullsIfOlder(EVERY_SEEN / 2);
    this.#forgetLists();
    this.#fetchedFor = wanted;
    void this.refreshPulls();
  }

  async refreshPulls(): Promise<void> {
    if (this.accounts.length === 0) return;
    const fetch = ++this.#fetch;
    this.pullsLoading = true;
    const answer = await this.folder.here.github.pullRequests(this.pullScope).catch(() => null);
    if (fetch !== this.#fetch) return;
    this.pullsLoading = false;
    this.#fetchedAt = Date.now();
    if (!answer) return;
    const isEmptied = answer.fetchedAt === 0 && this.pulls !== null;
    this.pulls = isEmptied ? { ...this.pulls!, error: answer.error } : answer;
  }

  refreshPullsIfOlder(age: number): void {
    if (this.accounts.length > 0 && !isRecent(this.#fetchedAt, age)) void this.refreshPulls();
  }

  tick(): void {
    if (this.autoRefresh && !this.pullsLoading) this.refreshPullsIfOlder(this.#every);
  }

  get #every(): number {
    return this.docks.isOpen('pulls') ? EVERY_SEEN : EVERY_UNSEEN;
  }

  setPullScope(scope: Scope): void {
    this.pullScope = scope;
    writeText(SCOPE_KEY, scope);
    void this.refreshPulls();
  }

  setAutoRefresh(on: boolean): void {
    this.autoRefresh = on;
    writeText(REFRESH_KEY, String(on));
    if (on) this.refreshPullsIfOlder(this.#every);
  }

  /** By a code that is entered on GitHub's pages. */
  async signIn(): Promise<void> {
    this.error = null;
    this.busy = true;
    const begun = await tarvik.github.beginSignIn().catch((error) => ({ error: failureText(error) }));
    this.busy = false;
    if ('error' in begun) {
      this.error = begun.error;
      return;
    }
    this.deviceCode = begun;
    const result: SignInResult = await answered(() => tarvik.github.completeSignIn());
    // It was cancelled, or another one was begun.
    if (this.deviceCode !== begun) return;
    this.deviceCode = null;
    if (result.ok) return this.refresh(true);
    if (!result.cancelled) this.error = result.error;
  }

  cancelSignIn(): void {
    tarvik.github.cancelSignIn();
    this.deviceCode = null;
    this.error = null;
  }

  /** False: it was refused, and `error` says why. */
  async addToken(token: string): Promise<boolean> {
    this.error = null;
    this.busy = true;
    const result = await answered(() => tarvik.github.addToken(token));
    this.busy = false;
    if (!result.ok) {
      this.error = result.error;
      return false;
    }
    await this.refresh(true);
    return true;
  }

  signOut(accountId: number): Promise<void> {
    return this.#change(() => tarvik.github.signOut(accountId));
  }

  /** Has the repository on screen work as an account; null: as its commit e-mail says. */
  pin(accountId: number | null): Promise<void> {
    return this.#change(() => this.folder.here.github.pin(accountId));
  }

  unlock(): Promise<void> {
    return this.#change(() => tarvik.github.unlock());
  }

  async #change(change: () => Promise<void>): Promise<void> {
    await change().catch((error) => this.notice.refuse(failureText(error)));
    await this.refresh(true);
  }

  /** Whoever reads it has left the place where it was said. */
  forgetError(): void {
    this.error = null;
  }

  openSettings(): void {
    this.settings.open('github');
  }

  /** Brings a pull request's branch here, as it is on GitHub now. */
  async checkOut(branch: string): Promise<void> {
    const checkout = this.git.here;
    const remote = this.pulls?.repo?.remote;
    if (remote === undefined) return;
    const there = `${remote}/${branch}`;
    // Without what is new there, one would try old code and take it for the new.
    if (!(await this.remotes.fetch(remote))) return;
    if (this.git.here !== checkout)
      return this.notice.refuse(`The window has moved on: ${branch} was not checked out.`);
    // A fork often has an old branch of that name.
    if (!(await this.branches.checkout(`refs/remotes/${there}`)) || this.git.here !== checkout) return;
    // It may have been here before, and have gone on there since.
    const { status, git } = checkout;
    if (status?.upstream === there) {
      if (!status.behind) return;
      if (!status.ahead) return this.remotes.pull();
      const how = `Pull to merge them, or reset ${branch} to the newest commit in the log of ${there}.`;
      return this.notice.refuse(`${branch} is not as it is on GitHub: both have gone on. ${how}`);
    }
    // One that tracks nothing is taken as it is.
    const [mine, theirs] = await Promise.all([git.revParse('HEAD'), git.revParse(`refs/remotes/${there}`)]);
    if (mine !== theirs) this.notice.refuse(`The ${branch} that was here already is not as it is on GitHub.`);
  }
}
