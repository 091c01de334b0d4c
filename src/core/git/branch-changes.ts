import type { DeletedBranch } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { BadArgument, branchArgument, refArgument } from './arguments.ts';
import { branchNamed } from './branch-named.ts';
import { needBranch } from './current-branch.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';
import { switchTo, type Switched } from './switch-to.ts';
import { trackingOption } from './tracking.ts';

export async function createBranch(
  repository: Repository,
  name: string,
  checkout: boolean,
  startPoint?: string | null,
  shown?: string,
): Promise<Switched> {
  const branch = branchArgument(name);
  const start = startPoint == null ? undefined : await branchNamed(repository, startPoint);
  const track = await trackingOption(repository, branch, start);
  await needBranch(repository, shown);
  const made = [branch, ...(start === undefined ? [] : [start])];
  if (checkout !== true) return repository.change(['branch', track, ...made]);
  return switchTo(repository, ['switch', track, '--create', ...made]);
}

/** Without force, git keeps a branch whose commits no other one has. */
export async function deleteBranch(
  repository: Repository,
  name: string,
  force: boolean,
): Promise<Outcome<{ deleted: DeletedBranch }>> {
  const branch = branchArgument(name);
  const settings = await settingsOf(repository, branch);
  const outcome = await repository.change(['branch', force === true ? '-D' : '-d', '--', branch]);
  if (!outcome.ok) return outcome;
  // Somebody may have committed there a moment ago: only git knows what it has let go.
  const short = /\(was ([0-9a-f]+)\)/.exec(outcome.output)?.[1] ?? '';
  const tip = (await revParse(repository, `${short}^{commit}`)) ?? '';
  return { ok: true, deleted: { name: branch, tip, settings } };
}

export async function restoreBranch(repository: Repository, deleted: DeletedBranch): Promise<Outcome> {
  const branch = branchArgument(deleted?.name);
  const made = await repository.change(['branch', '--no-track', '--', branch, refArgument(deleted.tip)]);
  if (!made.ok) return made;
  for (const [key, value] of deleted.settings) {
    if (!key.startsWith(`branch.${branch}.`)) throw new BadArgument(`${key} is no setting of ${branch}.`);
    await repository.change(['config', '--add', key, value]);
  }
  return { ok: true };
}

/** What it tracks, among others. */
async function settingsOf(repository: Repository, branch: string): Promise<[string, string][]> {
  const list = await repository.readList(['config', '--local', '--null', '--list'], { none: /^/ });
  return list
    .map((entry): [string, string] => {
      const [key, ...value] = entry.split('\n') as [string, ...string[]];
      return [key, value.join('\n')];
    })
    .filter(([key]) => key.startsWith(`branch.${branch}.`) && !key.slice(`branch.${branch}.`.length).includes('.'));
}

export async function renameBranch(repository: Repository, from: string, to: string): Promise<Outcome> {
  return repository.change(['branch', '--move', '--', branchArgument(from), branchArgument(to)]);
}
