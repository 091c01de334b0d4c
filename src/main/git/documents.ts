import { mkdir, realpath, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { GitCheckout, NativeCore } from '../../core/core.ts';
import type { ConflictDocument, DiffDocument } from '../../shared/diffs.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { inside } from '../../shared/paths.ts';

/** What views of changes and conflicts show: versions that git holds, beside the file on disk. */
export class GitDocuments {
  constructor(
    private native: NativeCore,
    private git: GitCheckout,
  ) {}

  /** The staged side against the last commit, or the file against the staged side. In conflict, neither is there. */
  async diff(path: string, staged: boolean): Promise<DiffDocument | null> {
    const file = await this.#file(path);
    if (!file) return null;
    const index = await this.git.gitShowFile(path, '');
    const conflicted = index === null && (await this.#isConflicted(path));
    const original = staged || conflicted ? await this.git.gitShowFile(path, 'HEAD') : index;
    const modified = staged && !conflicted ? index : await this.git.gitShowFile(path, null);
    return {
      path,
      languageId: this.native.languageFor(path),
      original: original?.text ?? '',
      modified: modified?.text ?? '',
      originalLabel: staged || conflicted ? 'HEAD' : index === null ? 'Untracked' : 'Staged',
      modifiedLabel: staged && !conflicted ? 'Staged' : 'Working tree',
      ...(original === null && { noOriginal: true as const }),
      ...(modified === null && { noModified: true as const }),
      ...((original?.whole ?? modified?.whole) && { whole: true as const }),
      ...(conflicted && { conflicted: true as const }),
    };
  }

  async #isConflicted(path: string): Promise<boolean> {
    const [entry] = await this.git.gitIndexEntries([path]);
    return entry !== undefined && entry.versions.some((version) => !version.endsWith(' 0'));
  }

  async commitFileDiff(hash: string, path: string): Promise<DiffDocument> {
    const { before, after } = await this.git.gitFileAtCommit(hash, path);
    const short = String(hash).slice(0, 7);
    return {
      path,
      languageId: this.native.languageFor(path),
      original: before,
      modified: after,
      originalLabel: `${short}^`,
      modifiedLabel: short,
    };
  }

  async conflict(path: string): Promise<ConflictDocument | null> {
    const file = await this.#file(path);
    if (!file) return null;
    const [stages, merged, status] = await Promise.all([
      this.git.gitConflictStages(path),
      this.git.gitShowFile(path, null),
      this.git.gitStatus(),
    ]);
    const conflictKind = status?.conflicted.find((change) => change.path === path)?.conflictKind;
    return {
      path,
      languageId: this.native.languageFor(path),
      base: stages.base ?? '',
      ours: stages.ours ?? '',
      theirs: stages.theirs ?? '',
      merged: merged?.text ?? '',
      ...(conflictKind !== undefined && { conflictKind }),
    };
  }

  /** Writes the text that settles a conflict, and stages the file, which is how git learns of it. */
  async resolve(path: string, content: string): Promise<Outcome> {
    if (!this.git.gitRoot()) return { ok: false, error: 'No repository is open.' };
    const file = await this.#file(path);
    if (!file || typeof content !== 'string')
      return { ok: false, error: `${JSON.stringify(path)} is no file of this repository.` };

    if (content === '' && (await this.#isDeletion(path))) {
      await rm(file, { force: true });
      return this.git.gitStage([path]);
    }
    // The side that deleted the file may have taken its folder along.
    await mkdir(dirname(file), { recursive: true });
    const saved = await this.native.saveFile(file, content);
    return saved.ok ? this.git.gitStage([path]) : saved;
  }

  /** Where a side deleted the file, an empty result is that deletion and no empty file. */
  async #isDeletion(path: string): Promise<boolean> {
    if ((await this.git.gitShowFile(path, null)) === null) return true;
    const { ours, theirs } = await this.git.gitConflictStages(path);
    return (ours === null || theirs === null) && (ours ?? theirs) !== '';
  }

  /** Where a file of the open checkout lies; null for a path that leads out of it, over a link too. */
  async #file(path: unknown): Promise<string | null> {
    const root = this.git.gitRoot();
    if (!root || typeof path !== 'string' || path === '') return null;
    const file = resolve(root, path);
    const folder = await existingFolder(dirname(file));
    const isOurs = file !== root && inside(file, root) && inside(folder, root);
    return isOurs && !inside(file, join(root, '.git')) ? file : null;
  }
}

/** The real path of the nearest folder that exists: the one around a deleted file may be gone as well. */
async function existingFolder(folder: string): Promise<string> {
  return realpath(folder).catch(() => (dirname(folder) === folder ? folder : existingFolder(dirname(folder))));
}
