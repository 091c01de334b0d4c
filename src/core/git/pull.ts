import type { Outcome } from '../../shared/outcome.ts';
import type { Repository } from './repository.ts';

/** Merges or rebases as the developer has chosen for this repository; without a choice it only moves forward. */
export async function pull(repository: Repository, env?: Record<string, string>): Promise<Outcome<{ output: string }>> {
  const branch = (await repository.read(['symbolic-ref', '--quiet', '--short', 'HEAD'], { none: /^/ })).trim();
  const choices = await Promise.all(
    ['pull.rebase', 'pull.ff', `branch.${branch}.rebase`].map((key) => repository.test(['config', '--get', key])),
  );
  const forward = choices.includes(true) ? [] : ['--ff-only'];
  return repository.change(['pull', ...forward], { kind: 'network', env });
}
