import { newApp, useBridge } from '../state/testing.ts';
import { mount, unmount } from 'svelte';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { GitStatus } from '../../shared/git.ts';
import { app as page } from '../state/app.ts';
import type { AppState } from '../state/app-state.svelte.ts';
import { Draft } from '../git/draft.svelte.ts';
import CommitView from './CommitView.svelte';

const change = { path: 'a', absolutePath: '/one/a', status: 'modified', staged: true } as const;

/** A checkout with something staged, whose last commit is `head`; `done` hears what git is told to do there. */
function checkout(root: string, done: string[], operation?: 'merge') {
  let head = 'before';
  const note = (what: string) => async () => {
    done.push(`${what} in ${root}`);
    if (what === 'commit') head = 'after';
    return { ok: true, output: '' };
  };
  const status = { isRepository: true, root, branch: 'main', staged: [change], unstaged: [], conflicted: [] };
  return {
    git: {
      status: async () => ({ ...status, operation }) as unknown as GitStatus,
      branches: async () => [],
      log: async () => [],
      revParse: async () => head,
      ...{ commit: note('commit'), push: note('push'), stop: note('stop') },
    },
  };
}

async function open(done: string[], operation?: 'merge'): Promise<AppState> {
  const here = checkout('/one', done, operation);
  const app = newApp(here);
  const other = { ...tarvik, ...checkout('/other', done) };
  Object.assign(tarvik, { at: (root: string) => (root === '/other' ? other : tarvik) });
  goTo(app, '/one');
  await app.git.here.refresh();
  app.commit.draft.message = 'Mine';
  return app;
}

const goTo = (app: AppState, rootPath: string) => app.folder.moveTo({ rootPath } as AppState['folder']['workspace']);

test('the next commit need not wait for the push of the last', async () => {
  const done: string[] = [];
  const app = await open(done);
  let arrive = () => {};
  Object.assign(tarvik.git, {
    push: () => new Promise((resolve) => (arrive = () => resolve({ ok: true, output: '' }))),
  });
  const first = app.commit.commit(true);
  await expect.poll(() => app.git.here.work.announced).toBe('Pushing');
  app.commit.draft.message = 'Next';
  await app.commit.commit(false);
  expect(done).toEqual(['commit in /one', 'commit in /one']);
  arrive();
  await first;
});

test('a commit and its push stay where they were asked for, and a second press is none', async () => {
  const done: string[] = [];
  const app = await open(done);
  const commits = [app.commit.commit(true), app.commit.commit(false)];
  goTo(app, '/other');
  await Promise.all(commits);
  expect(done).toEqual(['commit in /one', 'push in /one']);
});

test('what is pushed is the branch that was committed to, whatever an agent has checked out meanwhile', async () => {
  const app = await open([]);
  const { status } = tarvik.git;
  const pushed: unknown[] = [];
  Object.assign(tarvik.git, {
    commit: async () => {
      Object.assign(tarvik.git, { status: async () => ({ ...(await status())!, branch: 'prod' }) });
      return { ok: true, output: '', made: 'after', before: 'before' };
    },
    push: async (_: boolean, branch: string) => (pushed.push(branch), { ok: true, output: '' }),
  });
  await app.commit.commit(true);
  expect([app.git.here.head, pushed]).toEqual(['prod', ['main']]);
});

test('a commit that has gone to another branch is told as that, and not pushed', async () => {
  const done: string[] = [];
  const app = await open(done);
  Object.assign(tarvik.git, { commit: async () => ({ ok: true, output: '', made: 'after', elsewhere: 'prod' }) });
  await app.commit.commit(true);
  expect(app.reports.current?.text).toBe('Committed to prod, and not to main: somebody has switched meanwhile.');
  expect([app.commit.draft.message, done]).toEqual(['', []]);
});

test.each([
  [{ lacks: ['a.ts'] }, 'Committed without a.ts, which somebody has unstaged meanwhile.', []],
  [{ along: ['b.ts', 'c.ts'] }, 'Committed, and along with it b.ts and 1 more, staged meanwhile', ['push in /one']],
])('a commit with %j says so, and is pushed only if it holds all that it was to hold', async (unlike, text, pushed) => {
  const done: string[] = [];
  const app = await open(done);
  Object.assign(tarvik.git, { commit: async () => ({ ok: true, output: '', made: 'after', ...unlike }) });
  await app.commit.commit(false);
  expect(app.reports.current?.text).toBe(text);
  app.commit.draft.message = 'again';
  await app.commit.commit(true);
  expect(done).toEqual(pushed);
});

test('what somebody else has staged meanwhile is pushed only by who has read of it', async () => {
  const done: string[] = [];
  const app = await open(done);
  const made = { ok: true, output: '', made: 'after', along: ['b.ts'], uncalled: true };
  Object.assign(tarvik.git, { commit: async () => made });
  await app.commit.commit(true);
  const text = 'Committed, and along with it b.ts, staged meanwhile by somebody else. Nothing was pushed.';
  expect([app.reports.current?.text, done]).toEqual([text, []]);
  await app.reports.run(app.reports.current!.offered[0]!);
  expect(done).toEqual(['push in /one']);
});

