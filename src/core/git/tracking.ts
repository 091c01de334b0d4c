import type { Repository } from './repository.ts';

/**
 * A new branch tracks its start point only when that is the remote branch of the same name. Left to itself git makes
 * "fix/a" from "origin/main" track main, and its first push would aim there.
 */
export async function trackingOption(repository: Repository, name: string, startPoint?: string): Promise<string> {
  if (startPoint === undefined) return '--no-track';
  const [start, remotes] = await Promise.all([
    repository.read(['rev-parse', '--symbolic-full-name', startPoint], { none: /^/ }),
    repository.read(['remote']),
  ]);
  const own = remotes.split('\n').some((remote) => start.trim() === `refs/remotes/${remote}/${name}`);
  return own ? '--track' : '--no-track';
}
