import { beforeEach, expect, test, vi } from 'vitest';
import type { BranchPull } from '../../shared/github.ts';
import type { WorktreeRemoval, WorktreeRow } from '../../shared/worktrees.ts';
import { RESUME_KEY } from '../agents/resuming.ts';
import { DEVICE_CHOICE, readChoices, writeChoice } from '../devices/folder-choices.ts';
import { shellIds } from '../panes/stored-layout.ts';
import { newApp } from '../state/testing.ts';
import { Shell } from '../terminals/shell.svelte.ts';

beforeEach(() => localStorage.clear());

const row = (name: string, more: Partial<WorktreeRow> = {}) =>
  ({
    path: `/code/${name}`,
    name,
    branch: name,
    main: name === 'main',
    taskPrefix: '',
    prunable: false,
    ...more,
  }) as WorktreeRow;
const merged = (number: number) => ({ number, title: 'x', url: '', state: 'merged' }) as BranchPull;

/** A window in the main checkout of a repository with these worktrees, and what the main process was asked. */
async function open(names: string[], refused: string[] = [], says = async () => true) {
  const asked: string[] = [];
  let rows = [row('main', { active: true }), ...names.map((name) => row(name))];
  const ask = (what: string) => async (facts: WorktreeRemoval | WorktreeRemoval[]) => {
    asked.push(`${what} ${[facts].flat().map(({ changed }) => changed)}`);
    return says();
  };
  const app = newApp({
    openFolder: async (rootPath: string) => ({ rootPath, name: 'x', projects: [], detectionMs: 1, taskPrefix: '' }),
    git: {
      status: async () => ({ isRepository: true, staged: [], unstaged: [], conflicted: [] }),
      branches: async () => [],
    },
    github: {
      branchPulls: async () => ({
        repo: { owner: 'a', name: 'b' },
        pulls: Object.fromEntries(names.map((name, at) => [name, merged(at + 1)])),
        error: null,
      }),
    },
    worktrees: {
      list: async () => rows,
      check: async (path: string) => ({
        path,
        branch: path.slice(6),
        changed: 0,
        unmergedCommits: 0,
        locked: false,
        safe: true,
        ignored: [],
        terminals: 0,
        agents: 0,
      }),
      confirmRemove: ask('one'),
      confirmRemoveMany: ask('many'),
      remove: async (path: string, force: boolean) => {
        asked.push(`remove ${path} ${force}`);
        if (refused.includes(path)) return { ok: false, error: 'fatal: no' };
        rows = rows.filter((known) => known.path !== path);
        return { ok: true };
      },
    },
    terminal: { create: async () => ({ ok: false, error: 'No shell here.' }) },
    agents: { worktreeAgent: async () => false },
  });
  await app.moves.openFolder('/code/main');
  await expect.poll(() => app.worktrees.pulls.size).toBe(names.length);
  return { app, asked };
}

test('text that was never saved is a reason to ask', async () => {
  const says = vi.fn(async () => false);
  const { app, asked } = await open(['a'], [], says);
  app.saving.autoSave = false;
  vi.spyOn(app.saving, 'unsavedWithin').mockImplementation((path) => (path === '/code/a' ? 1 : 0));
  await app.removals.discard('/code/a');
  expect(asked).toEqual(['one 1']);
  says.mockResolvedValue(true);
  await app.removals.discard('/code/a');
  expect(asked.slice(1)).toEqual(['one 1', 'remove /code/a true']);
  expect(app.notice.statusMessage).toBe('Removed the worktree. a is still a branch.');
});

test('a worktree is marked as long as git is read before the question, which is asked once', async () => {
  const { app, asked } = await open(['a']);
  vi.spyOn(app.saving, 'unsavedWithin').mockReturnValue(1);
  const { check } = tarvik.worktrees;
  let answer = () => {};
  const read = new Promise<void>((resolve) => (answer = resolve));
  Object.assign(tarvik.worktrees, { check: async (path: string) => (await read, check(path)) });
  const presses = [app.removals.discard('/code/a'), app.removals.discard('/code/a')];
  expect([...app.removals.looking]).toEqual(['/code/a']);
  expect(app.worktrees.busy).toBe(false);
  answer();
  await Promise.all(presses);
  expect([asked, app.removals.looking.size]).toEqual([['one 1', 'remove /code/a true'], 0]);
});

