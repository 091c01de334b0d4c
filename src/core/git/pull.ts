import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import { currentBranch } from './current-branch.ts';
import { fetch } from './fetch.ts';
import { runMerge } from './merge.ts';
import { needPrograms } from './repository-programs.ts';
import { replay } from './replay.ts';
import type { Repository } from './repository.ts';
import { moveSubmodules, submodulesFollow } from './submodules.ts';

type Told = Outcome<{ output: string }>;

/**
 * Fetches, and brings what came into the branch. Only that second part waits for other changes and holds them up: a
 * remote can take as long as it likes. With the branch for which somebody has just fetched, there is no first part.
 */
export async function pull(repository: Repository, env?: Record<string, string>, fetched?: string): Promise<Told> {
  const branch = fetched ?? (await currentBranch(repository));
  if (branch === '') return { ok: false, error: 'You are not currently on a branch.' };
  const setting = async (key: string) =>
    (await repository.read(['config', '--get', `branch.${branch}.${key}`], { none: /^/ })).trim();
  const [remote, upstream] = await Promise.all([setting('remote'), setting('merge')]);
  if (!upstream) return { ok: false, error: 'There is no tracking information for the current branch.' };

  // One that tracks a local branch has nothing to fetch.
  if (fetched === undefined && remote !== '.') {
    const outcome = await fetch(repository, env);
    if (!outcome.ok) return outcome;
  }
  if (remote !== '.' && (await isGone(repository, remote, upstream, env)))
    return { ok: false, error: `${remote} no longer has the branch ${upstream.replace('refs/heads/', '')}.` };
  return repository.turns.next(async () => {
    await needPrograms(repository);
    if ((await currentBranch(repository)) !== branch)
      return { ok: false, error: `${branch} was left while its commits were fetched. Nothing was merged.` };
    const follow = await submodulesFollow(repository);
    const outcome = await integrate(repository, branch);
    if (!outcome.ok || !follow) return outcome;
    // Left behind, they would pass for changes, and the next commit would take back what came in.
    return { ok: true, output: `${outcome.output}\n${await moveSubmodules(repository)}`.trim() };
  });
}

/** What was fetched of it last is still here: merged, it would pass for "nothing new". */
async function isGone(
  repository: Repository,
  remote: string,
  branch: string,
  env?: Record<string, string>,
): Promise<boolean> {
  const fetched = await readFile(join(repository.gitFolder, 'FETCH_HEAD'), 'utf8').catch(() => '');
  // The branch to be merged is the one without a remark. Somebody else may have fetched another one meanwhile.
  if (/^[0-9a-f]+\t\t/m.test(fetched)) return false;
  const asked = await repository.run(['ls-remote', '--exit-code', '--', remote, branch], { kind: 'network', env });
  return asked.code === 2;
}

/** Merges or rebases as the developer has chosen for this repository; without a choice it only moves forward. */
async function integrate(repository: Repository, branch: string): Promise<Told> {
  const setting = async (key: string) =>
    (await repository.read(['config', '--type=bool-or-str', '--get', key], { none: /^/ })).trim();
  const [forBranch, forAll, forward] = await Promise.all(
    [`branch.${branch}.rebase`, 'pull.rebase', 'pull.ff'].map(setting),
  );
  const rebase = forBranch || forAll;
  if (rebase && rebase !== 'false') {
    // Without a name git takes the upstream, and leaves out what has been dropped there.
    const outcome = await replay(repository, ['rebase', ...(/^m/.test(rebase) ? ['--rebase-merges'] : [])]);
    return outcome.ok ? { ok: true, output: outcome.output.replace(/^Current branch .* is/m, 'Already') } : outcome;
  }
  const how = { only: ['--ff-only'], false: ['--no-ff'], true: ['--ff'] }[forward!];
  const unchosen = rebase === 'false' ? [] : ['--ff-only'];
  return runMerge(repository, [...(how ?? unchosen), '@{upstream}']);
}
