import type { Outcome } from '../../shared/outcome.ts';
import { branchArgument } from './arguments.ts';
import { NO_REVISION, type Repository } from './repository.ts';

/**
 * Sends one branch where `git push` would, by the developer's settings. Where git refuses because the upstream has
 * another name, and where there is none, the branch is published under its own name, which it then tracks.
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
  const { remote, upstream, tracked, hasOwnRules, toUpstream } = await destination(repository, source);
  const central = upstream !== null && upstream.remote === remote;
  // git itself finds the target where it is not the branch's own name.
  const target = hasOwnRules || (toUpstream && central) ? source : `${source}:${source}`;
  const renamed = central && upstream.ref !== source && target !== source;
  // The remote branch is replaced only while it holds what was last fetched, and when this branch has taken that in.
  const lease = ['--force-with-lease'];
  // Without a branch to compare with, git asks the one that it knows by that name.
  if (tracked === '') lease.push('--force-if-includes');
  else if (force === true && !(await hasTakenIn(repository, source, tracked)))
    return { ok: false, error: `Updates were rejected: ${tracked} has commits that ${name} has never held.` };
  const options = [
    ...(force === true ? lease : []),
    ...(!hasOwnRules && (setUpstream === true || upstream === null || renamed) ? ['--set-upstream'] : []),
  ];
  return repository.change(['push', ...options, '--', remote, target], { kind: 'network', env });
}

/** Whether a forced push would be let through: the branch has taken in all that it would replace. */
export async function canForce(repository: Repository, branch: string): Promise<boolean> {
  const source = `refs/heads/${branchArgument(branch)}`;
  const { tracked } = await destination(repository, source);
  return tracked !== '' && hasTakenIn(repository, source, tracked);
}

async function destination(repository: Repository, branch: string) {
  const fields = ['%(push)', '%(push:remotename)', '%(upstream:remotename)', '%(upstream:remoteref)'];
  const [refs, remotes, rule] = await Promise.all([
    repository.read(['for-each-ref', `--format=${fields.join('%00')}`, branch]),
    repository.read(['remote']),
    repository.read(['config', '--get', 'push.default'], { none: /^$/ }),
  ]);
  const [tracked = '', chosen, from = '', ref = ''] = refs.split('\n')[0]!.split('\0');
  const all = remotes.split('\n').filter(Boolean);
  const remote = chosen && chosen !== '.' ? chosen : all.length === 1 ? all[0]! : 'origin';
  return {
    remote,
    tracked,
    // A branch that tracks a local one has nothing on a remote yet.
    upstream: from && from !== '.' ? { remote: from, ref } : null,
    hasOwnRules: await repository.test(['config', '--get-all', `remote.${remote}.push`]),
    toUpstream: /^(upstream|tracking)$/.test(rule.trim()),
  };
}

/** Whether each commit of `tracked`, as last fetched, was ever part of the branch, or was picked onto it. */
async function hasTakenIn(repository: Repository, branch: string, tracked: string): Promise<boolean> {
  const past = await repository.read(['log', '--walk-reflogs', '--format=^%H', branch, '--'], { none: /^/ });
  const neverHeld = await revisions(repository, ['--stdin'], `${tracked}\n${past}`);
  if (neverHeld.length === 0) return true;
  const notPicked = await revisions(repository, ['--cherry-pick', '--right-only', `${branch}...${tracked}`, '--']);
  return !neverHeld.some((hash) => notPicked.includes(hash));
}

async function revisions(repository: Repository, options: string[], input = ''): Promise<string[]> {
  const listed = await repository.read(['rev-list', ...options], { input, none: NO_REVISION });
  return listed.split('\n').filter(Boolean);
}
