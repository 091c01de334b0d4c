import type { Outcome } from '../../shared/outcome.ts';
import { refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

/** @param remote instead of the one that the branch belongs to */
export async function fetch(
  repository: Repository,
  env?: Record<string, string>,
  remote?: string,
): Promise<Outcome<{ output: string }>> {
  // git is content with nothing to fetch from, which would read as "nothing new".
  if ((await repository.read(['remote'])) === '') return { ok: false, error: 'No such remote: none is configured.' };
  const from = remote === undefined ? [] : [refArgument(remote)];
  const run = (...options: string[]) => repository.change(['fetch', ...options, ...from], { kind: 'network', env });
  const outcome = await run();
  // A branch that is gone there holds the place of a new one: "topic" that of "topic/a".
  return !outcome.ok && /git remote prune/.test(outcome.error) ? run('--prune') : outcome;
}
