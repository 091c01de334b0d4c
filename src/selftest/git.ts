import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** What git prints, in the prepared folder; an empty text when it refuses. */
export const git = (folder: string, ...args: string[]): Promise<string> =>
  run('git', args, { cwd: folder }).then(
    ({ stdout }) => stdout.trim(),
    () => '',
  );

/** Whether git did it, in silence or not. */
export const gitDone = (folder: string, ...args: string[]): Promise<boolean> =>
  run('git', args, { cwd: folder }).then(
    () => true,
    () => false,
  );

/** Removes what worktrees are left on some branches. */
export async function dropWorktrees(folder: string, branches: readonly string[]): Promise<void> {
  for (const entry of (await git(folder, 'worktree', 'list', '--porcelain')).split('\n\n')) {
    const [, path] = /^worktree (.+)$/m.exec(entry) ?? [];
    const [, branch] = /^branch refs\/heads\/(.+)$/m.exec(entry) ?? [];
    if (path && branch && branches.includes(branch)) await git(folder, 'worktree', 'remove', '--force', path);
  }
  await git(folder, 'worktree', 'prune');
}
