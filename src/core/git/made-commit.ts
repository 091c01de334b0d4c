import type { Made } from '../../shared/git.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';
import { readStatus } from './status.ts';

/** How git tells of a new commit, behind all that hooks may have said: "[main 1a2b3c4] Subject". */
const TOLD = /^\[[^\]\n]* ([0-9a-f]{4,64})\] /gm;

/**
 * Which commit `git commit` has made, from what it said. HEAD does not tell: an agent may have committed in the instant
 * after.
 * @param branch the one that it was for
 * @param staged the files that were to be in it
 */
export async function madeCommit(
  repository: Repository,
  said: string,
  amended: boolean,
  branch: string | null,
  staged: string[] | null,
): Promise<Made | null> {
  const short = [...said.matchAll(TOLD)].at(-1)?.[1] ?? 'HEAD';
  const made = await revParse(repository, `${short}^{commit}`);
  if (made === null) return null;
  const elsewhere = await strayedTo(repository, made, branch);
  const where = elsewhere === null ? {} : { elsewhere };
  const before = amended ? await amendedBy(repository, made) : await revParse(repository, `${made}^`);
  const unlike = await unlikeStaged(repository, before, made, staged);
  return { made: await stamped(repository, made), before, ...where, ...unlike };
}

/**
 * A hook that runs after a commit may amend it, to put a stamp into it. What stands in its place then is the person's own,
 * and is taken back like it.
 */
async function stamped(repository: Repository, made: string): Promise<string> {
  if ((await revParse(repository, 'HEAD')) === made) return made;
  const walk = ['log', '--walk-reflogs', '--max-count=100', '--no-show-signature', '--format=%H %gs', 'HEAD', '--'];
  const moves = (await repository.read(walk, { none: /^/ })).split('\n');
  const at = moves.findIndex((move) => move.startsWith(made));
  const since = moves.slice(0, Math.max(at, 0));
  return since.every((move) => / commit \(amend\)/.test(move)) ? (since[0]?.split(' ')[0] ?? made) : made;
}

async function amendedBy(repository: Repository, made: string): Promise<string | null> {
  const stood = await past(repository, 'HEAD');
  const at = stood.indexOf(made);
  return (at >= 0 && stood[at + 1]) || null;
}

/** Where it has stood, newest first. */
async function past(repository: Repository, ref: string): Promise<string[]> {
  const walk = ['rev-list', '--walk-reflogs', '--max-count=100', ref, '--'];
  return (await repository.read(walk, { none: /^/ })).split('\n');
}

/** Git takes what is staged once the hooks are done: an agent may have reset the index by then, or added to it. */
async function unlikeStaged(
  repository: Repository,
  before: string | null,
  made: string,
  staged: string[] | null,
): Promise<Pick<Made, 'lacks' | 'along'>> {
  if (!staged || before === null) return {};
  const compare = ['diff-tree', '-r', '--name-only', '--no-renames', '--ignore-submodules=none', '-z', before, made];
  const held = await repository.readNames(compare);
  const [known, taken] = [new Set(staged), new Set(held)];
  const gone = [...known].filter((name) => !taken.has(name));
  const lacks = gone.length === known.size ? gone : await stillChanged(repository, gone);
  const along = held.filter((name) => !known.has(name));
  return { ...(lacks.length > 0 && { lacks }), ...(along.length > 0 && { along }) };
}

/** A formatter may have brought a file back to what it was: then nothing of it is left to commit. */
async function stillChanged(repository: Repository, names: string[]): Promise<string[]> {
  if (names.length === 0) return [];
  const { staged, unstaged, conflicted } = await readStatus(repository);
  const changed = new Set([...staged, ...unstaged, ...conflicted].map(({ path }) => path));
  return names.filter((name) => changed.has(name));
}

/** While hooks run an agent can make a branch where this one stands, and switch: git then commits to that. */
async function strayedTo(repository: Repository, made: string, branch: string | null): Promise<string | null> {
  if (branch === null || branch === 'HEAD') return null;
  const ref = `refs/heads/${branch}`;
  if (await repository.test(['merge-base', '--is-ancestor', made, ref])) return null;
  // A hook that runs after it may have amended it already, or an agent.
  if ((await past(repository, ref)).includes(made)) return null;
  const holders = ['for-each-ref', `--contains=${made}`, '--format=%(refname:lstrip=2)', 'refs/heads/'];
  return (await repository.read(holders)).split('\n')[0] || 'HEAD';
}
