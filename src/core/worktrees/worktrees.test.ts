import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { NativeWorktreeRow } from '../../shared/worktrees.ts';
import { core, type GitCheckout } from '../core.ts';
import { knownRepository } from '../git/repository.ts';
import { refused, Scratch, scratchFolder, scratchRepository } from '../git/scratch-repository.ts';
import { createWorktree } from './create.ts';
import { worktrees } from './worktrees.ts';

let git: GitCheckout;
let scratch: Scratch;
let root: string;

beforeEach(async () => {
  scratch = scratchRepository();
  scratch.commit('first', { a: 'a' });
  root = worktrees.gitWorktreeDefaultRoot(scratch.root);
  git = await core.gitOpen(scratch.root);
});

async function create(branch: string, startPoint?: string): Promise<NativeWorktreeRow> {
  const outcome = await git.gitWorktreeCreate(root, branch, true, startPoint);
  if (!outcome.ok) throw new Error(outcome.error);
  return outcome.worktree;
}

test('a worktree is made, listed with what goes on in it, and removed without its branch', async () => {
  const made = await create('feat/login');
  const path = join(`${scratch.root}-worktrees`, 'feat/login');
  expect(made).toMatchObject({
    path,
    name: 'feat/login',
    branch: 'feat/login',
    main: false,
    active: false,
    prunable: false,
  });
  expect(made.taskPrefix).toBe('worktree:login:');
  const inside = new Scratch(path);
  inside.write('a', 'staged');
  inside.git('add', 'a');
  inside.write('a', 'and changed again');
  inside.write('new/b', 'b');

  // A summary that takes its time comes with the next list.
  await expect
    .poll(() => worktrees.gitWorktreeRows(join(path, 'new')))
    .toMatchObject([
      { path: scratch.root, name: 'main', main: true, active: false, taskPrefix: '', summary: { changed: 0 } },
      { path, active: true },
    ]);
  expect(await git.gitWorktrees()).toEqual([
    { path: scratch.root, main: true },
    { path, main: false },
  ]);
  expect(await git.gitWorktreeCheck(path)).toEqual({
    path,
    branch: 'feat/login',
    unmergedCommits: 0,
    changed: 2,
    ignored: [],
    locked: false,
    safe: false,
  });

  expect(await git.gitWorktreeDiscard(path, false)).toEqual(refused(/modified or untracked/));
  expect(inside.read('a')).toBe('and changed again');
  inside.git('worktree', 'lock', path);
  expect(await git.gitWorktreeDiscard(path, true)).toEqual({ ok: true });
  expect(existsSync(join(root, 'feat'))).toBe(false);
  expect(scratch.git('branch', '--list', 'feat/login')).toContain('feat/login');
  expect(await worktrees.gitWorktreeRows(scratch.root)).toHaveLength(1);
  expect(await git.gitWorktreeDiscard(scratch.root, true)).toEqual(refused(/main working tree/));
});

test('files that git ignores are named before they go, but none that a tool can write again', async () => {
  scratch.commit('rules', { '.gitignore': 'notes/\n*.local\nnode_modules\nbuild\n.env\n.DS_Store\n' });
  const { path } = await create('topic');
  const inside = new Scratch(path);
  const written = ['notes/plan.txt', 'notes/old/b', 'app/keys.local', '.env', '.DS_Store', 'notes/build/x'];
  for (const name of [...written, 'node_modules/a/b.js', 'app/build/out.txt']) inside.write(name, name);
  // Copied by the set-up: the repository's own checkout has it.
  scratch.write('.env', '.env');
  const check = await git.gitWorktreeCheck(path);
  expect(check).toMatchObject({ changed: 0, safe: true });
  expect(check.ignored.sort()).toEqual(['app/keys.local', 'notes/old/b', 'notes/plan.txt']);
});

test('a checkout whose rebase has stopped still goes by its branch', async () => {
  const { path } = await create('feat/login');
  const inside = new Scratch(path);
  inside.commit('theirs', { a: 'theirs' });
  scratch.commit('ours', { a: 'ours' });
  expect(() => inside.git('rebase', 'main')).toThrow();
  const listed = async () => (await worktrees.gitWorktreeRows(scratch.root))[1];
  expect(await listed()).toMatchObject({ path, name: 'feat/login' });
  expect((await listed())?.branch).toBeUndefined();
  inside.git('rebase', '--abort');
  inside.git('checkout', '--detach');
  expect(await listed()).toMatchObject({ name: 'login' });
});

