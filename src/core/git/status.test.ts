import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { GitChange } from '../../shared/git.ts';
import { core, type GitCheckout } from '../core.ts';
import { findRepository } from './repository.ts';
import { refused, Scratch, scratchFolder, scratchRepository } from './scratch-repository.ts';
import { readStatus } from './status.ts';

let git: GitCheckout;

const short = (changes: GitChange[]) =>
  changes.map(({ path, status, originalPath, conflictKind }) =>
    [path, status, originalPath, conflictKind].filter((part) => part !== undefined).join(' | '),
  );

test('every kind of change is listed where it belongs, under its plain name', async () => {
  const scratch = scratchRepository();
  const text = 'a line\n'.repeat(20);
  scratch.commit('first', { 'twice.txt': 'one', 'old name.txt': text, 'gone.txt': 'x', 'dir/same.txt': 'x' });
  scratch.write('twice.txt', 'two');
  scratch.git('mv', 'old name.txt', 'new name.txt');
  scratch.git('add', '--all');
  scratch.write('twice.txt', 'three');
  scratch.write('new "name":*\nfile.txt', 'x');
  scratch.write('folder/deep/new.txt', 'x');
  rmSync(join(scratch.root, 'gone.txt'));

  git = await core.gitOpen(join(scratch.root, 'dir'));
  const status = (await git.gitStatus())!;
  expect(git.gitRoot()).toBe(scratch.root);
  expect(status).toMatchObject({ isRepository: true, root: scratch.root, branch: 'main', detached: false });
  expect(short(status.staged)).toEqual(['new name.txt | renamed | old name.txt', 'twice.txt | modified']);
  expect(short(status.unstaged)).toEqual([
    'gone.txt | deleted',
    'twice.txt | modified',
    'folder/deep/new.txt | untracked',
    'new "name":*\nfile.txt | untracked',
  ]);
  expect(status.unstaged[3]!.absolutePath).toBe(join(scratch.root, 'new "name":*\nfile.txt'));
  expect(status).not.toHaveProperty('upstream');
  expect(status).not.toHaveProperty('operation');
});

test('a stopped rebase says so, with its conflicts', async () => {
  const scratch = scratchRepository();
  scratch.commit('base', { 'a.txt': 'base', 'b.txt': 'base' });
  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.commit('topic', { 'a.txt': 'topic', 'b.txt': 'topic' });
  scratch.git('switch', '--quiet', 'main');
  const main = scratch.commit('main', { 'a.txt': 'main' });
  scratch.git('rm', '--quiet', 'b.txt');
  scratch.git('commit', '--quiet', '--amend', '--no-edit');
  scratch.git('switch', '--quiet', 'topic');
  expect(() => scratch.git('rebase', 'main')).toThrow();

  git = await core.gitOpen(scratch.root);
  const status = (await git.gitStatus())!;
  expect(status).toMatchObject({ operation: 'rebase', detached: true, rebasing: 'topic' });
  expect(status.branch).toBe(scratch.git('rev-parse', '--short=7', 'HEAD'));
  expect(status.branch).not.toBe(main.slice(0, 7));
  expect(short(status.conflicted)).toEqual([
    'a.txt | conflicted | both modified',
    'b.txt | conflicted | deleted by us',
  ]);
});

test('a series of picks is not over when somebody commits the one it stopped at', async () => {
  const scratch = scratchRepository();
  scratch.commit('base', { a: 'base' });
  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.commit('one', { a: 'topic' });
  scratch.commit('two', { b: 'topic' });
  scratch.git('switch', '--quiet', 'main');
  scratch.commit('main', { a: 'main' });
  expect(() => scratch.git('cherry-pick', 'topic~2..topic')).toThrow();
  scratch.commit('one', { a: 'both' });
  git = await core.gitOpen(scratch.root);
  expect(await git.gitStatus()).toMatchObject({ operation: 'cherry-pick', branch: 'main' });
  expect(await git.gitContinueOperation()).toMatchObject({ ok: true });
  expect(scratch.git('log', '--format=%s').split('\n')).toEqual(['two', 'one', 'main', 'base']);
  expect(await git.gitStatus()).not.toHaveProperty('operation');
});

