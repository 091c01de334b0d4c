import type { Outcome } from '../../shared/outcome.ts';
import { refArgument, textArgument } from './arguments.ts';
import { operationInProgress } from './operation-in-progress.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';

const refuse = (error: string): Outcome => ({ ok: false, error });

/**
 * Puts one commit with the same files in place of all after `baseRef`. Index and working tree are not touched, so
 * what is staged or changed stays so.
 */
export async function squash(repository: Repository, baseRef: string, message: string): Promise<Outcome> {
  const text = textArgument(message).trim();
  if (text === '') return refuse('The commit needs a message.');
  const operation = operationInProgress(repository);
  if (operation) return refuse(`Finish the ${operation} in progress first.`);

  const [base, head] = await Promise.all([
    revParse(repository, `${refArgument(baseRef)}^{commit}`),
    revParse(repository, 'HEAD'),
  ]);
  if (!base || !head) return refuse(`There is no commit ${baseRef} to squash onto.`);
  if (base === head) return refuse('There is no commit after that one.');
  if (!(await repository.test(['merge-base', '--is-ancestor', base, head])))
    return refuse('That commit is not on the current branch.');

  const signs = (await repository.read(['config', '--type=bool', 'commit.gpgSign'], { none: /^$/ })).trim() === 'true';
  const made = await repository.run(['commit-tree', `${head}^{tree}`, '-p', base, ...(signs ? ['-S'] : [])], {
    kind: 'change',
    input: `${text}\n`,
  });
  if (made.code !== 0) return refuse(made.stderr.toString().trim());
  // Naming the old commit makes git refuse when another program has moved the branch meanwhile.
  const commit = made.stdout.toString().trim();
  return repository.change(['update-ref', '-m', `squash: ${text.split('\n')[0]}`, 'HEAD', commit, head]);
}
