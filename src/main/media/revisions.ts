import { execFile } from 'node:child_process';
import { isAbsolute, normalize, relative, sep } from 'node:path';
import { safeGitConfig } from '../../shared/git-config.ts';

const LIMITS = { maxBuffer: 512 * 2 ** 20, timeout: 30_000 };

/** The staged copy (an empty text), HEAD or a commit, or the commit before one of them. */
export function isRevision(text: string): boolean {
  return text === '' || /^(HEAD|[0-9a-f]{7,64})\^?$/.test(text);
}

/** A file's content at a revision of the repository; null when it has none there. */
export async function readRevision(root: string, path: string, revision: string): Promise<Buffer | null> {
  const name = blobName(root, path, revision);
  return name === null ? null : git(root, ['cat-file', 'blob', name]);
}

export async function hasRevision(root: string, path: string, revision: string): Promise<boolean> {
  const name = blobName(root, path, revision);
  return name !== null && (await git(root, ['cat-file', '-e', name])) !== null;
}

function blobName(root: string, path: string, revision: string): string | null {
  const inside = normalize(relative(root, path));
  const outside = inside === '' || inside === '.' || isAbsolute(inside) || /^\.\.(\/|\\|$)/.test(inside);
  if (outside || !isRevision(revision)) return null;
  // The stage has to be named: a file called "2:a.png" would else be the second stage of "a.png".
  return `${revision || ':0'}:${inside.split(sep).join('/')}`;
}

function git(root: string, args: string[]): Promise<Buffer | null> {
  const env = { ...process.env, ...safeGitConfig(process.env), GIT_TERMINAL_PROMPT: '0' };
  return new Promise((resolve) =>
    execFile('git', args, { ...LIMITS, cwd: root, env, encoding: 'buffer' }, (error, output) =>
      resolve(error ? null : output),
    ),
  );
}
