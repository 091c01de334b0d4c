import { spawn } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { core, type GitCheckout } from '../../core/core.ts';
import { refused, Scratch, scratchFolder, scratchRepository } from '../../core/git/scratch-repository.ts';
import { createTasks } from '../tasks/tasks.ts';
import { findRepositories } from './find-repositories.ts';
import { removalOf, removeManyText, removeOneText } from './removal-text.ts';
import { UnfinishedSetups } from './unfinished.ts';
import { Worktrees } from './worktrees.ts';

process.env['SHELL'] = '/bin/sh';
process.env['HOME'] = scratchFolder();
const tasks = createTasks(() => core, { push: () => {} }).stream;
tasks.pump();
afterAll(() => tasks.stop());

let profile: string;
let project: Scratch;
let git: GitCheckout;
let worktrees: Worktrees;
/** What runs in the worktrees' shells, by the folder it stands in. */
const shells = new Map<string, () => Promise<unknown>>();

beforeEach(async () => {
  profile = realpathSync(mkdtempSync(join(tmpdir(), 'profile-')));
  project = scratchRepository();
  project.commit('first', { a: 'a' });
  git = await core.gitOpen(project.root);
  shells.clear();
  worktrees = open();
});

const open = () =>
  new Worktrees({
    native: () => core,
    profile,
    tasks: {
      run: (id, program, args, cwd) => tasks.run(id, program, args, { cwd, matchers: [] }),
      isRunning: (id) => tasks.isRunning(id),
      endAll: (prefix) => tasks.endThoseOf(prefix),
    },
    shells: {
      startedIn: () => [],
      workingIn: async (folder) =>
        [...shells.keys()].filter((cwd) => cwd.startsWith(folder)).map((id) => ({ id, agent: 'claude' })),
      end: async (ids) => void (await Promise.all(ids.map((id) => shells.get(id)!()))),
    },
  });
const read = (name: string) => JSON.parse(readFileSync(join(profile, name), 'utf8'));
const store = (name: string, content: unknown) => writeFileSync(join(profile, name), JSON.stringify(content));
const rows = async () => (await worktrees.listFor([project.root], project.root))[0]!;

async function create(branch: string, more: object = {}) {
  const made = await worktrees.create(git, { branch, create: true, ...more });
  if (!made.ok) throw new Error(made.error);
  return made.worktree;
}

test('a worktree is made, set up, named, and goes with its name but without its branch', async () => {
  await worktrees.setConfig(git, { setup: 'while test -e hold; do sleep 0.05; done; test ! -e fail && pwd > where' });
  const made = await create('feat/login', { label: `  The\n login ${'x'.repeat(60)}` });
  expect(made).toMatchObject({ branch: 'feat/login', label: `The login ${'x'.repeat(50)}`, settingUp: true });
  await expect.poll(async () => (await rows())[1]?.settingUp).toBe(false);
  expect(new Scratch(made.path).read('where')).toBe(`${made.path}\n`);
  // A busy disk may take longer than the command.
  await expect.poll(() => read('worktree-setups.json')).toEqual([]);

  for (const name of ['fail', 'hold']) writeFileSync(join(made.path, name), '');
  expect(await worktrees.setup(git, made.path)).toEqual({ ok: true });
  expect(await worktrees.setup(git, made.path)).toEqual(refused(/already running/));
  rmSync(join(made.path, 'hold'));
  await expect.poll(async () => (await rows())[1]?.setupFailed).toBe(true);

  // So it is in the next launch, until it has run to a good end.
  await expect.poll(() => read('worktree-setups.json')).toEqual([made.path]);
  worktrees = open();
  expect((await rows())[1]).toMatchObject({ label: made.label, setupFailed: true });
  rmSync(join(made.path, 'fail'));
  writeFileSync(join(made.path, 'hold'), '');
  await worktrees.setup(git, made.path);
  expect((await rows())[1]).toMatchObject({ settingUp: true, setupFailed: false });
  worktrees.quit();
  rmSync(join(made.path, 'hold'));
  await expect.poll(async () => (await rows())[1]?.settingUp).toBe(false);
  worktrees = open();
  expect((await rows())[1]).toMatchObject({ setupFailed: true });
  await worktrees.setup(git, made.path);
  await expect.poll(async () => (await rows())[1]).toMatchObject({ settingUp: false, setupFailed: false });
  expect(await worktrees.remove(git, made.path, true)).toEqual({ ok: true });
  expect(read('worktree-names.json')).toEqual({});
  expect(project.git('branch', '--list', 'feat/login')).toContain('feat/login');

  const plain = await create('plain', { setup: false });
  expect(plain).toMatchObject({ settingUp: false });
  expect(await worktrees.create(git, { branch: 'main', create: false })).toEqual(refused(/already (checked out|used)/));
  const outside = await core.gitOpen(scratchFolder());
  expect(await worktrees.create(outside, { branch: 'x', create: true })).toEqual(refused(/^This folder is not a git/));
  expect(await worktrees.config(outside)).toEqual({ root: '', setup: '', agent: '' });
});

test('how new worktrees are made is known by the new name of a repository that somebody has renamed', async () => {
  await worktrees.setConfig(git, { setup: 'make' });
  const now = `${project.root}-now`;
  renameSync(project.root, now);
  await worktrees.moved(project.root, now);
  expect(await worktrees.config(await core.gitOpen(now))).toMatchObject({ setup: 'make' });
});

