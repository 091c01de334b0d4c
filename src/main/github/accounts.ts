import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitCheckout } from '../../core/core.ts';
import { OutsideFiles } from '../../core/files/outside.ts';
import { type Keyring, KeyringError } from '../../desktop/keyring.ts';
import { whileLocked } from '../../desktop/lock.ts';
import type { GitHubAccount, GitHubState, ProjectAccount, SignInResult } from '../../shared/github.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { Turns } from '../../shared/turns.ts';
import { JsonFile } from '../profile/json-file.ts';
import { type GitHubApi, Unreachable } from './github-api.ts';
import { lendToken } from './lend-token.ts';
import { numberIn, objectIn, type Reply, textIn } from './reply.ts';

const SERVICE = 'Tarvik GitHub';
const NOREPLY = 'users.noreply.github.com';

type HeldAccount = { account: GitHubAccount; token: string };
/** Without a token, its keyring was locked: it comes back with the keyring. */
type KnownAccount = { account: GitHubAccount; token: string | null };
/** The account that a repository works as, by the repository's folder. */
type Pins = Record<string, number>;
type Stored = { accounts: GitHubAccount[]; pins: Pins };

interface Surroundings {
  profile: string;
  keyring: Keyring;
  api: GitHubApi;
  /** The main checkout: what is chosen for it holds in its worktrees. */
  repositoryOf(git: GitCheckout): Promise<string | null>;
  /** Somebody has signed in or out in another window, or chosen an account there. */
  changedElsewhere(): void;
}

/**
 * Who is signed in to GitHub, and as whom each repository works. Tokens lie in the keyring alone. Two windows may share a
 * profile, each with a main process of its own: what stands on disk is the truth, and every change is made to that.
 */
export class GitHubAccounts {
  #file: JsonFile<Stored>;
  /** In the order in which they signed in. */
  #known: KnownAccount[] = [];
  #pins: Pins = {};
  /** Some are on disk. */
  #areStored = false;
  #turns = new Turns();
  /** By what one sees that the file is still as it was read or written last. */
  #stamp: string | null | undefined;
  /** Somebody has declined to open the keyring: they are asked again only when they want to. */
  #isClosed = false;
  #persistent: Promise<boolean> | undefined;

