import { existsSync, readFileSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitStatus } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { Turns } from '../../shared/turns.ts';
import { configPairs, configVariables } from '../../shared/git-config.ts';
import { checkoutFolder, sharedFolderOf, worktreeRecord } from './checkout-folder.ts';
import { onceUnlocked, removeLeftLock } from './index-lock.ts';
import { tidyReplay } from './replay.ts';
import { withoutPrograms } from './repository-programs.ts';
import { GitError, haveHooks, runGit, saidByGit, type GitResult, type GitRun } from './run-git.ts';
import { namesIn, textsIn } from './texts.ts';

/** What the index holds of the files that a status lists, and the name that one was renamed from. */
export type KnownEntries = Map<string, { versions: string[]; from?: string }>;

type ReadOptions = {
  input?: string | Uint8Array;
  /** Refusals that only mean "there is none"; the answer is then empty. */
  none?: RegExp;
};

/** How git says that a revision does not exist, an unborn HEAD among them. */
export const NO_REVISION =
  /unknown revision|bad revision|bad object|invalid object name|not a valid object name|needed a single revision/i;

/** They take the index's lock first: refused for it, they have changed nothing. */
const LOCK_FIRST = ['update-index', 'checkout-index', 'reset'];
const IS_LOCKED = /index\.lock': File exists/;

/** One checkout of a repository. Everything git does in it goes through here. */
export class Repository {
  /** Changes of this checkout happen one after another: git itself would refuse the second one. */
  readonly turns = new Turns();
  /** The status read last, and how the checkout was marked before that reading began. */
  lastStatus: { status: GitStatus; index: KnownEntries; marks: string; readAt: number } | null = null;
  #running = new Map<AbortController, GitRun['kind']>();
  #marker: string;
  /** What the ".git" of a linked worktree says: it goes where its folder goes. */
  #link: string | null;
  #noObject: string | undefined;

  constructor(
    /** The checkout's top folder; a linked worktree has its own. */
    readonly root: string,
    /** Where git keeps this checkout's HEAD and index. */
    readonly gitFolder: string,
    /** Where git keeps what all checkouts share: branches, objects, settings. */
    readonly sharedFolder: string,
  ) {
    // A repository whose settings place the files elsewhere has no ".git" beside them.
    const beside = join(root, '.git');
    this.#marker = existsSync(beside) ? beside : gitFolder;
    this.#link = this.#readLink();
  }

  #readLink(): string | null {
    if (this.gitFolder === this.#marker) return null;
    try {
      return readFileSync(this.#marker, 'utf8');
    } catch {
      return null;
    }
  }

  /** The name of no object, as long as the names of this repository's objects are. */
  get noObject(): string {
    this.#noObject ??= '0'.repeat(/^\s*objectformat\s*=\s*"?sha256/im.test(this.#settings()) ? 64 : 40);
    return this.#noObject;
  }

  #settings(): string {
    try {
      return readFileSync(join(this.sharedFolder, 'config'), 'utf8');
    } catch {
      return '';
    }
  }

