import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { core, type GitCheckout } from '../core.ts';
import { refused, type Scratch, scratchRepository } from './scratch-repository.ts';

let scratch: Scratch;
let git: GitCheckout;

const CLASHING = ['both', 'only ours', 'only theirs'];

/** A merge that brings "changed" and "new", deletes "old", and stops at three conflicts. */
beforeEach(async () => {
  scratch = scratchRepository();
  scratch.commit('base', { both: 'a', 'only ours': 'a', 'only theirs': 'a', changed: 'a', old: 'a', other: 'a' });
  scratch.git('switch', '--quiet', '--create', 'topic');
  for (const name of ['only ours', 'old']) rmSync(join(scratch.root, name));
  scratch.commit('topic', { both: 'theirs', 'only theirs': 'theirs', changed: 'theirs', new: 'theirs' });
  scratch.git('switch', '--quiet', 'main');
  rmSync(join(scratch.root, 'only theirs'));
  scratch.commit('main', { both: 'ours', 'only ours': 'ours' });
  git = await core.gitOpen(scratch.root);
  expect(await git.gitMerge('topic')).toEqual(refused(/CONFLICT/));
});

const conflicts = async () => (await git.gitStatus())!.conflicted.map(({ path, conflictKind }) => [path, conflictKind]);

test('a conflict that was rolled back comes back as one, with what was typed into it', async () => {
  scratch.write('both', 'half settled');
  const [files, clashes, entries] = [scratch.everything(), await conflicts(), scratch.git('ls-files', '--stage')];
  const outcome = await git.gitRollback(CLASHING.map((name) => join(scratch.root, name)));
  expect(outcome).toMatchObject({ ok: true });
  expect([await conflicts(), scratch.read('both')]).toEqual([[], 'ours']);
  const { replaced } = outcome as Extract<typeof outcome, { ok: true }>;
  expect(await git.gitPutBack(replaced)).toMatchObject({ ok: true });
  expect([scratch.everything(), await conflicts(), scratch.git('ls-files', '--stage')]).toEqual([
    files,
    clashes,
    entries,
  ]);

  // Somebody has settled it meanwhile.
  await git.gitRollback([join(scratch.root, 'both')]);
  scratch.write('both', 'settled');
  scratch.git('add', 'both');
  scratch.write('both', 'ours');
  expect(await git.gitPutBack(replaced.filter(({ path }) => path === 'both'))).toEqual(
    refused(/in the index meanwhile/),
  );
  expect([scratch.read('both'), scratch.git('show', ':both')]).toEqual(['ours', 'settled']);
});

test('an operation ends with conflict markers in a file only when somebody has agreed to these', async () => {
  scratch.write('other', '<<<<<<< an example\n');
  scratch.git('add', '--all');
  const outcome = await git.gitContinueOperation();
  expect(outcome).toEqual(refused(/^this would commit conflict markers in both\.\n\nboth$/));
  scratch.write('both', 'Heading\n=======\n');
  scratch.git('add', 'both');
  expect(await git.gitOverlooked()).toBeNull();
  scratch.write('only ours', '>>>>>>> topic\n');
  scratch.git('add', 'only ours');
  const { error } = outcome as { error: string };
  const again = await git.gitContinueOperation(error);
  expect(again).toEqual(refused(/markers in only ours\./));
  expect(await git.gitContinueOperation((again as { error: string }).error)).toMatchObject({ ok: true });
  expect(scratch.git('log', '-1', '--format=%s')).toBe("Merge branch 'topic'");
});

test('an operation ends without a merged file only when somebody has agreed to that', async () => {
  scratch.write('both', 'ours');
  scratch.git('rm', '--quiet', 'only ours', 'only theirs');
  scratch.git('add', '--all');
  scratch.write('other', 'my own');
  scratch.write('mine', 'my own');
  expect(await git.gitOverlooked()).toBeNull();
  // A hook that puts changes aside leaves git with another record of what was merged.
  const merged = scratch.read('.git/AUTO_MERGE');
  scratch.write('.git/AUTO_MERGE', scratch.git('rev-parse', `${scratch.git('stash', 'create')}^{tree}`));
  expect(await git.gitOverlooked()).toBeNull();
  scratch.write('.git/AUTO_MERGE', merged);
  await git.gitUnstage(['changed', 'new', 'old']);
  await git.gitRollback([join(scratch.root, 'old')]);
  scratch.write('both', 'settled');
  const named = ['both', 'changed', 'new', 'old'];
  expect(await git.gitContinueOperation()).toEqual(
    refused(new RegExp(`^this would leave out what was merged in both and 3 more\\.\n\n${named.join('\n')}$`)),
  );
  await git.gitStage(named);
  expect(await git.gitContinueOperation()).toEqual(refused(/merged in old\./));
});

test('a rebase warns of a missing file only while the commit at which it stopped is still to be made', async () => {
  const inShell = (editor: string, ...args: string[]) =>
    scratch.git('-c', 'core.editor=true', '-c', `sequence.editor=${editor}`, ...args);
  const settle = (...names: string[]) => {
    for (const name of names) scratch.write(name, 'settled');
    scratch.git('add', ...names);
  };
  scratch.git('merge', '--abort');
  scratch.git('switch', '--quiet', '--create', 'edited', 'topic');
  scratch.commit('one more', { both: 'more' });
  inShell('sed -i s/^pick/edit/', 'rebase', '--interactive', 'HEAD~2');
  expect((await git.gitStatus())!.operation).toBe('rebase');
  expect(await git.gitContinueOperation()).toMatchObject({ ok: true });
  expect(await git.gitContinueOperation()).toMatchObject({ ok: true });
  expect([(await git.gitStatus())!.operation, scratch.git('rev-list', '--count', 'HEAD')]).toEqual([undefined, '3']);

  for (const backend of ['merge', 'apply']) {
    scratch.git('switch', '--quiet', '--force-create', backend, 'topic');
    expect(() => inShell('true', 'rebase', `--${backend}`, 'main')).toThrow();
    settle(...CLASHING);
    scratch.git('restore', '--staged', '--worktree', 'changed');
    expect(await git.gitOverlooked(), backend).toMatch(/^this would leave out what was merged in changed\./);
    scratch.git('checkout', 'topic', '--', 'changed');
    if (backend === 'merge') inShell('true', 'commit', '--quiet');
    expect(await git.gitContinueOperation(), backend).toMatchObject({ ok: true });
    expect((await git.gitStatus())!.operation).toBeUndefined();
  }
});
