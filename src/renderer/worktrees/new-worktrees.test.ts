import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { Chat } from '../chats/chat.svelte.ts';
import { readText } from '../state/storage.ts';
import { newApp } from '../state/testing.ts';
import type { WorktreeDraft } from './new-worktrees.svelte.ts';

beforeEach(() => {
  localStorage.clear();
  // A window reads its agents' screens again and again: here not beyond the end of its test.
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

const row = (path: string, main = false) =>
  ({
    path,
    name: path.split('/').at(-1),
    branch: main ? 'main' : 'feat/new',
    main,
    active: false,
    taskPrefix: '',
  }) as WorktreeRow;

const DRAFT = { mode: 'new', name: 'feat/new', task: 'Written with care' } as WorktreeDraft;

const ASKING = [' Do you trust this folder?', '', ' ❯ 1. Yes', '   2. No'];
let screen = ['❯ '];

/** A window in /code/a, where the worktree of /code/a-worktrees/new is listed or not. Its shells run an agent. */
async function opened(rows = [row('/code/a', true), row('/code/a-worktrees/new')], create?: () => Promise<unknown>) {
  const typed: string[] = [];
  const shells = vi.fn(async (cwd: string, title: string) => ({ ok: true, session: { id: `t${cwd}`, cwd, title } }));
  const app = newApp({
    openFolder: async (rootPath: string) => ({ rootPath, name: 'x', projects: [], detectionMs: 1, taskPrefix: '' }),
    git: {
      status: async () => ({ isRepository: true, staged: [], unstaged: [], conflicted: [] }),
      branches: async () => [],
    },
    worktrees: {
      create,
      list: async () => rows,
      config: async () => ({ root: '/code/a-worktrees', setup: '', agent: 'claude' }),
    },
    terminal: {
      create: shells,
      activity: async () => [{ id: 't/code/a-worktrees/new', command: 'claude', agent: 'claude', agentReads: true }],
      screen: async () => ({ cols: 80, lines: screen }),
      write: (_: string, text: string) => typed.push(text),
    },
    agents: { worktreeAgent: async () => true, installed: async () => ['claude'], claudeSessions: async () => [] },
  });
  await app.moves.openFolder('/code/a');
  await app.moves.restored;
  shells.mockClear();
  return { app, shells, typed };
}

/** There git makes the worktree when `answer` is called. */
async function creating(agent: string, task = '') {
  let answer = (_: object) => {};
  const window = await opened(undefined, () => new Promise((resolve) => (answer = resolve)));
  const made = window.app.newWorktrees.create({ branch: 'feat/new', create: true }, { agent, task }, DRAFT);
  return { ...window, made, answer: (result: object) => answer(result) };
}
const done = { ok: true, worktree: row('/code/a-worktrees/new') };

test('the window goes to a new worktree, and none but its own agent works there', async () => {
  const { app, made, shells, answer } = await creating('');
  expect([app.newWorktrees.pending?.name, app.overview.chosen]).toEqual(['feat/new', 'pending:feat/new']);
  answer(done);
  expect(await made).toMatchObject({ path: '/code/a-worktrees/new' });
  expect([app.folder.workspace?.rootPath, app.overview.chosen, app.newWorktrees.pending]).toEqual([
    '/code/a-worktrees/new',
    '/code/a-worktrees/new',
    null,
  ]);
  // Made without an agent, it gets none later either, not even in the next launch.
  expect(shells.mock.calls.map(([, title]) => title)).not.toContainEqual(expect.stringContaining('Claude'));
  expect(newApp().arrangement.hasNoAgent('/code/a-worktrees/new')).toBe(true);
});

test('whoever has gone on to another project meanwhile stays there', async () => {
  const { app, made, shells, answer } = await creating('claude');
  await app.moves.openFolder('/code/b');
  answer(done);
  await made;
  expect([app.folder.workspace?.rootPath, app.overview.chosen]).toEqual(['/code/b', null]);
  expect(shells).toHaveBeenCalledWith('/code/a-worktrees/new', expect.stringContaining('Claude Code'));
});

test('whoever writes elsewhere when it is ready stays there, and the card offers the way', async () => {
  const { app, made, answer } = await creating('claude');
  vi.spyOn(app.keyboard, 'hasGoneOn').mockReturnValue(true);
  answer(done);
  await made;
  expect([app.folder.workspace?.rootPath, app.newWorktrees.offered]).toEqual(['/code/a', '/code/a-worktrees/new']);
  await app.moves.goTo('/code/a-worktrees/new');
  expect(app.newWorktrees.offered).toBeNull();
});

test('an agent gets its first task when the set-up has ended', async () => {
  const { app, made, answer, typed } = await creating('claude', DRAFT.task);
  answer({ ok: true, worktree: { ...done.worktree, taskPrefix: 'worktree:new:', settingUp: true } });
  await vi.advanceTimersByTimeAsync(60_000);
  await made;
  const taken = () => typed.filter((text) => text !== 'claude\r');
  for (const taskId of ['worktree:other:setup', 'worktree:new:setup']) {
    expect(taken()).toEqual([]);
    app.tasks.ended.tell(taskId, { taskId, code: 0, cancelled: false });
    await vi.advanceTimersByTimeAsync(10_000);
  }
  expect(taken()).toEqual([DRAFT.task, '\r']);
});

test('a refusal leaves no row behind, says why, and keeps what was written', async () => {
  const { app, made, answer } = await creating('claude');
  answer({ ok: false, error: "fatal: 'x' already exists" });
  expect(await made).toBeNull();
  expect([app.newWorktrees.pending, app.overview.chosen, app.worktrees.busy]).toEqual([null, '/code/a', false]);
  expect([app.reports.current?.text, app.newWorktrees.lastError]).toEqual([
    expect.stringContaining('already exists'),
    "fatal: 'x' already exists",
  ]);
  await app.moves.openFolder('/code/b');
  expect(app.newWorktrees.takeDraft()).toBeNull();
  await app.moves.openFolder('/code/a');
  expect([app.newWorktrees.takeDraft(), app.newWorktrees.takeDraft()]).toEqual([DRAFT, null]);
});

test('a first task outlives the page that was to hand it over, and is handed over once', async () => {
  await creating('claude', DRAFT.task);
  for (const taken of [[DRAFT.task, '\r'], []]) {
    const { app, typed } = await opened();
    app.newWorktrees.start();
    flushSync();
    // Its agent asks something first, and nobody is there for a while.
    screen = ASKING;
    await vi.advanceTimersByTimeAsync(600_000);
    expect(typed.filter((text) => text !== 'claude\r')).toEqual([]);
    screen = ['❯ '];
    await vi.advanceTimersByTimeAsync(10_000);
    expect(typed.filter((text) => text !== 'claude\r')).toEqual(taken);
  }
});

test('what an agent has to say to another outlives the page too, still as words', async () => {
  const settingUp = { ...done.worktree, taskPrefix: 'worktree:new:', settingUp: true };
  const { app: first } = await opened(undefined, async () => ({ ok: true, worktree: settingUp }));
  const asked = first.agentRequests.move({ kind: 'new', from: '/code/a', branch: 'feat/new', prompt: '!Look' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await asked).toMatchObject({ ok: true, note: expect.stringContaining('as soon as') });

  const { app: second, typed } = await opened();
  second.newWorktrees.start();
  flushSync();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed.filter((text) => text !== 'claude\r')).toEqual([' !Look', '\r']);

  screen = ASKING;
  const told = second.agentRequests.move({ kind: 'open', path: '/code/a-worktrees/new', message: '!Go on' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await told).toMatchObject({ ok: true, note: expect.stringContaining('not ready') });
  // Once more without that worktree.
  const { app: without } = await opened([row('/code/a', true)]);
  without.newWorktrees.start();
  flushSync();
  expect(without.newWorktrees.takeDraft()).toMatchObject({ mode: 'new', name: 'feat/new', task: '!Go on' });
  screen = ['❯ '];
});

test('a worktree that a quit cut off is asked for again with what was written', async () => {
  const { app: ended, made, answer } = await creating('claude', DRAFT.task);
  ended.sections.quitting = true;
  answer({ ok: false, error: 'git was ended' });
  await made;
  const { app } = await opened([row('/code/a', true)]);
  app.newWorktrees.start();
  flushSync();
  expect(app.notice.statusMessage).toContain('feat/new');
  expect([app.newWorktrees.takeDraft(), app.newWorktrees.takeDraft()]).toEqual([DRAFT, null]);
  expect(readText('tarvik.worktrees.firstTasks')).toBe('[]');
});

test('what is typed while the window still moves to the project of a new worktree is its name', async () => {
  const { app } = await opened();
  await app.moves.openFolder('/code/b');
  const group = app.worktrees.projectRows.find(({ entry }) => entry.path === '/code/a')!;
  const begun = app.newWorktrees.begin({ ...group, live: false });
  app.newWorktrees.formComing!.typed = 'feat/quick';
  await begun;
  expect([app.newWorktrees.formComing, app.newWorktrees.formOpen]).toEqual([null, true]);
  expect(app.newWorktrees.takeDraft()).toMatchObject({ mode: 'new', name: 'feat/quick' });
});

test.each([
  [true, '/code/a', 'The chat is still working. Try again when it stops.'],
  [false, '/code/a-worktrees/new', 'Opened a worktree for feat/new'],
])('the window stays with a conversation that cannot leave its chat: %s', async (isThere, folder, message) => {
  const { app } = await opened(undefined, async () => done);
  const chat = {
    agent: 'claude',
    thread: { busy: true, jobs: [] as string[] },
    canGoOn: async () => isThere,
  } as unknown as Chat;
  await app.newWorktrees.create({ branch: 'feat/new', create: true }, { agent: '', chat });
  expect([app.folder.workspace?.rootPath, app.notice.statusMessage]).toEqual([folder, message]);
});