  constructor(private surroundings: Surroundings) {
    this.#file = new JsonFile(join(surroundings.profile, 'github.json'), storedIn, { mode: 0o600, indent: '\t' });
    new OutsideFiles(() => void this.#load().catch(console.error)).follow(this.#file.path);
  }

  /** Whether a sign-in outlasts this run. Nobody is asked for a password to find out. */
  persistent(): Promise<boolean> {
    return (this.#persistent ??= this.surroundings.keyring.exists());
  }

  #load(): Promise<void> {
    return this.#turns.next(() => this.#look());
  }

  async #look(): Promise<void> {
    const stamp = await this.#stampNow();
    if (stamp === this.#stamp) return;
    const isFirst = this.#stamp === undefined;
    const { accounts, pins } = await this.#file.read();
    const before = new Map(this.#known.map(({ account, token }) => [account.id, token]));
    this.#stamp = stamp;
    this.#pins = pins;
    this.#areStored = accounts.length > 0;
    this.#known = accounts.map((account) => ({ account, token: before.get(account.id) ?? null }));
    if (!this.#isClosed) await this.#openAll();
    if (!isFirst) this.surroundings.changedElsewhere();
  }

  async #stampNow(): Promise<string | null> {
    const facts = await stat(this.#file.path, { bigint: true }).catch(() => null);
    return facts && [facts.ino, facts.size, facts.mtimeNs].join(' ');
  }

  /** Takes the tokens out of the keyring. Whoever declines to open it is not asked again for the next one. */
  async #openAll(): Promise<void> {
    const { keyring } = this.surroundings;
    this.#isClosed = false;
    for (const known of this.#known) {
      try {
        known.token = await keyring.get(SERVICE, String(known.account.id));
      } catch {
        this.#isClosed = true;
        return;
      }
      if (known.token === null) this.#known = this.#known.filter((one) => one !== known);
    }
  }

  /** Asks for the keyring once more, which somebody has declined to open. */
  async unlock(): Promise<void> {
    await this.#load();
    await this.#turns.next(() => this.#openAll());
  }

  async held(): Promise<HeldAccount[]> {
    await this.#load();
    return this.#known.filter((known): known is HeldAccount => known.token !== null);
  }

  async state(git: GitCheckout): Promise<Omit<GitHubState, 'deviceFlow'>> {
    const held = await this.held();
    const locked = this.#known.filter(({ token }) => token === null).map(({ account }) => account.login);
    // Looking for a keyring takes a program of its own, at each start: only whoever has signed in pays for it.
    const isUsed = this.#known.length > 0;
    const [project, persistent] = await Promise.all([this.#project(git), isUsed ? this.persistent() : true]);
    return { accounts: held.map(({ account }) => account), locked, project, persistent };
  }

  async #project(git: GitCheckout): Promise<ProjectAccount | null> {
    const root = git.gitRoot();
    if (root === null) return null;
    const [held, email, pinned] = await Promise.all([this.held(), git.gitEmail(), this.#pinOf(git, root)]);
    const isHeld = held.some(({ account }) => account.id === pinned);
    if (pinned !== undefined && isHeld) return { root, email, accountId: pinned, source: 'pinned', stalePin: false };
    const address = normalised(email ?? '');
    const match = address === '' ? undefined : held.find(({ account }) => account.emails.includes(address));
    const stalePin = pinned !== undefined;
    if (match) return { root, email, accountId: match.account.id, source: 'email', stalePin };
    return { root, email, accountId: null, source: 'none', stalePin };
  }

  async #pinOf(git: GitCheckout, root: string): Promise<number | undefined> {
    await this.#load();
    if (Object.keys(this.#pins).length === 0) return undefined;
    return this.#pins[root] ?? this.#pins[(await this.surroundings.repositoryOf(git)) ?? root];
  }

  /** The account that fits a repository; null when none does. */
  async #fitting(git: GitCheckout): Promise<HeldAccount | null> {
    const held = await this.held();
    if (held.length === 0) return null;
    const id = (await this.#project(git))?.accountId;
    return held.find(({ account }) => account.id === id) ?? null;
  }

  /** As whom GitHub is asked about a repository: the account that fits it, else the first. */
  async heldFor(git: GitCheckout): Promise<HeldAccount | null> {
    return (await this.#fitting(git)) ?? (await this.held())[0] ?? null;
  }

  /**
   * Has `send` reach GitHub as the account that fits the repository. One that fits nobody is left to the developer's own
   * keys and helpers. Refused where the repository's own settings would let a stranger read the token.
   */
  async reaching<Told>(
    git: GitCheckout,
    send: (env?: Record<string, string>) => Promise<Outcome<Told>>,
  ): Promise<Outcome<Told>> {
    const fitting = await this.#fitting(git);
    if (!fitting) return send();
    const [setting, ...others] = await git.gitUnverifiedBy();
    if (setting === undefined) return lendToken(fitting.token, send);
    const why = `Nothing was sent: with this repository's own setting ${setting} a stranger could read your GitHub token.`;
    return { ok: false, error: [why, 'Remove it from the repository first.', ...others].join('\n\n') };
  }

  async pin(git: GitCheckout, accountId: number | null): Promise<void> {
    const root = git.gitRoot();
    if (root === null) return;
    const repository = (await this.surroundings.repositoryOf(git)) ?? root;
    await this.#change(() => {
      const { [root]: _, [repository]: __, ...others } = this.#pins;
      this.#pins = accountId === null ? others : { ...others, [repository]: accountId };
    });
  }

  async signOut(accountId: number): Promise<void> {
    // In a keyring that stays locked it is of use to nobody.
    await this.surroundings.keyring.delete(SERVICE, String(accountId)).catch(() => {});
    await this.#change(() => {
      this.#known = this.#known.filter(({ account }) => account.id !== accountId);
      this.#pins = Object.fromEntries(Object.entries(this.#pins).filter(([, id]) => id !== accountId));
    });
  }

  /** Signs in whoever the token belongs to. Nothing is kept once `stop` was given. */
  async adopt(token: string, stop?: AbortSignal): Promise<SignInResult> {
    try {
      const account = await this.#ownerOf(token);
      if (typeof account === 'string') return { ok: false, error: account };
      await this.#load();
      if (stop?.aborted) return CANCELLED;
      if (!(await this.#store(account, token)))
        return { ok: false, error: 'The token could not be saved to the keychain.' };
      const placeNow = () => this.#known.findIndex((one) => one.account.id === account.id);
      // A keyring that had to be opened first may have taken its time.
      if (stop?.aborted) {
        const before = this.#known[placeNow()]?.token;
        await (before ? this.#store(account, before) : this.surroundings.keyring.delete(SERVICE, String(account.id)));
        return CANCELLED;
      }
      const known = { account, token };
      await this.#change(() => {
        const at = placeNow();
        this.#known = at < 0 ? [...this.#known, known] : this.#known.with(at, known);
      });
      return { ok: true, account };
    } catch (error) {
      if (error instanceof Unreachable) return { ok: false, error: error.message };
      throw error;
    }
  }

  /** Without a keyring it is kept in memory. */
  async #store({ id }: GitHubAccount, token: string): Promise<boolean> {
    try {
      await this.surroundings.keyring.set(SERVICE, String(id), token);
      this.#persistent = Promise.resolve(true);
      return true;
    } catch (error) {
      if (!(error instanceof KeyringError && error.absent)) return false;
      this.#persistent = Promise.resolve(false);
      return true;
    }
  }

  /** The account, or why there is none. */
  async #ownerOf(token: string): Promise<GitHubAccount | string> {
    const { api } = this.surroundings;
    const { status, ok, body, scopes } = await api.get(token, '/user');
    if (status === 401) return 'GitHub did not accept that token.';
    const [id, login] = [numberIn(body['id']), textIn(body['login'])];
    if (!ok || id === null || login === null) return `GitHub answered ${status} when asked who this is.`;
    // A token may not be allowed to read them: the public one and GitHub's own are known all the same.
    const listed = await api.get(token, '/user/emails').catch(() => null);
    const mine = Array.isArray(listed?.json) ? listed.json.map(objectIn) : [];
    return {
      id,
      login,
      name: textIn(body['name']),
      avatarUrl: textIn(body['avatar_url']) ?? '',
      emails: emailsOf(id, login, body, mine),
      scopes: (scopes ?? '').split(',').flatMap((scope) => scope.trim() || []),
    };
  }

  /** Changes who is known, or for what, as it is on disk now. */
  async #change(change: () => void): Promise<void> {
    // Nobody waits for a question of the keyring under the lock.
    await this.#load();
    await this.#turns.next(async () => {
      // Whoever signs out while the keyring is away is not to be signed in again when it is back.
      if (!this.#areStored && !(await this.persistent())) return change();
      await whileLocked(`${this.#file.path}.lock`, async () => {
        await this.#look();
        change();
        const content = { accounts: this.#known.map(({ account }) => account), pins: this.#pins };
        await this.#file.update(() => content);
        this.#areStored = content.accounts.length > 0;
        this.#stamp = await this.#stampNow();
      });
    });
  }
}

export const CANCELLED = { ok: false, error: 'Sign-in was cancelled.', cancelled: true } as const;

const normalised = (email: string) => email.trim().toLowerCase();

function emailsOf(id: number, login: string, user: Reply, listed: Reply[]): string[] {
  const name = login.toLowerCase();
  const verified = listed.filter((entry) => entry['verified'] !== false).map((entry) => entry['email']);
  const known = [user['email'], ...verified].map((email) => normalised(textIn(email) ?? '')).filter(Boolean);
  return [...new Set([`${id}+${name}@${NOREPLY}`, `${name}@${NOREPLY}`, ...known])];
}

function storedIn(found: unknown): Stored {
  const { accounts, pins } = objectIn(found);
  return {
    accounts: Array.isArray(accounts) ? accounts.flatMap(accountIn) : [],
    pins: Object.fromEntries(
      Object.entries(objectIn(pins)).filter((pin): pin is [string, number] => typeof pin[1] === 'number'),
    ),
  };
}

function accountIn(stored: unknown): GitHubAccount[] {
  if (!isRecord(stored) || typeof stored['id'] !== 'number') return [];
  const texts = (value: unknown) => (Array.isArray(value) ? value.filter((one) => typeof one === 'string') : []);
  return [
    {
      id: stored['id'],
      login: textIn(stored['login']) ?? String(stored['id']),
      name: textIn(stored['name']),
      avatarUrl: textIn(stored['avatarUrl']) ?? '',
      emails: texts(stored['emails']),
      scopes: texts(stored['scopes']),
    },
  ];
}
