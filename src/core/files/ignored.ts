import { runGit } from '../git/run-git.ts';

/** Which of these paths below `folder` git ignores; null when the folder belongs to no repository. */
export async function ignoredIn(folder: string, paths: string[]): Promise<Set<string> | null> {
  // By the rules alone first: git compares every path that it looks up in its index with the whole of it.
  const matched = await matching(folder, paths, ['--no-index']);
  // What is tracked all the same is not ignored.
  return matched && matching(folder, [...matched], []);
}

async function matching(folder: string, paths: string[], options: string[]): Promise<Set<string> | null> {
  if (paths.length === 0) return new Set();
  // "./" keeps a name such as ":x" from being read as a pattern.
  const input = paths.map((path) => `./${path}\0`).join('');
  const asked = runGit(['check-ignore', ...options, '-z', '--stdin'], { cwd: folder, input, kind: 'read' });
  const result = await asked.catch(() => null);
  // 1: none of them. Anything else: no repository, or one that git refuses to read.
  if (!result || result.code > 1) return null;
  const found = result.stdout.toString().split('\0').filter(Boolean);
  return new Set(found.map((path) => path.slice('./'.length)));
}
