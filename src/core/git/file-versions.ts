import { pathArgument, refArgument } from './arguments.ts';
import { changedFiles } from './changed-files.ts';
import type { Repository } from './repository.ts';
import { GitError, saidByGit } from './run-git.ts';

const NO_FILE = /does not exist|exists on disk, but not in|is in the index, but not|invalid object name|bad file/;

/** The exact text git holds under a name, or null. No filter and no line-break rule touches it: it may be sent back. */
async function storedText(repository: Repository, name: string): Promise<string | null> {
  const result = await repository.run(['cat-file', 'blob', name], { kind: 'read' });
  if (result.code === 0) return result.stdout.toString();
  const text = saidByGit(result);
  if (NO_FILE.test(text)) return null;
  throw new GitError(text);
}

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
  return storedText(repository, nameAt(repository, path, revision));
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
  const [before, after] = changed?.blobs ?? [`${commit}:${name}`, `${commit}:${name}`];
  const text = async (blob: string) => (/^0+$/.test(blob) ? '' : ((await storedText(repository, blob)) ?? ''));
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
