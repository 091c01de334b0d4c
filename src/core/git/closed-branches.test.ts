import { expect, test } from 'vitest';
import { core } from '../core.ts';
import { scratchRepository } from './scratch-repository.ts';

test('a closed branch is still that work until its name is used for something else', async () => {
  const work = scratchRepository();
  const base = work.commit('Base');
  const branch = (name: string, from = base) => work.git('switch', '--quiet', '--create', name, from);
  const madeAt = Date.now();

  branch('as-it-was');
  const head = work.commit('Login');
  branch('went-on', head);
  work.commit('After the merge');
  branch('started-afresh');
  work.commit('New');
  work.git('switch', '--quiet', 'main');
  work.git('merge', '--quiet', '--no-ff', '--message', 'Merge', 'as-it-was');
  branch('from-the-merge', 'main');
  work.commit('New');

  const git = await core.gitOpen(work.root);
  const [before, after] = [madeAt - 3_600_000, madeAt + 3_600_000];
  const unknown = '1'.repeat(40);
  const closed = [
    { branch: 'as-it-was', head, closedAt: before },
    { branch: 'went-on', head, closedAt: before },
    { branch: 'started-afresh', head, closedAt: before },
    { branch: 'from-the-merge', head, closedAt: after },
    { branch: 'gone', head, closedAt: after },
  ];
  expect(await git.gitStillClosed(closed)).toEqual(['as-it-was', 'went-on']);
  // What was pushed last is not known here: the time of the newest commit tells.
  const byTime = (closedAt?: number) => git.gitStillClosed([{ branch: 'went-on', head: unknown, closedAt }]);
  expect([await byTime(after), await byTime(before), await byTime()]).toEqual([['went-on'], [], []]);
});
