import { refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

/** What can mean nothing else. */
const CERTAIN = /^(?:HEAD|[0-9a-f]{40}|refs\/.+)$/;

/**
 * The branch of this name or ref, as one would type it for git, which writes it into messages. Left to itself, git would
 * prefer a tag that is called the same, and a local branch "origin/main" to the remote's.
 */
export async function branchNamed(repository: Repository, nameOrRef: string): Promise<string> {
  const ref = refArgument(nameOrRef);
  const [, asked, short = ref] = /^refs\/(heads|remotes)\/(.+)/.exec(ref) ?? [];
  if (CERTAIN.test(short)) return ref;
  const kinds = ['tags', 'heads', 'remotes'].map((kind) => `refs/${kind}/${short}`);
  const found = (await repository.read(['for-each-ref', '--format=%(refname)', ...kinds])).split('\n');
  const [isTag, isLocal, isRemote] = kinds.map((full) => found.includes(full));
  const kind = asked ?? (isLocal ? 'heads' : isRemote ? 'remotes' : undefined);
  const isTaken = isTag || (kind === 'remotes' && isLocal);
  return kind && isTaken ? `${kind}/${short}` : short;
}

/** The same for each end of a range. */
export async function rangeOf(repository: Repository, refOrRange: string): Promise<string> {
  const ends = refArgument(refOrRange).split('..');
  return (await Promise.all(ends.map((end) => end && branchNamed(repository, end)))).join('..');
}
