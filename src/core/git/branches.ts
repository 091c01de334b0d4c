import type { BranchInfo } from '../../shared/git.ts';
import { distances, type Pair } from './distances.ts';
import type { Repository } from './repository.ts';

const FIELDS = ['%(refname)', '%(objectname)', '%(symref)', '%(HEAD)', '%(upstream)'];
const LOCAL = 'refs/heads/';
const REMOTE = 'refs/remotes/';

/** Local branches by name, then remote ones by name. */
export async function listBranches(repository: Repository): Promise<BranchInfo[]> {
  const text = await repository.read(['for-each-ref', `--format=${FIELDS.join('%00')}`, LOCAL, REMOTE]);
  const refs = text
    .split('\n')
    .slice(0, -1)
    .map((line) => line.split('\0') as [ref: string, hash: string, target: string, head: string, upstream: string]);

  const hashes = new Map(refs.map(([ref, hash]) => [ref, hash]));
  const pairs = new Map<string, Pair>();
  for (const [ref, hash, , , upstream] of refs) {
    const theirs = upstream.startsWith(REMOTE) ? hashes.get(upstream) : undefined;
    if (theirs !== undefined && theirs !== hash) pairs.set(ref, `${hash}...${theirs}`);
  }
  const moved = await distances(repository, pairs);

  const branches: BranchInfo[] = [];
  for (const [ref, tip, target, head] of refs) {
    const { ahead, behind } = moved.get(ref) ?? { ahead: 0, behind: 0 };
    if (ref.startsWith(LOCAL))
      branches.push({ name: ref.slice(LOCAL.length), remote: false, current: head === '*', ahead, behind, tip });
    // One that points at another is the remote's HEAD, no branch of its own.
    else if (!target)
      branches.push({ name: ref.slice(REMOTE.length), remote: true, current: false, ahead, behind, tip });
  }
  if (branches.some((branch) => branch.current)) return branches;

  const unborn = (await repository.read(['symbolic-ref', '--quiet', 'HEAD'], { none: /^$/ })).trim();
  if (!unborn.startsWith(LOCAL)) return branches;
  const name = unborn.slice(LOCAL.length);
  return [{ name, remote: false, current: true, ahead: 0, behind: 0, unborn: true }, ...branches];
}