test('whoever asks during a reading learns what was there when they asked', async () => {
  const scratch = scratchRepository();
  git = await core.gitOpen(scratch.root);
  const first = git.gitStatus();
  scratch.write('new', 'new');
  const others = [git.gitStatus(), git.gitStatus()];
  const [second, third] = await Promise.all(others);
  expect(second!.unstaged).toMatchObject([{ path: 'new' }]);
  expect(third).toBe(second);
  expect(await first).not.toBe(second);
});

test('an operation that ends during a reading is not half seen', async () => {
  const scratch = scratchRepository();
  scratch.commit('base', { a: 'base' });
  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.commit('topic', { a: 'topic' });
  scratch.git('switch', '--quiet', 'main');
  scratch.commit('main', { a: 'main' });
  expect(() => scratch.git('rebase', 'topic')).toThrow();
  const repository = (await findRepository(scratch.root))!;
  const read = repository.readNames.bind(repository);
  repository.readNames = async (args) => {
    const names = await read(args);
    if (scratch.git('branch', '--show-current') === '') scratch.git('rebase', '--abort');
    return names;
  };
  const status = await readStatus(repository);
  expect(status).toMatchObject({ branch: 'main', detached: false, conflicted: [] });
  expect(status).not.toHaveProperty('operation');
});

test('an upstream counts only while it is on a remote and there', async () => {
  const folder = scratchFolder();
  const remote = new Scratch(folder);
  remote.git('init', '--quiet', '--bare', 'remote.git');
  remote.git('clone', '--quiet', 'remote.git', 'work');
  const work = new Scratch(join(folder, 'work'));
  work.git('symbolic-ref', 'HEAD', 'refs/heads/main');
  work.commit('first');
  git = await core.gitOpen(work.root);
  // Cloned empty: the settings name an upstream that nobody has made yet.
  expect(await git.gitStatus()).not.toHaveProperty('upstream');

  work.git('push', '--quiet', '--set-upstream', 'origin', 'main');
  work.commit('second');
  expect(await git.gitStatus()).toMatchObject({ upstream: 'origin/main', ahead: 1, behind: 0 });

  work.git('switch', '--quiet', '--create', 'fix/local', '--track', 'main');
  work.git('remote', 'set-head', 'origin', 'main');
  expect(await git.gitStatus()).not.toHaveProperty('upstream');
  // Counts that take git long come later.
  await expect
    .poll(() => git.gitBranches())
    .toMatchObject([
      { name: 'fix/local', remote: false, current: true, ahead: 0, behind: 0 },
      { name: 'main', remote: false, current: false, ahead: 1, behind: 0 },
      { name: 'origin/main', remote: true, current: false, ahead: 0, behind: 0 },
    ]);
});

test('a repository made, removed or broken in a terminal is noticed', async () => {
  const outer = scratchRepository();
  const folder = join(outer.root, 'inner');
  mkdirSync(folder);
  const inner = scratchRepository(folder);
  git = await core.gitOpen(folder);
  expect(await git.gitBranches()).toEqual([
    { name: 'main', remote: false, current: true, ahead: 0, behind: 0, unborn: true },
  ]);
  expect(await git.gitStatus()).toMatchObject({ root: folder });

  rmSync(join(folder, '.git'), { recursive: true });
  expect(await git.gitStatus()).toMatchObject({ root: outer.root });
  rmSync(join(outer.root, '.git'), { recursive: true });
  expect(await git.gitStatus()).toMatchObject({ isRepository: false });
  expect(git.gitRoot()).toBeNull();
  expect(await git.gitCheckout('main')).toEqual({ ok: false, error: 'This folder is not a git repository.' });

  expect(await git.gitInit()).toBe(folder);
  expect(await git.gitStatus()).toMatchObject({ isRepository: true, root: folder });
  inner.commit('first', { a: 'a' });
  inner.write('.git/index', 'broken');
  await expect(git.gitStatus()).rejects.toThrow(/index file/);
});

