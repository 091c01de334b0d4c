import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Turns } from '../../shared/turns.ts';

/**
 * One of the small JSON files of the profile. Whoever reads it finds the old content or the new, never half of it,
 * and of two changes made at once neither is lost.
 */
export class JsonFile<T> {
  #turns = new Turns();
  /** The file is there, but cannot be made out: somebody may still want what is in it. */
  #unreadable = false;

  /** @param check makes the content of what the file holds; it gets undefined for a file that cannot be read */
  constructor(
    readonly path: string,
    private check: (found: unknown) => T,
    /** What others on this machine may not read has the mode 0o600. */
    private written: { mode?: number; indent?: string } = {},
  ) {}

  read(): Promise<T> {
    return this.#turns.next(() => this.#read());
  }

  /** Answers the new content; the file is written only when that is not the old one itself. Fails when it cannot be. */
  update(change: (old: T) => T | Promise<T>): Promise<T> {
    return this.#turns.next(async () => {
      const old = await this.#read();
      const next = await change(old);
      if (next !== old) await this.#write(next);
      return next;
    });
  }

  async #read(): Promise<T> {
    let found: unknown;
    this.#unreadable = false;
    try {
      found = JSON.parse(await readFile(this.path, 'utf8'));
    } catch (error) {
      this.#unreadable = (error as NodeJS.ErrnoException).code !== 'ENOENT';
    }
    return this.check(found);
  }

  async #write(content: T): Promise<void> {
    // Two programs may share a profile.
    const unfinished = `${this.path}.${process.pid}`;
    try {
      await mkdir(dirname(this.path), { recursive: true });
      const { mode, indent = 2 } = this.written;
      await writeFile(unfinished, JSON.stringify(content, null, indent), { flush: true, mode });
      if (this.#unreadable) await rename(this.path, `${this.path}.unreadable-${Date.now()}`);
      await rename(unfinished, this.path);
    } catch (error) {
      await rm(unfinished, { force: true }).catch(() => {});
      throw error;
    }
  }
}
