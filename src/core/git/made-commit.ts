import type { Made } from '../../shared/git.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';

/** How git tells of a new commit, behind all that hooks may have said: "[main 1a2b3c4] Subject". */
const TOLD = /^\[[^\]\n]* ([0-9a-f]{4,64})\] /gm;

/**
 * Which commit `git commit` has made, from what it said. HEAD does not tell: an agent may have committed in the instant
 * after.
 */
export async function madeCommit(repository: Repository, said: string, amended: boolean): Promise<Made | null> {
  const short = [...said.matchAll(TOLD)].at(-1)?.[1] ?? 'HEAD';
  const made = await revParse(repository, `${short}^{commit}`);
  if (made === null) return null;
  if (!amended) return { made, before: await revParse(repository, `${made}^`) };
  const past = await repository.read(['rev-list', '--walk-reflogs', '--max-count=100', 'HEAD'], { none: /^/ });
  const stood = past.split('\n');
  const at = stood.indexOf(made);
  return { made, before: (at >= 0 && stood[at + 1]) || null };
}
