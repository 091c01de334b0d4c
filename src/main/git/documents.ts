import { lstat, mkdir, realpath, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { GitCheckout, NativeCore } from '../../core/core.ts';
import type { ConflictDocument, DiffDocument, WholeConflict, WholeSide } from '../../shared/diffs.ts';
import type { ConflictStages, FileVersion } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { inside } from '../../shared/paths.ts';
import type { MediaAddresses } from '../media/media-addresses.ts';

const MARKER = /^<{7}/m;

/** Git's words for the commit of a submodule say no more than the commit. */
const nameOfVersion = ({ text }: FileVersion) => text.replace(/^Subproject commit /, '').trimEnd();

/** What views of changes and conflicts show: versions that git holds, beside the file on disk. */
export class GitDocuments {
  constructor(
    private native: NativeCore,
    private git: GitCheckout,
    private addresses: MediaAddresses,
    private trash: (path: string) => Promise<void>,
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
    const [stages, onDisk, status] = await Promise.all([
      this.git.gitConflictStages(path),
      this.git.gitShowFile(path, null),
      this.git.gitStatus(),
    ]);
    const { base, ours, theirs } = stages;
    const conflictKind = status?.conflicted.find((change) => change.path === path)?.conflictKind;
    const isWhole = this.#isPicture(path) || ours?.whole || theirs?.whole;
    return {
      path,
      languageId: this.native.languageFor(path),
      base: base?.text ?? '',
      ours: ours?.text ?? '',
      theirs: theirs?.text ?? '',
      merged: onDisk?.text ?? '',
      ...(conflictKind !== undefined && { conflictKind }),
      ...(conflictKind !== undefined && isWhole && { whole: await this.#wholeSides(file, stages, onDisk) }),
    };
  }

  /** A drawing that is written as text can be merged as one. */
  #isPicture(path: string): boolean {
    const media = this.native.mediaFor(path);
    return media !== null && !media.mime.endsWith('+xml');
  }

  async #wholeSides(file: string, stages: ConflictStages, onDisk: FileVersion | null): Promise<WholeConflict> {
    const { base, ours, theirs, versions } = stages;
    const kind = this.native.mediaFor(file)?.kind;
    const side = (version: FileVersion | null, stage: 2 | 3): WholeSide | null => {
      if (!version) return null;
      const [mode, blob] = versions.find((one) => one.endsWith(` ${stage}`))!.split(' ') as [string, string];
      if (!kind || !mode.startsWith('100')) return { text: nameOfVersion(version) };
      return { url: `${this.addresses.ofRevision(file, `:${stage}`)}&v=${blob}`, kind };
    };
    const whole = { ours: side(ours, 2), theirs: side(theirs, 3), versions };
    const isKnown = [base, ours, theirs].some((version) => version?.text === onDisk?.text);
    // What git could not merge as text either is nobody's version.
    if (!onDisk || isKnown || MARKER.test(onDisk.text)) return whole;
    const facts = await lstat(file).catch(() => null);
    const url = `${this.addresses.of(file)}?v=${facts?.mtimeMs}`;
    return { ...whole, ours: kind && facts?.isFile() ? { url, kind } : { text: nameOfVersion(onDisk) }, made: true };
  }

  /** Writes the text that settles a conflict, and stages the file, which is how git learns of it. */
  async resolve(path: string, content: string): Promise<Outcome> {
    if (!this.git.gitRoot()) return { ok: false, error: 'No repository is open.' };
    const file = await this.#file(path);
    if (!file || typeof content !== 'string')
      return { ok: false, error: `${JSON.stringify(path)} is no file of this repository.` };
    if ((await this.conflict(path))?.whole)
      return { ok: false, error: `${path} is no text. Take one of its two sides as it is.` };

    if (content === '' && (await this.#isDeletion(path))) {
      await rm(file, { force: true });
      return this.git.gitStage([path]);
    }
    // A link that somebody put there leads to another file, which is not in conflict.
    if ((await lstat(file).catch(() => null))?.isSymbolicLink()) await rm(file);
    // The side that deleted the file may have taken its folder along.
    await mkdir(dirname(file), { recursive: true });
    const saved = await this.native.saveFile(file, content, undefined, { path: file, top: null });
    return saved.ok ? this.git.gitStage([path]) : saved;
  }

  /** Settles a file that is no text with one of its sides, as it is, if there is still the choice that was seen. */
  async takeSide(path: string, side: 'ours' | 'theirs', seen: WholeConflict): Promise<Outcome> {
    const file = await this.#file(path);
    const whole = file && (await this.conflict(path))?.whole;
    if (!whole || JSON.stringify(whole) !== JSON.stringify(seen))
      return { ok: false, error: `${JSON.stringify(path)} has changed meanwhile. Look at both sides again.` };
    if (side === 'ours' && whole.made) return this.git.gitStage([path]);
    try {
      // Git has no other copy of it. A submodule keeps its own commits.
      if (whole.made && !(await lstat(file)).isDirectory()) await this.trash(file);
    } catch (error) {
      return { ok: false, error: `${path} could not be moved to the trash: ${(error as Error).message}` };
    }
    return this.git.gitTakeSide(path, side === 'ours' ? 2 : 3, whole.versions);
  }

  /** Where a side deleted the file, an empty result is that deletion and no empty file. */
  async #isDeletion(path: string): Promise<boolean> {
    if ((await this.git.gitShowFile(path, null)) === null) return true;
    const { ours, theirs } = await this.git.gitConflictStages(path);
    return (ours === null || theirs === null) && (ours ?? theirs)?.text !== '';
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
