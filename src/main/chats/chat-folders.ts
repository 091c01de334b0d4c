import { lstat, mkdir, readdir, realpath, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isChatId } from '../../shared/chats.ts';
import type { Outcome } from '../../shared/outcome.ts';

/** What a file manager leaves wherever somebody looked. */
const LITTER = '.DS_Store';
const NO_CHAT = { ok: false, error: 'That is not a chat.' } as const;

interface Shell {
  trash(path: string): Promise<void>;
  reveal(path: string): void;
}

/** Every chat has a folder of its own, in which its agent works. */
export class ChatFolders {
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

  async reveal(id: unknown): Promise<void> {
    const path = await this.#folder(id);
    if (path !== null && (await isFolder(path).catch(() => false))) this.shell.reveal(path);
  }

  /** What an agent made can be got back from the trash. */
  async remove(id: unknown): Promise<Outcome> {
    const path = await this.#folder(id);
    if (path === null) return NO_CHAT;
    try {
      if (!(await isFolder(path)))
        return { ok: false, error: "The chat's folder is not a folder, so it was left alone." };
      if (!(await removeEmpty(path))) await this.shell.trash(path);
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      if (code !== 'ENOENT') return { ok: false, error: `Could not remove the chat's folder: ${message}` };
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
