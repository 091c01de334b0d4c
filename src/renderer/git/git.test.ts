import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type BranchInfo, type GitStatus, type LogCommit, STOPPED } from '../../shared/git.ts';
import type { OpenedWorkspace } from '../../shared/folder.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { newApp } from '../state/testing.ts';

const status = (changes: Partial<GitStatus> = {}): GitStatus => ({
  isRepository: true,
  root: '/p',
  branch: 'main',
  detached: false,
  ahead: 0,
  behind: 0,
  staged: [],
  unstaged: [],
  conflicted: [],
  ...changes,
});
const branch = (name: string, remote = false): BranchInfo => ({ name, remote, current: false, ahead: 0, behind: 0 });
const standing = async (name = 'main') => ({ branch: name, head: 'a', last: '', same: 0 });
const commit = (subject: string) => ({ subject }) as LogCommit;

/** Answers that are given by hand, in the order they were asked for. */
function held<T>() {
  const waiting: ((answer: T) => void)[] = [];
  return {
    ask: () => new Promise<T>((resolve) => waiting.push(resolve)),
    answer: (value: T) => waiting.shift()!(value),
  };
}
const settled = () => vi.advanceTimersByTimeAsync(0);

beforeEach(() => void vi.useFakeTimers({ now: 100_000 }));
afterEach(() => void vi.useRealTimers());

test('reads come one after another, each shown, and one of a checkout already left lands there', async () => {
  const { ask, answer } = held<GitStatus>();
  let asked = 0;
  const count = () => (asked++, ask());
  const app = newApp({ git: { status: count, branches: async () => [], log: async () => [] } });
  const done: string[] = [];
  void app.git.here.refresh().then(() => done.push('first'));
  // Files change faster than git can look.
  for (const name of ['second', 'second too']) void app.git.here.refresh().then(() => done.push(name));
  await settled();
  expect(asked).toBe(1);
  answer(status({ branch: 'one' }));
  await settled();
  expect([app.git.here.status?.branch, asked, done]).toEqual(['one', 2, ['first']]);
  answer(status({ branch: 'two' }));
  await settled();
  expect([app.git.here.status?.branch, asked, done]).toEqual(['two', 2, ['first', 'second', 'second too']]);

  // The window moves on while git looks: the answer lands where it belongs, and is there for whoever comes back.
  const left = app.git.here;
  void left.refresh();
  app.folder.moveTo({ rootPath: '/p/two' } as OpenedWorkspace);
  const moved = app.git.here.refresh();
  answer(status({ branch: 'left' }));
  await settled();
  expect([left.status?.branch, app.git.here.status, app.git.here.isPending]).toEqual(['left', null, true]);
  answer(status({ branch: 'new' }));
  await moved;
  expect([app.git.here.status?.branch, app.git.here.isPending]).toEqual(['new', false]);
  app.folder.moveTo(null);
  expect(app.git.here).toBe(left);
});

test.each<[string, Partial<GitStatus>, BranchInfo[], LogCommit[], object]>([
  ['no commits yet', {}, [], [], { hasCommits: false, needsFirstPush: false, unpushed: [] }],
  ['no remote branch', {}, [branch('main')], [commit('a')], { needsFirstPush: true, unpushed: [] }],
  [
    'no upstream',
    {},
    [branch('origin/x', true)],
    [commit('a')],
    { needsFirstPush: false, unpushed: [commit('first push')] },
  ],
  ['detached', { detached: true }, [branch('origin/x', true)], [commit('a')], { needsFirstPush: false, unpushed: [] }],
  ['ahead', { upstream: 'origin/main', ahead: 1 }, [], [commit('a')], { hasCommits: true, unpushed: [commit('a')] }],
  ['both moved', { upstream: 'origin/main', ahead: 1, behind: 2 }, [], [], { pushNeedsForce: true }],
])('what a push would send: %s', async (_, changes, branches, log, expected) => {
  const git = {
    status: async () => status(changes),
    branches: async () => branches,
    log: async () => log,
    firstPush: async () => [commit('first push')],
    canForce: async () => true,
  };
  const app = newApp({ git });
  await app.git.here.refresh();
  expect(app.git.here).toMatchObject(expected);
});

