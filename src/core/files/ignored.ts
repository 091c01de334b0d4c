import { runGit } from '../git/run-git.ts';

/** Which of these paths below `folder` git ignores; null when the folder belongs to no repository. */
export async function ignoredIn(folder: string, paths: string[]): Promise<Set<string> | null> {
  if (paths.length === 0) return new Set();
  // "./" keeps a name such as ":x" from being read as a pattern.
  const input = paths.map((path) => `./${path}\0`).join('');
  const asked = runGit(['check-ignore', '-z', '--stdin'], { cwd: folder, input, kind: 'read' });
  const result = await asked.catch(() => null);
  // 1: none of them is ignored. Anything else: no repository, or one that git refuses to read.
  if (!result || result.code > 1) return null;
  const ignored = result.stdout.toString().split('\0').filter(Boolean);
  return new Set(ignored.map((path) => path.slice('./'.length)));
}