  /**
   * False once ".git" was removed: git would then answer for a repository further up. So it is where another worktree
   * stands by now.
   */
  get exists(): boolean {
    return existsSync(this.#marker) && existsSync(this.gitFolder) && this.#readLink() === this.#link;
  }

  async run(args: string[], asked: Omit<GitRun, 'cwd' | 'stop'>): Promise<GitResult> {
    const { pairs, env } = await withoutPrograms(this);
    const own = { ...asked.env, ...env };
    const run = { ...asked, env: { ...own, ...configVariables([...configPairs(own), ...pairs]) } };
    if (run.kind === 'read') return runGit(args, { ...run, cwd: this.root });
    const stopper = new AbortController();
    this.#running.set(stopper, run.kind);
    try {
      return await runGit(args, { ...run, cwd: this.root, stop: stopper.signal });
    } finally {
      this.#running.delete(stopper);
    }
  }

  /** Ends whatever waits on a network, and the hooks and other programs that changes wait for. */
  stop(): void {
    for (const stopper of this.#running.keys()) stopper.abort();
  }

  /** Whether there is anything that `stop` would end. */
  async canStop(): Promise<boolean> {
    const running = [...this.#running];
    return running.some(([, kind]) => kind === 'network') || haveHooks(running.map(([stopper]) => stopper.signal));
  }

  async readBytes(args: string[], { input, none }: ReadOptions = {}): Promise<Buffer> {
    const result = await this.run(args, { kind: 'read', input });
    if (result.code === 0) return result.stdout;
    const text = saidByGit(result);
    if (none?.test(text)) return Buffer.alloc(0);
    throw new GitError(text || `git ended with code ${result.code}.`);
  }

  async read(args: string[], options?: ReadOptions): Promise<string> {
    return (await this.readBytes(args, options)).toString();
  }

  /** The texts of an answer that git separates with NUL. */
  async readList(args: string[], options?: ReadOptions): Promise<string[]> {
    return textsIn(await this.readBytes(args, options), '\0').slice(0, -1);
  }

  /** The same for an answer that holds names of files. */
  async readNames(args: string[], options?: ReadOptions): Promise<string[]> {
    return namesIn(await this.readBytes(args, options)).slice(0, -1);
  }

  /** Whether git says yes: exit code 0. */
  async test(args: string[]): Promise<boolean> {
    return (await this.run(args, { kind: 'read' })).code === 0;
  }

  async change(args: string[], options: Partial<Omit<GitRun, 'cwd'>> = {}): Promise<Outcome<{ output: string }>> {
    const act = () => this.run(args, { kind: 'change', ...options });
    const result = await (LOCK_FIRST.includes(args[0]!)
      ? onceUnlocked(act, ({ code, stderr }) => code !== 0 && IS_LOCKED.test(stderr.toString()))
      : act());
    const output = saidByGit(result);
    if (result.code === 0) return { ok: true, output };
    return { ok: false, error: output || `git ended with code ${result.code}.` };
  }
}

/** One object per checkout, so that all who change it wait in the same line. */
const known = new Map<string, Repository>();

/** The checkout that holds `folder`, or null when git knows none there or refuses to read it. */
export async function findRepository(folder: string): Promise<Repository | null> {
  const ask = (question: string) => runGit(['rev-parse', question], { cwd: folder, kind: 'read' });
  const [top, git] = await Promise.all([ask('--show-toplevel'), ask('--absolute-git-dir')]);
  if (top.code !== 0 || git.code !== 0) return null;
  return remembered(await realpath(line(top)), line(git));
}

async function remembered(root: string, gitFolder: string): Promise<Repository> {
  const sharedFolder = await sharedFolderOf(gitFolder);
  const repository = known.get(root);
  if (repository?.gitFolder === gitFolder) return repository;
  const found = new Repository(root, gitFolder, sharedFolder);
  known.set(root, found);
  removeLeftLock(found);
  // Without its folder there is nothing to put in order.
  tidyReplay(found).catch(() => {});
  return found;
}

/** The checkout that git has listed at `root`. A linked one says itself where its records are: no git is started. */
export async function listedRepository(root: string): Promise<Repository | null> {
  const record = worktreeRecord(root);
  return record === null ? knownRepository(root) : remembered(root, await realpath(record));
}

/** The next to ask for it hears from git what is wrong there. */
export function forgetCheckout({ root }: Repository): void {
  known.delete(root);
}

/** The same without starting git where this checkout was met before. */
export async function knownRepository(folder: string): Promise<Repository | null> {
  const top = checkoutFolder(folder);
  if (top === null) return null;
  const repository = known.get(top);
  return repository?.exists ? repository : findRepository(folder);
}

/** Why git refuses the repository that holds `folder`: it belongs to somebody else. The text says how to trust it. */
export async function whyRefused(folder: string): Promise<string | null> {
  if (checkoutFolder(folder) === null) return null;
  const text = saidByGit(await runGit(['rev-parse', '--show-toplevel'], { cwd: folder, kind: 'read' }));
  return /dubious ownership/.test(text) ? text : null;
}

/** Only the last line break is git's; a folder's name may hold others. */
function line(result: GitResult): string {
  return result.stdout.toString().replace(/\n$/, '');
}