test('a worktree is made where a link leads', async () => {
  const link = join(scratchFolder(), 'link');
  const real = scratchFolder();
  symlinkSync(real, link);
  const { worktree } = await git.gitWorktreeCreate(link, 'topic', true, undefined);
  expect(worktree?.path).toBe(join(real, 'topic'));
});

test('a refusal leaves no folder, record or branch', async () => {
  scratch.git('branch', 'kept');
  mkdirSync(join(root, 'empty'), { recursive: true });
  const hook = join(scratch.root, '.git/hooks/post-checkout');
  const before = scratch.git('for-each-ref');
  // prettier-ignore
  const cases: [string, boolean, string | undefined, RegExp][] = [
    ['empty', true, undefined, /already exists/],
    ['kept', true, undefined, /already exists/],
    ['main', false, undefined, /already checked out/],
    ['missing', false, undefined, /invalid reference/],
    ['deep/down/new', true, 'nowhere', /not a valid object name/],
    ['new', true, '--detach', /no name that git accepts/],
    ['-b', true, undefined, /no name that git accepts/],
    ['../../out', true, undefined, /not a valid branch name/],
  ];
  for (const [branch, make, startPoint, why] of cases)
    expect(await git.gitWorktreeCreate(root, branch, make, startPoint), branch).toEqual(refused(why));
  mkdirSync(join(scratch.root, '.git/hooks'), { recursive: true });
  writeFileSync(hook, '#!/bin/sh\necho no thanks >&2\nexit 1\n');
  chmodSync(hook, 0o755);
  expect(await git.gitWorktreeCreate(root, 'hooked', true, undefined)).toEqual(refused(/no thanks/));
  expect(scratch.git('for-each-ref')).toBe(before);
  expect(scratch.git('worktree', 'list').split('\n')).toHaveLength(1);
  expect(existsSync(join(root, 'deep')) || existsSync(join(root, 'hooked'))).toBe(false);
});

test('a branch or worktree that somebody else makes in the same moment stays', async () => {
  const repository = (await knownRepository(scratch.root))!;
  const change = repository.change.bind(repository);
  for (const [name, make] of Object.entries({
    branch: () => scratch.git('branch', 'branch'),
    worktree: () => scratch.git('worktree', 'add', '--detach', join(root, 'worktree')),
  })) {
    vi.spyOn(repository, 'change').mockImplementationOnce((...args) => (make(), change(...args)));
    expect(await createWorktree(repository, root, name, true)).toEqual(refused(/already exists/));
  }
  expect(scratch.git('branch', '--format=%(refname:short)').split('\n')).toEqual(['branch', 'main']);
  expect(existsSync(join(root, 'worktree', '.git'))).toBe(true);
});

test('what removing would lose: commits on no other branch and no remote, and nothing once the folder is gone', async () => {
  const { path } = await create('topic');
  const inside = new Scratch(path);
  inside.commit('one');
  inside.commit('two');
  expect(await worktrees.gitWorktreeCheckIn(scratch.root, path)).toMatchObject({ unmergedCommits: 2, safe: false });
  scratch.git('branch', 'copy', 'topic~1');
  expect(await git.gitWorktreeCheck(path)).toMatchObject({ unmergedCommits: 1, safe: false });
  inside.git('switch', '--quiet', '--detach');
  expect(await git.gitWorktreeCheck(path)).toMatchObject({ unmergedCommits: 0, changed: 0, safe: true });

  rmSync(path, { recursive: true });
  expect((await worktrees.gitWorktreeRows(scratch.root))[1]).toMatchObject({ path, name: 'topic', prunable: true });
  expect(await git.gitWorktreeCheck(path)).toMatchObject({ changed: 0, safe: true });
  expect(await git.gitWorktreeDiscard(path, false)).toEqual({ ok: true });
  expect(await git.gitWorktrees()).toHaveLength(1);
});

