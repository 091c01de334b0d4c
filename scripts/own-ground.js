/** What a run that makes repositories and profiles of its own must not inherit. */
import { execFileSync } from 'node:child_process';

/**
 * Frees an environment from the repository of a git command that started us (a hook, `git rebase --exec`), where every
 * commit of a test would land, and from what leads out of a home of one's own: to the person's trash, for one.
 */
export function standAlone(environment) {
  const foreign = execFileSync('git', ['rev-parse', '--local-env-vars'], { encoding: 'utf8' }).split('\n');
  for (const name of foreign.filter(Boolean)) delete environment[name];
  for (const kind of ['DATA', 'CONFIG', 'STATE', 'CACHE']) delete environment[`XDG_${kind}_HOME`];
}
