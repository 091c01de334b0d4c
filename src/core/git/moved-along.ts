import { refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

/** The branches below its own that a rebase took along on its way from `head` to `left`, where the settings want it so. */
export async function movedAlong(repository: Repository, head: string, left: string): Promise<string[]> {
  const between = [`--merged=${refArgument(left)}`, `--no-merged=${refArgument(head)}`];
  const names = await repository.read(['for-each-ref', '--format=%(refname:lstrip=2)', ...between, 'refs/heads/']);
  const branches = names.split('\n').slice(0, -1);
  const lastMove = (name: string) =>
    repository.read(['log', '--walk-reflogs', '--max-count=1', '--format=%gs', `refs/heads/${name}`, '--'], {
      none: /^/,
    });
  const moves = await Promise.all(branches.map(lastMove));
  return branches.filter((_, at) => moves[at]!.startsWith('rewritten during rebase'));
}
