import type { Outcome } from '../../shared/outcome.ts';
import type { Repository } from './repository.ts';

export async function fetch(
  repository: Repository,
  env?: Record<string, string>,
): Promise<Outcome<{ output: string }>> {
  // git is content with nothing to fetch from, which would read as "nothing new".
  if ((await repository.read(['remote'])) === '') return { ok: false, error: 'No such remote: none is configured.' };
  return repository.change(['fetch'], { kind: 'network', env });
}
