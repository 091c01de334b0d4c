import type { Outcome } from '../../shared/outcome.ts';
import { refArgument, textArgument } from './arguments.ts';
import { needBranch } from './current-branch.ts';
import { operationInProgress } from './operation-in-progress.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';

const refuse = (error: string): Outcome => ({ ok: false, error });

/**
 * Puts one commit with the same files in place of all after `baseRef`. Index and working tree are not touched, so
 * what is staged or changed stays so.
 */
export async function squash(
  repository: Repository,
  baseRef: string,
  message: string,
  shown?: string,
): Promise<Outcome> {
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
    env: await authorOfFirst(repository, base, head),
  });
  if (made.code !== 0) return refuse(made.stderr.toString().trim());
  await needBranch(repository, shown);
  // Naming the old commit makes git refuse when another program has moved the branch meanwhile.
  const commit = made.stdout.toString().trim();
  return repository.change(['update-ref', '-m', `squash: ${text.split('\n')[0]}`, 'HEAD', commit, head]);
}

/** It stays the work of whoever began it, as with git's own way of folding commits. */
async function authorOfFirst(repository: Repository, base: string, head: string): Promise<Record<string, string>> {
  const format = ['--no-show-signature', '--encoding=UTF-8', '--date=raw', '--format=%an%x00%ae%x00@%ad%x00'];
  const said = await repository.readList(['log', '--first-parent', ...format, `${base}..${head}`, '--']);
  const [name, email, date] = said.slice(-3) as [string, string, string];
  return { GIT_AUTHOR_NAME: name.trim(), GIT_AUTHOR_EMAIL: email, GIT_AUTHOR_DATE: date };
}
