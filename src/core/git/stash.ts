import type { StashEntry } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { countArgument, refArgument, textArgument } from './arguments.ts';
import { filesInTheWay } from './in-the-way.ts';
import type { Repository } from './repository.ts';

/** Puts all changes aside, new files too, and leaves a clean tree. */
export async function stash(repository: Repository, message?: string): Promise<Outcome> {
  const named = message == null ? [] : [`--message=${textArgument(message)}`];
  // git deletes it to bring the last commit back, and could not put all of it back there later.
  const blocked = (await filesInTheWay(repository, 'HEAD')).find(({ isOther }) => isOther);
  if (blocked)
    return { ok: false, error: `${blocked.path} has taken the place of what was committed. Move it away first.` };
  const before = await newest(repository);
  const outcome = await repository.change(['stash', 'push', '--include-untracked', ...named]);
  // With nothing to put aside git is content as well, and the caller's pop would bring back an older entry.
  if (outcome.ok && (await newest(repository)) === before) return { ok: false, error: 'No local changes to save' };
  return outcome;
}

/** Brings the newest entry back; git keeps the entry when it clashes with the tree. */
export async function stashPop(repository: Repository): Promise<Outcome> {
  return restore(repository, ['stash', 'pop']);
}

/** An entry of the list, or changes that were kept beside it. */
export async function stashApply(repository: Repository, entry: number | string): Promise<Outcome> {
  const kept = typeof entry === 'string' ? refArgument(entry) : `stash@{${countArgument(entry)}}`;
  return restore(repository, ['stash', 'apply', kept]);
}

/** What was staged comes back staged, unless the index has moved on too far. */
async function restore(repository: Repository, command: string[]): Promise<Outcome> {
  const outcome = await repository.change([...command, '--index']);
  return outcome.ok || !/--index/.test(outcome.error) ? outcome : repository.change(command);
}

export async function stashDrop(repository: Repository, index: number): Promise<Outcome> {
  return repository.change(['stash', 'drop', `stash@{${countArgument(index)}}`]);
}

/** Newest first. */
export async function stashList(repository: Repository): Promise<StashEntry[]> {
  return (await repository.readList(['stash', 'list', '-z', '--format=%gs'])).map((message) => ({ message }));
}

function newest(repository: Repository): Promise<string> {
  return repository.read(['rev-parse', '--quiet', '--verify', 'refs/stash'], { none: /^$/ });
}