test('a set-up that is run again is unfinished, however late the good end of the one before is noted', async () => {
  const setups = new UnfinishedSetups(profile);
  const [first, second] = [setups.begin('/a'), setups.begin('/a')];
  await first();
  expect([...(await setups.all())]).toEqual(['/a']);
  await second();
  expect([...(await setups.all())]).toEqual([]);
});

test('removing ends what still writes there, and says then what would be lost', async () => {
  await worktrees.setConfig(git, { setup: 'trap "" TERM; while :; do echo more >> log; sleep 0.05; done' });
  const { path } = await create('busy');
  const agent = spawn('sh', ['-c', 'while :; do date +%s%N > "by agent"; sleep 0.02; done'], { cwd: path });
  shells.set(path, async () => {
    const ended = new Promise((resolve) => agent.once('exit', resolve));
    agent.kill('SIGKILL');
    await ended;
  });
  await expect.poll(() => existsSync(join(path, 'by agent')) && existsSync(join(path, 'log'))).toBe(true);
  await worktrees.endWork(git, path);
  expect(agent.signalCode).toBe('SIGKILL');
  expect(await worktrees.check(git, path)).toMatchObject({ changed: 2, safe: false });
  const written = new Scratch(path).read('log');
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(new Scratch(path).read('log')).toBe(written);
  shells.clear();
  expect(await worktrees.remove(git, path, false)).toEqual(refused(/modified or untracked/));
  expect(await worktrees.remove(git, path, true)).toEqual({ ok: true });
  // Not even an empty folder is left for the next one of this name.
  expect(existsSync(path)).toBe(false);
});

test('settings of an older version are taken over, and nothing unreadable is written over', async () => {
  const lanes = `${project.root}-lanes`;
  store('lanes.json', { [project.root]: { root: lanes, setup: 'claude --continue' }, '/other': { agent: '' } });
  const root = core.gitWorktreeDefaultRoot(project.root);
  expect(await worktrees.config(git)).toEqual({ root, setup: '', agent: 'claude' });
  expect(await worktrees.setConfig(git, { agent: 'codex' })).toEqual({ root, setup: '', agent: 'codex' });
  expect(read('worktrees.json')).toEqual({
    [project.root]: { root, setup: '', agent: 'codex' },
    '/other': { agent: '' },
  });
  expect(read('lanes.json')[project.root].root).toBe(lanes);

  // Two windows, or a window and an agent, may change something at once.
  await Promise.all([worktrees.setConfig(git, { setup: 'npm ci' }), worktrees.setConfig(git, { agent: '' })]);
  expect(await worktrees.config(git)).toEqual({ root, setup: 'npm ci', agent: '' });

  writeFileSync(join(profile, 'worktrees.json'), '{"half');
  await worktrees.setConfig(git, { setup: 'make' });
  const aside = readdirSync(profile).find((name) => name.startsWith('worktrees.json.unreadable'))!;
  expect(readFileSync(join(profile, aside), 'utf8')).toBe('{"half');

  mkdirSync(join(profile, `worktrees.json.${process.pid}`));
  await expect(worktrees.setConfig(git, { setup: 'x' })).rejects.toThrow('The settings could not be saved.');
});

test('repositories inside a folder are found without git, with all their checkouts', async () => {
  const folder = scratchFolder();
  const inside = (name: string) => scratchRepository(join(folder, name));
  for (const name of ['node_modules', '.hidden', 'vendor', 'b', 'a']) inside(name).commit('first');
  new Scratch(join(folder, 'b')).git('worktree', 'add', '--quiet', '../a-tree');
  mkdirSync(join(folder, 'plain'));
  expect(await findRepositories(folder)).toEqual([
    { repository: join(folder, 'a'), checkouts: [join(folder, 'a')] },
    { repository: join(folder, 'b'), checkouts: [join(folder, 'a-tree'), join(folder, 'b')] },
    { repository: join(folder, 'vendor'), checkouts: [join(folder, 'vendor')] },
  ]);
  expect(await findRepositories(join(folder, 'gone'))).toEqual([]);
});

test('a removal question names everything that would be lost', () => {
  const facts = (more: object) => removalOf({ branch: 'a', path: '/w/a', ...more })!;
  expect(removeOneText(facts({ changed: -1, agents: 1.5, openPull: '7' }))).toEqual({
    message: 'Remove the worktree for a?',
    detail: 'Its directory will be deleted. The branch is kept.',
    confirm: 'Remove Worktree',
  });
  expect(
    removeOneText(facts({ locked: true, openPull: 12, agents: 1, terminals: 2, changed: 1, ignored: ['a', 'b'] }))
      .detail,
  ).toBe(
    'It is locked against removal. It holds pull request #12, which is not merged, an agent that is still running, ' +
      '1 changed file, 2 files that git ignores (a, b), 2 open terminals. Its directory will be deleted, and the branch a is kept, so committed work ' +
      'can be checked out again.',
  );
  expect(removeOneText(facts({ branch: null, unmergedCommits: 2 })).detail).toBe(
    'It holds 2 commits that are on no other branch and no remote. Its directory will be deleted, and the commits on ' +
      'no branch go with it.',
  );
  const many = [facts({}), facts({ branch: 'b', locked: true, changed: 2 }), facts({ branch: null, path: '/w/c' })];
  expect(removeManyText(many)).toEqual({
    message: 'Remove 3 merged worktrees?',
    detail:
      'a, b and c. Their directories will be deleted and their branches kept.\n\n' +
      'b is locked against removal and holds 2 changed files.',
    confirm: 'Remove Worktrees',
  });
  expect([removalOf(null), removalOf([]), removalOf('a')]).toEqual([null, null, null]);
});
