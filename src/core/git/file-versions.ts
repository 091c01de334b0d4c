import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathArgument, refArgument } from './arguments.ts';
import { changedFiles, type Side } from './changed-files.ts';
import { NO_REVISION, type Repository } from './repository.ts';
import { GitError, runGit, saidByGit } from './run-git.ts';

const NO_FILE = /does not exist|exists on disk, but not in|is in the index, but not|invalid object name|bad file/;

/** The exact text git holds under a name, or null. No filter and no line-break rule touches it: it may be sent back. */
async function storedText(repository: Repository, name: string): Promise<string | null> {
  const result = await repository.run(['cat-file', 'blob', name], { kind: 'read' });
  if (result.code === 0) return result.stdout.toString();
  const text = saidByGit(result);
  if (NO_FILE.test(text)) return null;
  throw new GitError(text);
}

/** A submodule, for which git holds nothing but the commit to check out, in the words of git's own diff. */
const submodule = (commit: string) => `Subproject commit ${commit}\n`;
export const SUBMODULE = '160000';

/** A file's bytes at a revision, or in the index (''); null when there is none. */
export async function storedFile(
  repository: Repository,
  absolutePath: string,
  revision: string,
): Promise<Uint8Array | null> {
  const result = await repository.run(['cat-file', 'blob', nameAt(repository, absolutePath, revision)], {
    kind: 'read',
  });
  return result.code === 0 ? result.stdout : null;
}

export async function hasFile(repository: Repository, absolutePath: string, revision: string): Promise<boolean> {
  return repository.test(['cat-file', '-e', nameAt(repository, absolutePath, revision)]);
}

/** Without the stage, a file named "1:a" in the index would be read as another stage of "a". */
function nameAt(repository: Repository, path: string, revision: string): string {
  return `${revision === '' ? ':0' : refArgument(revision)}:${pathArgument(repository.root, path)}`;
}

/** A file as the index ('') or the last commit holds it. */
export async function showFile(repository: Repository, path: string, revision: '' | 'HEAD'): Promise<string | null> {
  const text = await storedText(repository, nameAt(repository, path, revision));
  if (text !== null) return text;
  const list = revision === 'HEAD' ? ['ls-tree', '-z', 'HEAD'] : ['ls-files', '--stage', '-z'];
  const name = pathArgument(repository.root, path);
  const [entry = ''] = await repository.readNames(['--literal-pathspecs', ...list, '--', name], { none: NO_REVISION });
  return entry.startsWith(SUBMODULE) ? submodule(/[0-9a-f]{40,}/.exec(entry)![0]) : null;
}

/** The commit that a submodule stands on now, as `showFile` gives the ones that are recorded; null for another folder. */
export async function submoduleInTree(repository: Repository, path: string): Promise<string | null> {
  const folder = join(repository.root, pathArgument(repository.root, path));
  if (!existsSync(join(folder, '.git'))) return null;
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
    return mode === SUBMODULE ? submodule(hash) : ((await storedText(repository, hash)) ?? '');
  };
  return { before: await text(before), after: await text(after) };
}

/** The three versions that clash in a conflicted file; a side that has no such file is null. */
export async function conflictStages(
  repository: Repository,
  path: string,
): Promise<{ base: string | null; ours: string | null; theirs: string | null }> {
  const name = pathArgument(repository.root, path);
  const [base, ours, theirs] = await Promise.all([1, 2, 3].map((stage) => storedText(repository, `:${stage}:${name}`)));
  return { base: base!, ours: ours!, theirs: theirs! };
}