test('only what git would write over keeps a branch from being rewritten', async () => {
  const change = (more: object) => ({
    path: 'a',
    absolutePath: '/p/a',
    status: 'modified' as const,
    staged: false,
    ...more,
  });
  let unstaged = [change({ status: 'untracked' }), change({ isInside: true })];
  const app = newApp({
    git: { status: async () => status({ unstaged }), branches: async () => [], log: async () => [] },
  });
  await app.git.here.refresh();
  expect(app.git.here.isClean).toBe(true);
  unstaged = [change({})];
  await app.git.here.refresh();
  expect(app.git.here.isClean).toBe(false);
});

test('a broken repository says so once and keeps what was read before', async () => {
  let fail = false;
  const git = {
    status: async () => {
      if (fail) throw new Error("Error invoking remote method 'git:status': Error: fatal: index file corrupt");
      return status();
    },
    branches: async () => [],
    log: async () => [],
  };
  const app = newApp({ git });
  await app.git.here.refresh();
  fail = true;
  await app.git.here.refresh();
  expect(app.git.here.status?.branch).toBe('main');
  expect(app.reports.current).toMatchObject({ failed: true, detail: 'fatal: index file corrupt' });
  app.reports.clear();
  await app.git.here.refresh();
  expect(app.reports.current).toBeNull();
  // Left, it is nobody's concern; whoever comes back is told again.
  const left = app.git.here;
  app.folder.moveTo({ rootPath: '/p/two' } as OpenedWorkspace);
  left.forgetFailure();
  await left.refresh();
  expect(app.reports.current).toBeNull();
  app.folder.moveTo(null);
  await left.refresh();
  expect(app.reports.current?.failed).toBe(true);
});

test('the buttons rest until the last of several actions has ended', async () => {
  const { ask, answer } = held<{ ok: true }>();
  const app = newApp({ git: { status: async () => status(), branches: async () => [], log: async () => [] } });
  const both = [app.gitActions.run('Stage', ask), app.gitActions.run('Stage', ask)];
  await settled();
  answer({ ok: true });
  await both[0];
  expect(app.git.here.work.isBusy).toBe(true);
  answer({ ok: true });
  await both[1];
  expect(app.git.here.work.isBusy).toBe(false);
});

test.each([
  ['follows the one before', { ok: true, output: '' }, 2],
  ['follows a refused one', { ok: false, error: 'The disk there is full.' }, 2],
  ['is given up with the one before', { ok: false, error: STOPPED }, 1],
])('a second push %s', async (_, answer, count) => {
  const answers: ((outcome: object) => void)[] = [];
  const push = () => new Promise((resolve) => answers.push(resolve));
  const git = { status: async () => status({ upstream: 'origin/main', ahead: 1 }), branches: async () => [], push };
  const app = newApp({ git: { ...git, log: async () => [] } });
  await app.git.here.refresh();
  const both = [app.remotes.push(), app.remotes.push()];
  await vi.advanceTimersByTimeAsync(1_000);
  expect(answers).toHaveLength(1);
  answers[0]!(answer);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(answers).toHaveLength(count);
  answers[1]?.({ ok: true, output: '' });
  await vi.advanceTimersByTimeAsync(1_000);
  await Promise.all(both);
  expect(app.git.here.pushing).toBeNull();
});

