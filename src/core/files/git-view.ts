/** What the folder's own files need to know of git. */
import { spawn } from 'node:child_process';

function askGit(folder: string, args: string[], input = ''): Promise<{ code: number | null; answer: string }> {
  return new Promise((resolve) => {
    const git = spawn('git', ['-c', 'core.fsmonitor=false', ...args], {
      cwd: folder,
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    const answer: Buffer[] = [];
    git.stdout.on('data', (part: Buffer) => answer.push(part));
    git.stdin.on('error', () => {});
    git.on('error', () => resolve({ code: null, answer: '' }));
    git.on('close', (code) => resolve({ code, answer: Buffer.concat(answer).toString('utf8') }));
    git.stdin.end(input);
  });
}

/** Which of these paths below `folder` git ignores; null when the folder belongs to no repository. */
export async function ignoredIn(folder: string, paths: string[]): Promise<Set<string> | null> {
  if (paths.length === 0) return new Set();
  // "./" keeps a name such as ":x" from being read as a pattern.
  const input = paths.map((path) => `./${path}\0`).join('');
  const { code, answer } = await askGit(folder, ['check-ignore', '-z', '--stdin'], input);
  // 1: none of them is ignored. Anything else: no repository, or one that git refuses to read.
  if (code !== 0 && code !== 1) return null;
  return new Set(answer.split('\0').flatMap((path) => (path ? [path.slice(2)] : [])));
}

/** Where git keeps the checkout's own HEAD and index, and what all checkouts share; null without a repository. */
export async function gitFolders(folder: string): Promise<{ own: string; shared: string } | null> {
  const { code, answer } = await askGit(folder, [
    'rev-parse',
    '--path-format=absolute',
    '--absolute-git-dir',
    '--git-common-dir',
  ]);
  const [own, shared] = answer.split('\n');
  return code === 0 && own && shared ? { own, shared } : null;
}
