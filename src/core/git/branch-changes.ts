import type { Outcome } from '../../shared/outcome.ts';
import { branchArgument, refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';
import { trackingOption } from './tracking.ts';

export async function createBranch(
  repository: Repository,
  name: string,
  checkout: boolean,
  startPoint?: string | null,
): Promise<Outcome> {
  const branch = branchArgument(name);
  const start = startPoint == null ? undefined : refArgument(startPoint);
  const track = await trackingOption(repository, branch, start);
  const command = checkout === true ? ['switch', track, '--create'] : ['branch', track];
  return repository.change([...command, branch, ...(start === undefined ? [] : [start])]);
}

/** Without force, git keeps a branch whose commits no other one has. */
export async function deleteBranch(repository: Repository, name: string, force: boolean): Promise<Outcome> {
  return repository.change(['branch', force === true ? '-D' : '-d', '--', branchArgument(name)]);
}

export async function renameBranch(repository: Repository, from: string, to: string): Promise<Outcome> {
  return repository.change(['branch', '--move', '--', branchArgument(from), branchArgument(to)]);
}