test('a rejected push offers to pull, and to force where that can succeed, and reports go when they are read or done', async () => {
  const pushed: unknown[][] = [];
  let rewritten = false;
  const git = {
    status: async () => status({ upstream: 'origin/main', ahead: 1, behind: 1 }),
    canForce: async () => rewritten,
    branches: async () => [],
    log: async () => [],
    push: async (...args: unknown[]) => {
      pushed.push(args);
      return args[2]
        ? { ok: true, output: 'forced' }
        : { ok: false, error: '! [rejected] main (non-fast-forward)\nUpdates were rejected' };
    },
  };
  const app = newApp({ git });
  await app.git.here.refresh();
  const push = app.remotes.push();
  await settled();
  // A commit need not wait for the remote.
  expect([app.git.here.work.announced, app.git.here.work.isBusy]).toEqual(['Pushing', false]);
  await vi.runAllTimersAsync();
  await push;
  expect(app.git.here.work.announced).toBeNull();
  expect(app.reports.current).toMatchObject({
    text: 'The remote has work this branch does not. Pull before pushing.',
    failed: true,
    offered: [{ label: 'Pull' }],
  });
  // Its own commits were rewritten: forced, it replaces nothing of others.
  rewritten = true;
  void app.remotes.push();
  await vi.runAllTimersAsync();
  const [, force] = app.reports.current!.offered;
  expect(force).toMatchObject({ label: 'Force Push', danger: true });
  pushed.length = 1;

  const forced = app.reports.run(force!);
  expect([app.reports.current, app.git.here.work.announced]).toEqual([null, 'Force pushing']);
  await vi.advanceTimersByTimeAsync(1_000);
  await forced;
  expect(pushed).toEqual([
    [false, 'main', false],
    [false, 'main', true],
  ]);
  expect(app.reports.current).toEqual({ text: 'Force pushed', failed: false, detail: 'forced', offered: [] });
  app.reports.hold();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(app.reports.current).not.toBeNull();
  app.reports.show('Pulled', false, 'Pulled\n');
  expect(app.reports.current).toEqual({ text: 'Pulled', failed: false, offered: [] });
  await vi.advanceTimersByTimeAsync(2_800);
  expect(app.reports.current).toBeNull();
});

test('what git refuses after the window has gone on names its project, and offers nothing for another one', async () => {
  const { ask, answer } = held<Outcome>();
  const git = { deleteBranch: ask, status: async () => null };
  const app = newApp({ git });
  const other = { ...tarvik };
  Object.assign(tarvik, { at: (root: string) => (root === '/p/two' ? other : tarvik) });
  const goTo = (rootPath: string) => app.folder.moveTo({ rootPath } as OpenedWorkspace);
  const refusal = { ok: false, error: "error: The branch 'x' is not fully merged." } as const;
  const said = "Could not delete branch: The branch 'x' is not fully merged.";
  for (const [place, text, action] of [
    ['/p/one', said, 'Force Delete'],
    ['/p/two', `one: ${said}`, undefined],
    // Its panes are on screen while it is still being opened.
    ['on the way', `one: ${said}`, undefined],
  ]) {
    goTo('/p/one');
    void app.branches.delete('x');
    await settled();
    if (place === 'on the way') app.folder.setOut({ root: '/b', name: 'b', row: '/b' });
    else goTo(place!);
    answer(refusal);
    await vi.advanceTimersByTimeAsync(2_000);
    const report = app.reports.current;
    expect([report?.text, report?.offered[0]?.label]).toEqual([text, action]);
  }
});

test('a new branch is undone from where one stands, until it has commits of its own', async () => {
  let here = 'main';
  const tips: Record<string, string> = { main: 'a', other: 'a' };
  const git = {
    status: async () => status({ branch: here }),
    standing: () => standing(here),
    branches: async () => [],
    log: async () => [],
    revParse: async (ref: string) => tips[ref.replace('refs/heads/', '')] ?? null,
    createBranch: async (name: string) => ((tips[name] = 'a'), (here = name), { ok: true }),
    checkout: async (ref: string) => ((here = ref), { ok: true }),
    deleteBranch: async (name: string) => (delete tips[name], { ok: name !== here }),
  };
  const app = newApp({ git });
  await app.git.here.refresh();
  const undo = async () => {
    await app.history.undo();
    return [app.notice.statusMessage, here, ...Object.keys(tips).slice(2)];
  };
  await app.branches.create('one', true);
  await app.branches.create('two', true, 'origin/main');
  tips['two'] = 'b';
  expect(await undo()).toEqual([expect.stringContaining('two has commits of its own by now.'), 'two', 'one', 'two']);
  tips['two'] = 'a';
  expect(await undo()).toEqual(['Undid create branch', 'one', 'one']);
  expect(await undo()).toEqual(['Undid create branch', 'main']);

  await app.branches.create('one', true);
  await app.branches.checkout('main');
  here = 'other';
  // Somebody has gone on in a shell: neither step leads away from there.
  expect(await undo()).toEqual([expect.stringContaining('other is checked out by now.'), 'other', 'one']);
  expect(await undo()).toEqual(['Undid create branch', 'other']);
});

