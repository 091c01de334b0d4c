import type { Outcome } from '../../shared/outcome.ts';
import { branchArgument } from './arguments.ts';
import { branchNamed } from './branch-named.ts';
import type { Repository } from './repository.ts';
import { switchTo, type Switched } from './switch-to.ts';
import { trackingOption } from './tracking.ts';

export async function createBranch(
  repository: Repository,
  name: string,
  checkout: boolean,
  startPoint?: string | null,
): Promise<Switched> {
  const branch = branchArgument(name);
  const start = startPoint == null ? undefined : await branchNamed(repository, startPoint);
  const track = await trackingOption(repository, branch, start);
  const made = [branch, ...(start === undefined ? [] : [start])];
  if (checkout !== true) return repository.change(['branch', track, ...made]);
  return switchTo(repository, ['switch', track, '--create', ...made]);
}

/** Without force, git keeps a branch whose commits no other one has. */
export async function deleteBranch(repository: Repository, name: string, force: boolean): Promise<Outcome> {
  return repository.change(['branch', force === true ? '-D' : '-d', '--', branchArgument(name)]);
}

export async function renameBranch(repository: Repository, from: string, to: string): Promise<Outcome> {
  return repository.change(['branch', '--move', '--', branchArgument(from), branchArgument(to)]);
}