test('what lies in a worktree without git minding it is no less lost: other worktrees, commits of submodules', async () => {
  const library = scratchRepository();
  library.commit('first');
  scratch.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.root, 'library');
  scratch.commit('with a library', { '.gitignore': '.agents/' });
  const { path } = await create('outer');
  const outer = new Scratch(path);
  outer.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'update', '--init');
  expect(await git.gitWorktreeCheck(path)).toMatchObject({ safe: true });

  new Scratch(join(path, 'library')).commit('only here');
  outer.git('commit', '--quiet', '--all', '--message', 'use it');
  scratch.git('merge', '--quiet', 'outer');
  expect(await git.gitWorktreeCheck(path)).toMatchObject({ unmergedCommits: 1, changed: 0, safe: false });
  expect(await git.gitWorktreeDiscard(path, false)).toEqual(refused(/submodules/));

  const plain = await create('plain', 'main~1');
  new Scratch(plain.path).commit('ignore', { '.gitignore': '.agents/' });
  scratch.git('branch', 'copy', 'plain');
  const nested = join(plain.path, '.agents/nested');
  scratch.git('worktree', 'add', '--quiet', '-b', 'nested', nested);
  expect(await git.gitWorktreeCheck(plain.path)).toMatchObject({ safe: true });
  new Scratch(nested).write('new', 'precious');
  expect(await git.gitWorktreeCheck(plain.path)).toMatchObject({ changed: 1, safe: false });
  expect(await git.gitWorktreeDiscard(plain.path, false)).toEqual(refused(/modified or untracked/));
  expect(new Scratch(nested).read('new')).toBe('precious');
});

test('a refusal leaves the record of a worktree whose disk is not there', async () => {
  const { path } = await create('away');
  scratch.git('worktree', 'lock', path);
  rmSync(path, { recursive: true });
  expect(await git.gitWorktreeCreate(root, 'away', false, undefined)).toEqual(refused(/missing but locked/));
  expect(await git.gitWorktrees()).toHaveLength(2);
});

test('listing again starts no git until something has changed', async () => {
  const { path } = await create('topic');
  const bin = scratchFolder();
  const calls = join(bin, 'calls');
  const real = process.env['PATH'];
  writeFileSync(join(bin, 'git'), `#!/bin/sh\necho "$@" >> '${calls}'\nPATH='${real}' exec git "$@"\n`);
  chmodSync(join(bin, 'git'), 0o755);
  const counted = () => (existsSync(calls) ? readFileSync(calls, 'utf8').split('\n').length - 1 : 0);
  const list = () => worktrees.gitWorktreeRowsFor([scratch.root, '/nowhere'], scratch.root);
  process.env['PATH'] = `${bin}:${real}`;
  try {
    const started = async () => {
      const before = counted();
      await list();
      // Stands behind whatever the list may have begun.
      await git.gitRevParse('HEAD');
      return counted() - before - 1;
    };
    expect(await started()).toBeGreaterThan(0);
    await expect.poll(started, { interval: 500 }).toBe(0);
    expect(await list()).toEqual([[expect.objectContaining({ main: true }), expect.objectContaining({ path })], []]);

    // An agent edits there, without a word to git.
    const changed = () => expect.poll(async () => (await list())[0]![1]!.summary?.changed);
    new Scratch(path).write('deep/er/b', 'b');
    await changed().toBe(1);
    new Scratch(path).commit('elsewhere');
    await changed().toBe(0);

    // Nor do those who move a worktree say so. It is the same one elsewhere; another in its old folder is not.
    const { record } = (await list())[0]![1]!;
    scratch.git('worktree', 'move', path, `${path}-moved`);
    expect((await list())[0]).toMatchObject([{ main: true }, { path: `${path}-moved`, branch: 'topic', record }]);
    scratch.git('worktree', 'remove', '--force', `${path}-moved`);
    scratch.git('worktree', 'add', '--quiet', path, 'topic');
    expect(new Set([undefined, record, (await list())[0]![1]!.record]).size).toBe(3);

    // Whether it was deleted or is being moved shows after a while, and not by asking git all the time.
    const asked = () => readFileSync(calls, 'utf8').match(/worktree list/g)!.length;
    const before = asked();
    rmSync(path, { recursive: true });
    expect((await list())[0]![1]).toMatchObject({ prunable: true });
    expect(asked() - before).toBe(1);
  } finally {
    process.env['PATH'] = real;
  }
});