test('what is typed is saved before git writes, and what cannot be saved stops it', async () => {
  const calls: string[] = [];
  const note = (name: string) => async () => (calls.push(name), { ok: true, output: '' });
  const git = {
    status: async () => status(),
    branches: async () => [],
    log: async () => [],
    revParse: async () => 'a',
    standing: () => standing(),
    fetch: note('fetch'),
    pull: note('pull'),
    checkout: note('checkout'),
    createBranch: note('create'),
  };
  const app = newApp({ git });
  let saved: Outcome = { ok: true };
  app.folder.willChange.add(async () => (calls.push('save'), saved));
  await app.branches.checkout('topic');
  await app.branches.create('made', false);
  // Its key is held.
  const pulls = [app.remotes.pull(), app.remotes.pull()];
  await vi.runAllTimersAsync();
  await Promise.all(pulls);
  // What is typed while the remote takes its time is saved as well.
  expect(calls).toEqual(['save', 'checkout', 'create', 'fetch', 'save', 'pull']);

  calls.length = 0;
  saved = { ok: false, error: 'Not saved yet: a.ts' };
  await app.branches.checkout('topic');
  expect(calls).toEqual(['save']);
  expect(app.reports.current).toMatchObject({ failed: true, text: expect.stringContaining('a.ts') });
});

test('a pull that leaves conflicts is no plain success, and leads to them where it has stopped', async () => {
  const done = async () => ({ ok: true, output: 'Your changes are safe in the stash.' });
  const conflicted = [
    { path: 'a', absolutePath: '/a', status: 'conflicted', staged: false },
  ] as GitStatus['conflicted'];
  const ask = { status: async () => ({ ...status(), conflicted }), branches: async () => [], log: async () => [] };
  const app = newApp({ git: { ...ask, fetch: done, pull: done } });
  const pull = app.remotes.pull();
  await vi.runAllTimersAsync();
  await pull;
  expect(app.reports.current).toMatchObject({ failed: true, text: expect.stringContaining('in conflict') });

  const stopped = async () => ({ ok: false, error: 'CONFLICT (content): Merge conflict in a' });
  const other = newApp({ git: { ...ask, fetch: done, pull: stopped } });
  const stops = other.remotes.pull();
  await vi.runAllTimersAsync();
  await stops;
  expect(other.docks.isOpen('commit')).toBe(true);
});

test('an action that takes long is announced and can be stopped', async () => {
  const { ask, answer } = held<Outcome>();
  const stop = vi.fn(async () => answer({ ok: false, error: 'The operation was stopped.' }));
  const app = newApp({ git: { status: async () => status(), branches: async () => [], log: async () => [], stop } });
  const action = app.gitActions.run('Checkout', ask);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(app.git.here.work.announced).toBeNull();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(app.git.here.work.announced).toBe('Checkout');
  await app.git.here.work.stop();
  await vi.runAllTimersAsync();
  expect(await action).toBe(false);
  expect([app.git.here.work.announced, app.reports.current?.text]).toEqual([null, 'Stopped.']);
});

test('a branch that another worktree has leads there', async () => {
  vi.useRealTimers();
  const opened: string[] = [];
  const rows = ['/code/harbor', '/code/fix'].map((path, at) => ({ path, name: path, branch: null, main: at === 0 }));
  const app = newApp({
    openFolder: async (rootPath: string) => {
      opened.push(rootPath);
      return { rootPath, name: 'x', projects: [], detectionMs: 1, taskPrefix: '', repository: '/code/harbor' };
    },
    git: {
      status: async () => status(),
      branches: async () => [],
      log: async () => [],
      standing: () => standing(),
      checkout: async () => ({ ok: false, error: "fatal: 'fix' is already checked out at '/code/fix'" }),
    },
    terminal: { create: async () => ({ ok: false, error: 'Full.' }) },
    worktrees: { list: async () => rows, listFor: async () => [rows] },
  });
  await app.moves.openFolder('/code/harbor');
  await app.worktrees.refreshWorktrees();
  await app.branches.checkout('fix');
  const [way] = app.reports.current!.offered;
  await app.reports.run(way!);
  await expect.poll(() => opened).toEqual(['/code/harbor', '/code/fix']);
});