test("somebody else's repository is not read, and git says how to trust it", async () => {
  const scratch = scratchRepository();
  process.env['GIT_TEST_ASSUME_DIFFERENT_OWNER'] = '1';
  try {
    git = await core.gitOpen(scratch.root);
    const refused = expect.stringContaining(`git config --global --add safe.directory ${scratch.root}`);
    expect(await git.gitStatus()).toMatchObject({ isRepository: false, refused });
  } finally {
    delete process.env['GIT_TEST_ASSUME_DIFFERENT_OWNER'];
  }
  expect(await git.gitStatus()).toMatchObject({ isRepository: true });
});

test('branches are switched, and git decides when not', async () => {
  const scratch = scratchRepository();
  scratch.commit('first', { 'a.txt': 'main' });
  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.commit('second', { 'a.txt': 'topic', topic: 'a file named as the branch' });
  git = await core.gitOpen(scratch.root);

  expect(await git.gitCheckout('main')).toMatchObject({ ok: true });
  expect(await git.gitCheckout('-')).toMatchObject({ ok: true });
  expect(await git.gitStatus()).toMatchObject({ branch: 'topic' });
  scratch.write('a.txt', 'not committed');
  expect(await git.gitCheckout('main')).toEqual(refused(/would be overwritten by checkout/));
  expect(scratch.read('a.txt')).toBe('not committed');
  expect(await git.gitCheckout('--force')).toEqual(refused(/"--force" is no name/));
  expect(scratch.read('a.txt')).toBe('not committed');
});

test('a deleted branch comes back with its commits and its upstream, also one that was forced', async () => {
  const scratch = scratchRepository();
  scratch.commit('first');
  scratch.git('switch', '--quiet', '--create', 'v1.2');
  const tip = scratch.commit('only here');
  scratch.git('switch', '--quiet', 'main');
  scratch.git('config', 'branch.v1.2.remote', 'origin');
  git = await core.gitOpen(scratch.root);
  expect(await git.gitDeleteBranch('v1.2', false)).toEqual(refused(/not fully merged/));
  const outcome = await git.gitDeleteBranch('v1.2', true);
  if (!outcome.ok) throw new Error(outcome.error);
  expect(scratch.git('branch', '--list', 'v1.2')).toBe('');
  expect(await git.gitRestoreBranch(outcome.deleted)).toEqual({ ok: true });
  expect([scratch.git('rev-parse', 'v1.2'), scratch.git('config', 'branch.v1.2.remote')]).toEqual([tip, 'origin']);
  expect(await git.gitRestoreBranch(outcome.deleted)).toEqual(refused(/already exists/));
});

test('neither a missing git nor the variables of another one lead astray', async () => {
  const scratch = scratchRepository();
  scratch.commit('first', { a: 'a' });
  const unknown = scratchRepository();
  const before = { ...process.env };
  try {
    // As a hook would hand them on that starts Tarvik.
    Object.assign(process.env, { GIT_DIR: '/nowhere', GIT_INDEX_FILE: '/nowhere/index', GIT_LITERAL_PATHSPECS: '1' });
    git = await core.gitOpen(scratch.root);
    expect(await git.gitStatus()).toMatchObject({ root: scratch.root, staged: [] });

    process.env['PATH'] = '/nowhere';
    await expect(git.gitStatus()).rejects.toThrow('git could not be started: it is not installed');
    expect(await git.gitStage(['a'])).toEqual(refused(/not installed/));
    git = await core.gitOpen(unknown.root);
    expect(git.gitRoot()).toBeNull();
    process.env['PATH'] = before['PATH'];
    expect(await git.gitStatus()).toMatchObject({ root: unknown.root });
  } finally {
    process.env = before;
  }
});
