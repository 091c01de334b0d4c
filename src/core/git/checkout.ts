import { branchName } from '../../shared/git.ts';
import { refArgument } from './arguments.ts';
import { operationInProgress } from './operation-in-progress.ts';
import type { Repository } from './repository.ts';
import { switchTo, type Switched } from './switch-to.ts';

/**
 * Switches to a branch or commit; "-" is the one before. A remote's branch is worked on in the local one that tracks
 * it, which is made when there is none: what is committed on the remote's own would be on no branch.
 */
export async function checkout(repository: Repository, ref: string): Promise<Switched> {
  const open = operationInProgress(repository);
  // git would forget a merge, and go on with a rebase on the wrong branch.
  if (open) return { ok: false, error: `Finish the ${open} in progress first.` };
  if (ref === '-') return switchTo(repository, ['checkout', '-', '--']);
  const remote = await remoteBranch(repository, refArgument(ref));
  // By its ref, git would check out a branch's commit and leave the branch.
  const name = branchName(ref);
  if (remote === null) return switchTo(repository, ['checkout', name, '--']);

  const locals = await localBranches(repository);
  const own = locals.find((local) => local.name === remote.name);
  const tracking = own?.upstream === remote.ref ? own : locals.find((local) => local.upstream === remote.ref);
  const local = tracking ?? (own?.upstream === '' ? own : undefined);
  if (local) return switchTo(repository, ['checkout', local.name, '--']);
  if (own) {
    const tracked = own.upstream.replace(/^refs\/(heads|remotes)\//, '');
    const error = `${own.name} is here already and tracks ${tracked}. Make a new branch from ${name} instead.`;
    return { ok: false, error };
  }
  return switchTo(repository, ['checkout', '--track', '-b', remote.name, remote.ref]);
}

/** The remote branch that a name means, and what it is called there. */
async function remoteBranch(repository: Repository, name: string): Promise<{ ref: string; name: string } | null> {
  const full = await repository.read(['rev-parse', '--symbolic-full-name', name], { none: /^/ });
  const ref = full.trim();
  if (!ref.startsWith('refs/remotes/')) return null;
  // A remote's name may hold a slash as well.
  const remotes = (await repository.read(['remote'])).split('\n').filter(Boolean);
  const prefixes = remotes.map((remote) => `refs/remotes/${remote}/`).filter((prefix) => ref.startsWith(prefix));
  const [prefix] = prefixes.sort((a, b) => b.length - a.length);
  return prefix ? { ref, name: ref.slice(prefix.length) } : null;
}

async function localBranches(repository: Repository): Promise<{ name: string; upstream: string }[]> {
  const text = await repository.read(['for-each-ref', '--format=%(refname:lstrip=2)%00%(upstream)', 'refs/heads/']);
  return text
    .split('\n')
    .slice(0, -1)
    .map((line) => {
      const [name, upstream] = line.split('\0') as [string, string];
      return { name, upstream };
    });
}
