import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BranchInfo, GitStatus, LogCommit } from '../../shared/git.ts';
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

test('only the newest read writes, and whoever waited for an older one waits for it too', async () => {
  const { ask, answer } = held<GitStatus>();
  const app = newApp({ git: { status: ask, branches: async () => [], log: async () => [] } });
  let done = false;
  void app.git.refreshGit().then(() => (done = true));
  void app.git.refreshGit();
  answer(status({ branch: 'old' }));
  await settled();
  expect([app.git.git, done]).toEqual([null, false]);

  // A move to another checkout drops the read that is still under way.
  app.git.clearGit(true);
  const moved = app.git.refreshGit();
  answer(status({ branch: 'left' }));
  await settled();
  expect([app.git.git, app.git.gitPending, done]).toEqual([null, true, false]);
  answer(status({ branch: 'new' }));
  await moved;
  await settled();
  expect([app.git.git?.branch, app.git.gitPending, done]).toEqual(['new', false, true]);
});

test.each<[string, Partial<GitStatus>, BranchInfo[], LogCommit[], object]>([
  ['no commits yet', {}, [], [], { branchHasCommits: false, needsFirstPush: false, unpushed: [] }],
  ['no remote branch', {}, [branch('main')], [commit('a')], { needsFirstPush: true, unpushed: [] }],
  [
    'no upstream',
    {},
    [branch('origin/x', true)],
    [commit('a')],
    { needsFirstPush: false, unpushed: [commit('first push')] },
  ],
  ['detached', { detached: true }, [branch('origin/x', true)], [commit('a')], { needsFirstPush: false, unpushed: [] }],
  [
    'ahead',
    { upstream: 'origin/main', ahead: 1 },
    [],
    [commit('a')],
    { branchHasCommits: true, unpushed: [commit('a')] },
  ],
  ['both moved', { upstream: 'origin/main', ahead: 1, behind: 2 }, [], [], { pushNeedsForce: true }],
])('what a push would send: %s', async (_, changes, branches, log, expected) => {
  const git = {
    status: async () => status(changes),
    branches: async () => branches,
    log: async () => log,
    firstPush: async () => [commit('first push')],
  };
  const app = newApp({ git });
  await app.git.refreshGit();
  expect(app.git).toMatchObject(expected);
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
  await app.git.refreshGit();
  fail = true;
  await app.git.refreshGit();
  expect(app.git.git?.branch).toBe('main');
  expect(app.git.gitRemoteOutcome).toMatchObject({ failed: true, detail: 'fatal: index file corrupt' });
  app.git.clearRemoteOutcome();
  await app.git.refreshGit();
  expect(app.git.gitRemoteOutcome).toBeNull();
});

test('the buttons rest until the last of several actions has ended', async () => {
  const { ask, answer } = held<{ ok: true }>();
  const app = newApp({ git: { status: async () => status(), branches: async () => [], log: async () => [] } });
  const both = [app.git.gitAction('Stage', ask), app.git.gitAction('Stage', ask)];
  answer({ ok: true });
  await both[0];
  expect(app.git.gitBusy).toBe(true);
  answer({ ok: true });
  await both[1];
  expect(app.git.gitBusy).toBe(false);
});

test('a rejected push offers to force, and reports go when they are read or done', async () => {
  const pushed: unknown[][] = [];
  const git = {
    status: async () => status({ upstream: 'origin/main', ahead: 1, behind: 1 }),
    branches: async () => [],
    log: async () => [],
    push: async (...args: unknown[]) => {
      pushed.push(args);
      return args[2] ? { ok: true, output: 'forced' } : { ok: false, error: '! [rejected]\nUpdates were rejected' };
    },
  };
  const app = newApp({ git });
  await app.git.refreshGit();
  const push = app.git.push();
  await settled();
  expect([app.git.gitRemoteOp, app.git.gitBusy]).toEqual(['Pushing', true]);
  await vi.runAllTimersAsync();
  await push;
  expect(app.git.gitRemoteOp).toBeNull();
  expect(app.git.gitRemoteOutcome).toMatchObject({
    text: 'The remote has work this branch does not. Pull before pushing.',
    failed: true,
    action: { label: 'Force Push', danger: true },
  });

  const forced = app.git.runRemoteOutcomeAction();
  expect([app.git.gitRemoteOutcome, app.git.gitRemoteOp]).toEqual([null, 'Force pushing']);
  await vi.advanceTimersByTimeAsync(1_000);
  await forced;
  expect(pushed).toEqual([
    [false, 'main', false],
    [false, 'main', true],
  ]);
  expect(app.git.gitRemoteOutcome).toEqual({ text: 'Force pushed', failed: false, detail: 'forced' });
  app.git.holdRemoteOutcome();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(app.git.gitRemoteOutcome).not.toBeNull();
  app.git.reportRemote('Pulled', false, 'Pulled\n');
  expect(app.git.gitRemoteOutcome).toEqual({ text: 'Pulled', failed: false });
  await vi.advanceTimersByTimeAsync(2_800);
  expect(app.git.gitRemoteOutcome).toBeNull();
});

test('a new branch can be undone until it has commits of its own', async () => {
  let tip = 'a';
  const calls: unknown[] = [];
  const note =
    (name: string) =>
    async (...args: unknown[]) => (calls.push([name, ...args]), { ok: true });
  const git = {
    status: async () => status(),
    branches: async () => [],
    log: async () => [],
    revParse: async () => tip,
    createBranch: note('create'),
    checkout: note('checkout'),
    deleteBranch: note('delete'),
  };
  const app = newApp({ git });
  expect(await app.git.createBranch('topic', true, 'origin/main')).toBe(true);
  tip = 'b';
  await app.history.undo();
  expect(app.notice.statusMessage).toBe('topic has commits of its own by now.');
  tip = 'a';
  await app.history.undo();
  expect(app.notice.statusMessage).toBe('Undid create branch');
  expect(calls).toEqual([
    ['create', 'topic', true, 'origin/main'],
    ['checkout', '-'],
    ['delete', 'topic', true],
  ]);
});
