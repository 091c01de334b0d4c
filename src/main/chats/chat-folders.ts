import { lstat, mkdir, readdir, realpath, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { takeLock } from '../../desktop/lock.ts';
import { isChatId } from '../../shared/chats.ts';
import type { Outcome } from '../../shared/outcome.ts';

/** What a file manager leaves wherever somebody looked. */
const LITTER = '.DS_Store';
/** An agent that was started in a shell is in its conversation by then. */
const HANDING_MS = 15_000;
const SHELL = 'shell for ';
export const IN_OTHER_WINDOW = 'This chat is open in another window.';
const NO_CHAT = { ok: false, error: 'That is not a chat.' } as const;

interface Shell {
  trash(path: string): Promise<void>;
  reveal(path: string): void;
}

/** Every chat has a folder of its own, in which its agent works. */
export class ChatFolders {
  /** The chats and conversations that other windows are kept out of, with who is in them here. */
  readonly #locks = new Map<string, { unlock: () => void; holders: Set<string> }>();
  readonly #handing = new Map<string, NodeJS.Timeout>();

  constructor(
    private root: string,
    private shell: Shell,
  ) {}

  /** Without links: agents, git and the process table name folders so. */
  async rootPath(): Promise<string> {
    await mkdir(this.root, { recursive: true });
    return realpath(this.root);
  }

  async create(id: unknown): Promise<Outcome<{ path: string }>> {
    const path = await this.#folder(id);
    if (path === null) return NO_CHAT;
    try {
      await mkdir(path, { recursive: true });
      if (await isFolder(path)) return { ok: true, path };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST')
        return { ok: false, error: `Could not make the chat's folder: ${(error as Error).message}` };
    }
    return { ok: false, error: "The chat's folder is not a folder." };
  }

  /** Rejects when it cannot tell: a page that took that for "none" would forget its chats. */
  async list(): Promise<string[]> {
    const entries = await readdir(await this.rootPath(), { withFileTypes: true });
    return entries.flatMap((entry) => (entry.isDirectory() && isChatId(entry.name) ? entry.name : [])).sort();
  }

  /**
   * Windows on one profile have the same chats and conversations, and each its own agents: two of them would know nothing
   * of what the other adds. False while another window is at work in this chat, or any other chat in its conversation.
   */
  async enter(id: string, session = ''): Promise<boolean> {
    const locks = await this.#lockFolder();
    const names = [id, session.toLowerCase()].filter(isChatId);
    const isIn = names.every((name) => this.#hold(locks, name, id));
    // It is in one conversation at a time.
    this.leave(id, isIn ? names : []);
    return isIn;
  }

  /** Whether this window is at work in the chat. */
  isIn(id: string): boolean {
    return this.#locks.has(id);
  }

  leave(holder: string, except: readonly string[] = []): void {
    for (const [name, { holders, unlock }] of this.#locks) {
      if (except.includes(name) || !holders.delete(holder) || holders.size > 0) continue;
      this.#locks.delete(name);
      unlock();
    }
  }

  /** Keeps other windows out of a chat or a conversation until whoever goes on with it in a shell is in it. */
  async handOver(id: unknown): Promise<Outcome> {
    if (!isChatId(id)) return NO_CHAT;
    const shell = `${SHELL}${id}`;
    if (!this.#hold(await this.#lockFolder(), id, shell)) return { ok: false, error: IN_OTHER_WINDOW };
    clearTimeout(this.#handing.get(id));
    this.#handing.set(id, setTimeout(() => this.leave(shell), HANDING_MS).unref());
    return { ok: true };
  }

  /** Not among the chats, where somebody may look at what an agent has made. */
  async #lockFolder(): Promise<string> {
    const folder = `${this.root}.locks`;
    await mkdir(folder, { recursive: true });
    return folder;
  }

  #hold(locks: string, name: string, holder: string): boolean {
    const known = this.#locks.get(name);
    // One that a shell was to go on with may be back in its chat before that is over.
    const isTaken = [...(known?.holders ?? [])].some((other) => other !== holder && !other.startsWith(SHELL));
    if (isTaken) return false;
    const unlock = known?.unlock ?? takeLock(join(locks, name));
    if (!unlock) return false;
    this.#locks.set(name, { unlock, holders: new Set([...(known?.holders ?? []), holder]) });
    return true;
  }

  async reveal(id: unknown): Promise<void> {
    const path = await this.#folder(id);
    if (path !== null && (await isFolder(path).catch(() => false))) this.shell.reveal(path);
  }

  /**
   * What an agent made can be got back from the trash, and with its folder what was said.
   * @param isBegun something was said in the chat
   */
  async remove(id: unknown, isBegun: boolean): Promise<Outcome> {
    const path = await this.#folder(id);
    if (!isChatId(id) || path === null) return NO_CHAT;
    try {
      if (!(await this.enter(id))) return { ok: false, error: IN_OTHER_WINDOW };
      if (!(await isFolder(path)))
        return { ok: false, error: "The chat's folder is not a folder, so it was left alone." };
      if (isBegun || !(await removeEmpty(path))) await this.shell.trash(path);
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      if (code !== 'ENOENT') return { ok: false, error: `Could not remove the chat's folder: ${message}` };
    } finally {
      this.leave(id);
    }
    return { ok: true };
  }

  async #folder(id: unknown): Promise<string | null> {
    if (!isChatId(id)) return null;
    return this.rootPath().then(
      (root) => join(root, id),
      () => null,
    );
  }
}

/** What a link leads to is not the chat's. */
const isFolder = async (path: string): Promise<boolean> => (await lstat(path)).isDirectory();

async function removeEmpty(folder: string): Promise<boolean> {
  const names = await readdir(folder);
  if (names.some((name) => name !== LITTER)) return false;
  await rm(join(folder, LITTER), { force: true });
  // It refuses when something has come in meanwhile.
  return rmdir(folder).then(
    () => true,
    () => false,
  );
}
