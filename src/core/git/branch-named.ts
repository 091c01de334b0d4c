import { refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

/** What can mean nothing else. */
const CERTAIN = /^(?:HEAD|[0-9a-f]{40}|refs\/.+)$/;

/** The branch of this name, as git takes it: left to itself, git would prefer a tag that is called the same. */
export async function branchNamed(repository: Repository, name: string): Promise<string> {
  const ref = refArgument(name);
  if (CERTAIN.test(ref)) return ref;
  const kinds = ['tags', 'heads', 'remotes'].map((kind) => `refs/${kind}/${ref}`);
  const found = (await repository.read(['for-each-ref', '--format=%(refname)', ...kinds])).split('\n');
  const [tag, ...branches] = kinds.map((full) => found.includes(full));
  if (!tag) return ref;
  const [isLocal, isRemote] = branches;
  return isLocal ? `heads/${ref}` : isRemote ? `remotes/${ref}` : ref;
}

/** The same for each end of a range. */
export async function rangeOf(repository: Repository, refOrRange: string): Promise<string> {
  const ends = refArgument(refOrRange).split('..');
  return (await Promise.all(ends.map((end) => end && branchNamed(repository, end)))).join('..');
}
