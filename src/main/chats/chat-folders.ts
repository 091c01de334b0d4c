import { lstat, mkdir, readdir, realpath, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { takeLock } from '../../desktop/lock.ts';
import { isChatId } from '../../shared/chats.ts';
import type { Outcome } from '../../shared/outcome.ts';

/** What a file manager leaves wherever somebody looked. */
const LITTER = '.DS_Store';
/** An agent that was started in a shell is in its conversation by then. */
const HANDING_MS = 15_000;
export const IN_OTHER_WINDOW = 'This chat is open in another window.';
const NO_CHAT = { ok: false, error: 'That is not a chat.' } as const;

interface Shell {
  trash(path: string): Promise<void>;
  reveal(path: string): void;
}

/** Every chat has a folder of its own, in which its agent works. */
export class ChatFolders {
  /** By chat in which this window is at work: how it lets go of it. */
  readonly #entered = new Map<string, () => void>();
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
   * Windows on one profile have the same chats, and each its own agents: two of them would know nothing of what the other
   * adds to a conversation. False while another window is at work in this chat.
   */
  async enter(id: string): Promise<boolean> {
    const root = await this.rootPath();
    clearTimeout(this.#handing.get(id));
    if (this.#entered.has(id)) return true;
    const leave = takeLock(join(root, `${id}.lock`));
    if (leave) this.#entered.set(id, leave);
    return leave !== null;
  }

  leave(id: string): void {
    this.#entered.get(id)?.();
    this.#entered.delete(id);
  }

  /** Keeps other windows out until whoever goes on with the conversation is in it. */
  async handOver(id: unknown): Promise<Outcome> {
    if (!isChatId(id)) return NO_CHAT;
    if (!(await this.enter(id))) return { ok: false, error: IN_OTHER_WINDOW };
    this.#handing.set(id, setTimeout(() => this.leave(id), HANDING_MS).unref());
    return { ok: true };
  }

  async reveal(id: unknown): Promise<void> {
    const path = await this.#folder(id);
    if (path !== null && (await isFolder(path).catch(() => false))) this.shell.reveal(path);
  }

  /** What an agent made can be got back from the trash. */
  async remove(id: unknown): Promise<Outcome> {
    const path = await this.#folder(id);
    if (!isChatId(id) || path === null) return NO_CHAT;
    try {
      if (!(await this.enter(id))) return { ok: false, error: IN_OTHER_WINDOW };
      if (!(await isFolder(path)))
        return { ok: false, error: "The chat's folder is not a folder, so it was left alone." };
      if (!(await removeEmpty(path))) await this.shell.trash(path);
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
