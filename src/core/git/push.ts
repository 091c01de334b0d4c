import type { Outcome } from '../../shared/outcome.ts';
import { branchArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

/**
 * Sends one branch: to "origin" under its own name, which it then tracks, or to the upstream it has. Source and
 * target are always named, so that no setting can make a forced push touch other branches.
 */
export async function push(
  repository: Repository,
  setUpstream: boolean,
  branch: string,
  env: Record<string, string> | undefined,
  force: boolean,
): Promise<Outcome<{ output: string }>> {
  const name = branchArgument(branch);
  const source = `refs/heads/${name}`;
  // With a lease the remote branch is replaced only while it holds what was last fetched from it.
  const options = force === true ? ['--force-with-lease'] : [];
  if (setUpstream === true)
    return repository.change(['push', ...options, '--set-upstream', 'origin', `${source}:${source}`], {
      kind: 'network',
      env,
    });

  const setting = async (key: string) =>
    (await repository.read(['config', '--get', `branch.${name}.${key}`], { none: /^$/ })).trim();
  const [remote, target] = await Promise.all([setting('remote'), setting('merge')]);
  if (!remote || !target || remote === '.')
    return { ok: false, error: `fatal: The current branch ${name} has no upstream branch.` };
  return repository.change(['push', ...options, '--', remote, `${source}:${target}`], { kind: 'network', env });
}