test('what came along stays told where it had been left out, and passes where a hook has made it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const app = await open([]);
  const status = (await tarvik.git.status())!;
  const left = { ...change, path: 'left.ts', absolutePath: '/one/left.ts', staged: false };
  Object.assign(tarvik.git, { status: async () => ({ ...status, unstaged: [left] }) });
  await app.git.here.refresh();
  for (const [path, stays] of [
    ['generated.ts', false],
    ['left.ts', true],
  ] as const) {
    Object.assign(tarvik.git, { commit: async () => ({ ok: true, output: '', made: 'after', along: [path] }) });
    app.commit.draft.message = path;
    await app.commit.commit(false);
    expect(app.reports.current?.text).toContain(path);
    await vi.runAllTimersAsync();
    expect(app.reports.current !== null, path).toBe(stays);
  }
});

test('what was ticked right before goes along, and nothing is committed without it', async () => {
  const done: string[] = [];
  const app = await open(done);
  for (const answer of [{ ok: true }, { ok: false, error: 'The index is locked.' }]) {
    let tick = () => {};
    const staged = new Promise((resolve) => (tick = () => resolve(answer)));
    Object.assign(tarvik.git, { stage: () => staged, indexEntries: async () => [] });
    app.commit.draft.message = 'Mine';
    const ticked = app.commit.stage(['b']);
    await expect.poll(() => app.commit.draft.ticking !== null).toBe(true);
    const committed = app.commit.commit(false);
    expect(done).toEqual(answer.ok ? [] : ['commit in /one']);
    tick();
    await Promise.all([ticked, committed]);
    expect(done).toEqual(['commit in /one']);
  }
});

test('a message outlives the page, and "amend" takes and gives only what it brought', async () => {
  const done: string[] = [];
  const app = await open(done);
  Object.assign(tarvik.git, { lastCommitMessage: async () => 'Last', reset: async () => ({ ok: true }) });
  const { commit } = app;
  const seen = () => [commit.draft.message, commit.draft.amended !== null];
  await commit.setAmend(true);
  expect(seen()).toEqual(['Mine', true]);
  commit.draft.message = '';
  await commit.setAmend(true);
  expect(seen()).toEqual(['Last', true]);
  await commit.setAmend(false);
  expect(seen()).toEqual(['', false]);
  await commit.setAmend(true);
  commit.draft.message = 'Said better';
  await expect.poll(() => new Draft('/one').amended).not.toBeNull();
  expect(new Draft('/one').message).toBe('Said better');
  expect(new Draft('/other').message).toBe('');

  await commit.commit(false);
  expect(seen()).toEqual(['', false]);
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Amend commit' });
  expect(seen()).toEqual(['Said better', true]);

  // An agent commits: pressed twice, the button makes no commit under the name of the last one.
  commit.draft.message = '';
  await commit.setAmend(true);
  Object.assign(tarvik.git, { revParse: async () => 'by an agent' });
  const before = [...done];
  await commit.commit(false);
  await commit.commit(false);
  expect([seen(), done]).toEqual([['', false], before]);
});

test('only the merge itself takes back the commit that ends it', async () => {
  for (const [operation, labels] of [
    [undefined, ['Commit']],
    ['merge', []],
  ] as const) {
    const app = await open([], operation);
    await app.commit.commit(false);
    expect(app.history.entries.map(({ label }) => label)).toEqual(labels);
  }
});

test('"Push…" leads to its button once git has said what there is, and nobody away who writes the message by then', async () => {
  const side = checkout('/one', []);
  const branches = async () => [{ name: 'main', current: true, remote: false }];
  useBridge({ git: { ...side.git, branches, log: async () => [{ hash: 'a' }] } });
  goTo(page, '/one');
  await page.git.here.refresh();
  const place = document.createElement('section');
  place.dataset.place = 'commit';
  place.innerHTML = '<div data-place-body tabindex="-1"></div>';
  document.body.append(place);
  page.keyboard.start();
  const view = mount(CommitView, { target: place.firstElementChild! });
  onTestFinished(() => unmount(view));
  const message = place.querySelector('textarea')!;
  // A browser's clock stands still for a moment, and may go on between any two looks.
  let [now, step] = [performance.now(), 0];
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += step));
  onTestFinished(() => clock.mockRestore());
  for (const writes of [true, false]) {
    step = writes ? 0 : 1;
    let answer = () => {};
    const asked = new Promise<void>((resolve) => (answer = resolve));
    Object.assign(tarvik.git, { status: () => asked.then(side.git.status) });
    const shown = page.commit.reviewPush();
    message.focus();
    now++;
    if (writes) message.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
    answer();
    await shown;
    await vi.waitFor(() => expect(page.commit.pushReviewPending).toBe(false));
    expect(document.activeElement === message).toBe(writes);
  }
});