test('of several merged worktrees one that git keeps does not hold up the others', async () => {
  const { app, asked } = await open(['a', 'b', 'c'], ['/code/b']);
  app.arrangement.setKeptAwake('/code/a', true);
  const [group] = app.worktrees.projectRows;
  await app.removals.discardMerged(group!);
  expect(asked).toEqual(['many 0,0,0', 'remove /code/a false', 'remove /code/b false', 'remove /code/c false']);
  expect(app.notice.statusMessage).toBe('Removed 2 of 3 merged worktrees.');
  expect(app.reports.current?.text).toContain('no');
  expect(app.worktrees.rows.map(({ name }) => name)).toEqual(['main', 'b']);
  expect([app.arrangement.keptAwake, app.removals.removing.size, app.worktrees.busy]).toEqual([[], 0, false]);
});

test('nothing is removed from under a window that cannot leave', async () => {
  const { app, asked } = await open(['a']);
  await app.moves.openFolder('/code/a/deep');
  vi.spyOn(app.moves, 'goTo').mockResolvedValue();
  await app.removals.discard('/code/a');
  expect(asked).toEqual([]);
  await app.removals.discard('/code/main');
  expect(app.notice.statusMessage).toBe('That is the repository itself, not a worktree.');
});

test('neither agent, comment nor device of a removed worktree comes up in one made later in its folder', async () => {
  localStorage.setItem(RESUME_KEY, '["/code/a","/code/b"]');
  const { app } = await open(['a', 'b']);
  const words = { path: 'x', source: 'work', side: 'new', start: 1, end: 1, code: '', body: 'Why?' } as const;
  for (const root of ['/code/a', '/code/b']) {
    app.comments.notes.add({ ...words, root });
    writeChoice(DEVICE_CHOICE, root, 'phone');
  }
  await app.removals.discard('/code/a');
  expect(['/code/a', '/code/b'].map((root) => app.conversations.owes(root))).toEqual([false, true]);
  expect(localStorage.getItem(RESUME_KEY)).toBe('["/code/b"]');
  expect(app.comments.notes.list.map(({ root }) => root)).toEqual(['/code/b']);
  expect(readChoices(DEVICE_CHOICE)).toEqual({ '/code/b': 'phone' });
});

test('an agent goes on when its worktree is kept after all, and is ended before the folder goes', async () => {
  const { app, asked } = await open(['a']);
  const said: string[] = [];
  const agree = [true, false, true, true];
  let looks = 0;
  Object.assign(tarvik.worktrees, {
    // It writes another file before each look.
    check: async (path: string, _: string, endWork: boolean) => {
      said.push(endWork ? 'ended' : 'looked');
      const facts = { unmergedCommits: 0, ignored: ['notes/plan.txt'], locked: false, safe: false, terminals: 1 };
      return { ...facts, path, branch: 'a', agents: 1, changed: Math.min(++looks, 4) };
    },
    confirmRemove: async ({ changed, ignored }: WorktreeRemoval) => {
      said.push(`${changed} ${ignored}?`);
      return agree.shift()!;
    },
  });
  await app.removals.discard('/code/a');
  expect(said).toEqual(['looked', '1 notes/plan.txt?', 'looked', '2 notes/plan.txt?']);
  expect(asked).toEqual([]);
  said.length = 0;
  await app.removals.discard('/code/a');
  expect(said).toEqual(['looked', '3 notes/plan.txt?', 'looked', '4 notes/plan.txt?', 'ended']);
  expect(asked).toEqual(['remove /code/a true']);
});

test('with a worktree ends what works there now; other tabs of its panes go home first', async () => {
  const { app } = await open(['a', 'b']);
  const killed: string[] = [];
  // By where each began, its tab stands and its work is.
  const shells = { stays: 'aaa', left: 'aab', visitor: 'baa', camein: 'bba' };
  const folderOf = (letter: string) => `/code/${letter}`;
  app.terminals.shells = Object.entries(shells).map(
    ([id, [began]]) => new Shell({ id, title: id, cwd: folderOf(began!) }),
  );
  for (const [id, [, tab]] of Object.entries(shells)) {
    app.sections.placeInSection(folderOf(tab!), { kind: 'terminal', id });
  }
  const row = ([id, places]: [string, string]) => ({ id, agent: 'claude', agentPid: 1, folder: folderOf(places[2]!) });
  Object.assign(tarvik.terminal, {
    activity: async () => Object.entries(shells).map(row),
    kill: (id: string) => killed.push(id),
  });
  await app.removals.discard('/code/a');
  expect(killed).toEqual(['stays', 'visitor', 'camein']);
  expect(app.terminals.shells.map(({ id }) => id)).toEqual(['left']);
  expect(shellIds(app.sections.byRoot.get('/code/b')!.tree)).toEqual(['left']);
});