test('two repositories with worktrees of one name keep their tasks apart', async () => {
  const { path, taskPrefix } = await create('same');
  const other = scratchRepository(join(scratchFolder(), 'other'));
  other.commit('first');
  const second = `${other.root}-worktrees/same`;
  other.git('worktree', 'add', '--quiet', second);
  expect(worktrees.gitWorktreeTaskPrefix(second)).toBe('worktree:same-other:');
  expect(worktrees.gitWorktreeTaskPrefix(join(path, 'below/it'))).toBe(taskPrefix);
  new Scratch(path).git('switch', '--quiet', '--create', 'renamed');
  expect(worktrees.gitWorktreeTaskPrefix(path)).toBe('worktree:same:');
  rmSync(path, { recursive: true });
  expect(worktrees.gitWorktreeTaskPrefix(path)).toBe('worktree:same:');

  // Whichever project came first has none.
  const prefixes = [scratch.root, other.root, scratchFolder()].map(worktrees.gitWorktreeTaskPrefix);
  expect(new Set(prefixes).size).toBe(3);
  expect(worktrees.gitWorktreeTaskPrefix(other.root)).toBe('project:other:');
  expect(worktrees.gitWorktreeTaskPrefix(join(other.root, 'src'))).toBe('project:other:');

  // An agent has left an empty ".git" above both.
  const above = scratchFolder();
  const [one, two] = ['one', 'two'].map((name) => join(above, name)) as [string, string];
  for (const folder of [join(above, '.git'), one, two]) mkdirSync(folder);
  expect(worktrees.gitWorktreeTaskPrefix(one)).not.toBe(worktrees.gitWorktreeTaskPrefix(two));
});

test('the checkouts of a bare repository have no main one among them', async () => {
  const folder = new Scratch(scratchFolder());
  folder.git('clone', '--quiet', '--bare', scratch.root, 'bare.git');
  new Scratch(join(folder.root, 'bare.git')).git('worktree', 'add', '--quiet', '../tree', 'main');
  const tree = join(folder.root, 'tree');
  git = await core.gitOpen(tree);
  expect(await git.gitWorktrees()).toEqual([{ path: tree, main: false }]);
  expect(await worktrees.gitWorktreeRowsFor([join(folder.root, 'bare.git')], tree)).toMatchObject([[{ path: tree }]]);
});

test('worktrees that change places keep their records, and each is read where it stands', async () => {
  const [one, two] = [await create('one'), await create('two')];
  const inside = new Scratch(one.path);
  inside.commit('theirs', { a: 'theirs' });
  scratch.commit('ours', { a: 'ours' });
  expect(() => inside.git('merge', 'main')).toThrow();
  const listed = async () =>
    (await worktrees.gitWorktreeRows(scratch.root))
      .slice(1)
      .map(({ branch, path, record, summary }) => [branch, path, record, summary?.operation]);
  await expect.poll(listed).toEqual([
    ['one', one.path, one.record, 'merge'],
    ['two', two.path, two.record, undefined],
  ]);
  const git = await core.gitOpen(one.path);
  const move = (from: string, to: string) => scratch.git('worktree', 'move', from, to);
  move(one.path, `${root}/aside`);
  move(two.path, one.path);
  move(`${root}/aside`, two.path);
  await expect
    .poll(async () => (await listed()).toSorted())
    .toEqual([
      ['one', two.path, one.record, 'merge'],
      ['two', one.path, two.record, undefined],
    ]);
  expect(await git.gitStage(['a'])).toEqual(refused(/moved/));
  expect(await git.gitStatus()).toMatchObject({ branch: 'two', conflicted: [] });
  expect([one, two].map(({ path }) => worktrees.gitWorktreeRecord(join(path, 'a')))).toEqual([two.record, one.record]);
});

test('a worktree that is moved while the list is read is no removed one', async () => {
  const { path, record } = await create('one');
  await worktrees.gitWorktreeRows(scratch.root);
  const link = join(scratch.root, '.git/worktrees/one/gitdir');
  // As git does it: the folder first, and its record then.
  renameSync(path, `${path}-on`);
  const rows = worktrees.gitWorktreeRows(scratch.root);
  setTimeout(() => writeFileSync(link, `${path}-on/.git\n`), 150);
  expect((await rows)[1]).toMatchObject({ path: `${path}-on`, record, prunable: false });
});

test('worktrees find their repository again after its folder was renamed', async () => {
  const { path } = await create('moored');
  const renamed = `${scratch.root} renamed`;
  renameSync(scratch.root, renamed);
  try {
    expect(await (await core.gitOpen(renamed)).gitWorktreeRepair()).toMatchObject({ ok: true });
    expect(new Scratch(path).git('rev-parse', '--abbrev-ref', 'HEAD')).toBe('moored');
  } finally {
    renameSync(renamed, scratch.root);
  }
});
