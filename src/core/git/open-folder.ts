import { findRepository, knownRepository, type Repository } from './repository.ts';

/** A folder that was opened, or none, and the checkout that holds it. */
export class OpenFolder {
  repository: Repository | null = null;

  private constructor(readonly folder: string | null) {}

  static async open(folder: string | null): Promise<OpenFolder> {
    const opened = new OpenFolder(folder);
    // A machine without git still opens folders; reading the status will say what is missing.
    if (folder !== null) opened.repository = await knownRepository(folder).catch(() => null);
    return opened;
  }

  /** Looks again where there was no repository, or where ".git" has gone: both happen in a terminal. */
  async current(): Promise<Repository | null> {
    if (this.folder !== null && !this.repository?.exists) this.repository = await findRepository(this.folder);
    return this.repository;
  }
}
