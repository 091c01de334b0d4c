import type { BranchInfo } from '../../shared/git.ts';
import type { Repository } from './repository.ts';

const FIELDS = ['%(refname)', '%(symref)', '%(HEAD)', '%(upstream)', '%(upstream:track,nobracket)'];
const LOCAL = 'refs/heads/';
const REMOTE = 'refs/remotes/';

/** Local branches by name, then remote ones by name. */
export async function listBranches(repository: Repository): Promise<BranchInfo[]> {
  const text = await repository.read(['for-each-ref', `--format=${FIELDS.join('%00')}`, LOCAL, REMOTE]);
  const branches: BranchInfo[] = [];
  for (const line of text.split('\n')) {
    const [ref, target, head, upstream, track] = line.split('\0');
    if (ref?.startsWith(LOCAL)) {
      const counts = upstream!.startsWith(REMOTE) ? track! : '';
      branches.push({
        name: ref.slice(LOCAL.length),
        remote: false,
        current: head === '*',
        ahead: Number(/ahead (\d+)/.exec(counts)?.[1] ?? 0),
        behind: Number(/behind (\d+)/.exec(counts)?.[1] ?? 0),
      });
    } else if (ref?.startsWith(REMOTE) && !target) {
      // One that points at another is the remote's HEAD, no branch of its own.
      branches.push({ name: ref.slice(REMOTE.length), remote: true, current: false, ahead: 0, behind: 0 });
    }
  }
  if (branches.some((branch) => branch.current)) return branches;

  const unborn = (await repository.read(['symbolic-ref', '--quiet', 'HEAD'], { none: /^$/ })).trim();
  if (!unborn.startsWith(LOCAL)) return branches;
  const name = unborn.slice(LOCAL.length);
  return [{ name, remote: false, current: true, ahead: 0, behind: 0, unborn: true }, ...branches];
}
