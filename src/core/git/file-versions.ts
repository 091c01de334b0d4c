import { createHash } from 'node:crypto';
import { lstat, readFile, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { ConflictStages, FileVersion } from '../../shared/git.ts';
import { bytesOf, decode, encodingOf, isText } from '../files/encodings.ts';
import { pathArgument, refArgument } from './arguments.ts';
import { changedFiles, type Side } from './changed-files.ts';
import { isCheckout } from './checkout-folder.ts';
import { listEntries } from './index-entries.ts';
import { asOnDisk, filterOf } from './filters.ts';
import { lastVersions } from './last-commit.ts';
import { NO_REVISION, type Repository } from './repository.ts';
import { revParse } from './revisions.ts';
import { GitError, runGit, saidByGit } from './run-git.ts';

const NO_FILE = /does not exist|exists on disk, but not in|is in the index, but not|invalid object name|bad file/;

/** The exact version git holds under a name, or null. No filter and no line-break rule touches it: it may be sent back. */
async function storedVersion(repository: Repository, name: string): Promise<FileVersion | null> {
  const result = await repository.run(['cat-file', 'blob', name], { kind: 'read' });
  if (result.code === 0) return versionOf(result.stdout);
  const text = saidByGit(result);
  if (NO_FILE.test(text)) return null;
  throw new GitError(text);
}

/** What is no text is told apart by its size and hash. */
function versionOf(bytes: Buffer): FileVersion {
  const encoding = encodingOf(bytes);
  if (encoding) return { text: decode(bytes, encoding) };
  const hash = createHash('sha1').update(bytes).digest('hex').slice(0, 7);
  return { text: `Binary file, ${bytes.length.toLocaleString('en')} bytes, ${hash}\n`, whole: true };
}

/** A submodule, for which git holds nothing but the commit to check out, in the words of git's own diff. */
const submodule = (commit: string): FileVersion => ({ text: `Subproject commit ${commit}\n`, whole: true });
export const SUBMODULE = '160000';
const LINK = '120000';

/** A file's bytes at a revision, or in the index (''); null when there is none. */
export async function storedFile(
  repository: Repository,
  absolutePath: string,
  revision: string,
): Promise<Uint8Array | null> {
  const blob = nameAt(repository, absolutePath, revision);
  const result = await repository.run(['cat-file', 'blob', blob], { kind: 'read' });
  if (result.code !== 0) return null;
  // Of a large picture git may hold a pointer only.
  const name = pathArgument(repository.root, absolutePath);
  const isFiltered = (await filterOf(repository, name)) === 'runs';
  return (isFiltered && (await asOnDisk(repository, name, blob))) || result.stdout;
}

/** By what git knows the same bytes; null when there are none. */
export async function storedHash(
  repository: Repository,
  absolutePath: string,
  revision: string,
): Promise<string | null> {
  return revParse(repository, nameAt(repository, absolutePath, revision));
}

/** Without the stage, a file named "1:a" in the index would be read as another stage of "a". */
function nameAt(repository: Repository, path: string, revision: string): string {
  return `${revision === '' ? ':0' : refArgument(revision)}:${pathArgument(repository.root, path)}`;
}

/**
 * A file as the index ('') or the last commit holds it, or as it lies on disk (null). Where a filter stands between the
 * two, all are as on disk, or can only be taken whole: a pointer is no text for the file, and a secret none for git.
 */
export async function showFile(
  repository: Repository,
  path: string,
  revision: '' | 'HEAD' | null,
): Promise<FileVersion | null> {
  const name = pathArgument(repository.root, path);
  if (!isText(name)) {
    const version = await versionNamed(repository, name, revision);
    // No editor could write into it.
    return version && { ...version, whole: true };
  }
  if (revision === null) return versionOnDisk(join(repository.root, name));
  const blob = nameAt(repository, path, revision);
  const version = await storedVersion(repository, blob);
  const list = revision === 'HEAD' ? ['ls-tree', '-z', 'HEAD'] : ['ls-files', '--stage', '-z'];
  const listed = async () => {
    const [entry = ''] = await repository.readNames(['--literal-pathspecs', ...list, '--', name], {
      none: NO_REVISION,
    });
    return entry;
  };
  if (version === null) {
    const entry = await listed();
    return entry.startsWith(SUBMODULE) ? submodule(/[0-9a-f]{40,}/.exec(entry)![0]) : null;
  }
  // Where a link leads is one line, of which no part can be taken.
  if (!version.text.includes('\n') && (await listed()).startsWith(LINK)) return { ...version, whole: true };
  return filtered(repository, path, blob, version);
}

/** By its blob: only what is text can stand on a command line. */
async function versionNamed(
  repository: Repository,
  name: string,
  revision: '' | 'HEAD' | null,
): Promise<FileVersion | null> {
  if (revision === null) return versionOnDisk(join(repository.root, name));
  const held =
    revision === 'HEAD'
      ? (await lastVersions(repository, [name])).committed.get(name)
      : (await listEntries(repository, [name])).find(({ stage }) => stage === '0');
  return held ? storedVersion(repository, held.blob) : null;
}

async function filtered(
  repository: Repository,
  path: string,
  blob: string,
  version: FileVersion,
): Promise<FileVersion> {
  const name = pathArgument(repository.root, path);
  const filter = await filterOf(repository, name);
  if (filter === 'none') return version;
  const bytes = filter === 'waits' ? null : await asOnDisk(repository, name, blob);
  return bytes ? versionOf(bytes) : { ...version, whole: true };
}

async function versionOnDisk(file: string): Promise<FileVersion | null> {
  const place = bytesOf(file);
  const found = await lstat(place).catch(() => null);
  // A link's text is its target, as git keeps it; what lies there is no file of the checkout.
  if (found?.isSymbolicLink()) return { text: await readlink(place, 'utf8'), whole: true };
  if (found?.isFile()) return readFile(place).then(versionOf, () => null);
  return found?.isDirectory() ? submoduleIn(file) : null;
}

/** The commit that a submodule stands on now; null for another folder. */
async function submoduleIn(folder: string): Promise<FileVersion | null> {
  if (!isCheckout(folder)) return null;
  const { code, stdout } = await runGit(['rev-parse', 'HEAD'], { cwd: folder, kind: 'read' });
  return code === 0 ? submodule(stdout.toString().trim()) : null;
}

/** Both sides of a file's change in a commit, under its old name before a rename. */
export async function fileAtCommit(
  repository: Repository,
  hash: string,
  path: string,
): Promise<{ before: string; after: string }> {
  const name = pathArgument(repository.root, path);
  const commit = refArgument(hash);
  const changed = (await changedFiles(repository, commit, false)).find((file) => file.path === name);
  const unchanged = { mode: '', hash: `${commit}:${name}` };
  const [before, after] = changed?.sides ?? [unchanged, unchanged];
  const text = async ({ mode, hash }: Side) => {
    if (/^0+$/.test(hash)) return '';
    return (mode === SUBMODULE ? submodule(hash) : await storedVersion(repository, hash))?.text ?? '';
  };
  return { before: await text(before), after: await text(after) };
}

/** The versions that clash in a conflicted file; a side that has no such file is null. */
export async function conflictStages(repository: Repository, path: string): Promise<ConflictStages> {
  const name = pathArgument(repository.root, path);
  const held = await listEntries(repository, [name]);
  const clashing = held.filter(({ stage }) => stage !== '0');
  const [base, ours, theirs] = await Promise.all(
    ['1', '2', '3'].map(async (stage) => {
      const entry = clashing.find((one) => one.stage === stage);
      if (!entry) return null;
      if (entry.mode === SUBMODULE) return submodule(entry.blob);
      const version = await storedVersion(repository, entry.blob);
      // The text of a link is where it leads: git never joins two of them.
      const isWhole = entry.mode === LINK || !isText(name);
      return version && isWhole ? { ...version, whole: true as const } : version;
    }),
  );
  const versions = clashing.map(({ mode, blob, stage }) => `${mode} ${blob} ${stage}`);
  return { base: base!, ours: ours!, theirs: theirs!, versions };
}
