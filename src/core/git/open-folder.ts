import { findRepository, type Repository } from './repository.ts';

/** The folder that is open, and the checkout that holds it. */
class OpenFolder {
  folder: string | null = null;
  repository: Repository | null = null;
  #openings = 0;

  /** The last folder asked for wins, however long an earlier one takes. */
  async open(folder: string): Promise<void> {
    const opening = ++this.#openings;
    // A machine without git still opens folders; reading the status will say what is missing.
    const found = await findRepository(folder).catch(() => null);
    if (opening !== this.#openings) return;
    this.folder = folder;
    this.repository = found;
  }

  /** Looks again where there was no repository, or where ".git" has gone: both happen in a terminal. */
  async current(): Promise<Repository | null> {
    if (this.folder === null || this.repository?.exists) return this.repository;
    const opening = this.#openings;
    const found = await findRepository(this.folder);
    if (opening === this.#openings) this.repository = found;
    return found;
  }
}

export const openFolder = new OpenFolder();
