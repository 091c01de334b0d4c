import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeGroup } from '../panes/layout-tree.ts';
import { LAYOUT_KEY, shellIds } from '../panes/stored-layout.ts';
import { newApp } from '../state/testing.ts';
import { SHELLS_KEY } from '../terminals/stored-shells.ts';

const MAIN = '/shop';
const LOGIN = '/shop-login';
const MOVED = '00000000-0000-4000-8000-000000000001';
const OTHER = '00000000-0000-4000-8000-000000000002';

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

/** A start after a launch that left these conversations, one a shell, in the worktree; they all began in the checkout. */
function startAgain(...sessions: (string | null)[]) {
  const items = sessions.map((_, at) => ({ kind: 'terminal' as const, id: `old-${at}` }));
  const section = (tree: unknown) => ({ tree, at: 1 });
  const sections = { [MAIN]: section(makeGroup()), [LOGIN]: section(makeGroup(items)) };
  localStorage.setItem(LAYOUT_KEY, JSON.stringify({ sections }));
  const shells = sessions.map((session, at) => [`old-${at}`, { cwd: LOGIN, title: 'sh', agent: 'claude', session }]);
  localStorage.setItem(SHELLS_KEY, JSON.stringify(Object.fromEntries(shells)));

  let count = 0;
  const typed: string[] = [];
  const began = [MOVED, OTHER].map((id) => ({ id, title: id, live: false }));
  const app = newApp({
    agents: {
      installed: async () => ['claude'],
      worktreeAgent: async () => true,
      claudeSessions: async () => began,
    },
    worktrees: { config: async () => ({ agent: 'claude' }) },
    terminal: {
      list: async () => [],
      activity: async () => [],
      create: async (cwd: string, title: string) => ({ ok: true, session: { id: `new-${++count}`, cwd, title } }),
      write: (_: string, text: string) => typed.push(text.trim()),
    },
  });
  app.worktrees.worktrees = [MAIN, LOGIN].map((path) => ({ path, name: path, prunable: false }) as never);
  return { app, typed };
}

test('an empty checkout does not begin a conversation again that goes on in the worktree its agent moved to', async () => {
  const { app, typed } = startAgain(MOVED);
  expect(await app.agents.openWorktreeAgent(MAIN)).toBe(false);
  await app.terminals.restoreShells(LOGIN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed).toEqual([`claude --resume ${MOVED}`]);
});

test('of shells that name one conversation, or none, each goes on with another', async () => {
  const { app, typed } = startAgain(null, MOVED, MOVED);
  await app.terminals.restoreShells(LOGIN);
  expect(await app.agents.openWorktreeAgent(MAIN)).toBe(false);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed.sort()).toEqual([MOVED, OTHER].map((id) => `claude --resume ${id}`));
});

test('an agent’s tab is in its worktree before the window is: that does not open empty, and gets no other shell', async () => {
  const { app } = startAgain();
  app.sections.activeRoot = MAIN;
  const id = (await app.terminals.newTerminal({ cwd: LOGIN }))!;
  const tabs = (root: string) => shellIds(app.sections.sections.get(root)!.tree);
  const met: string[][] = [];
  app.agents.visited.add(async () => {
    met.push(tabs(LOGIN));
    app.sections.activate(LOGIN);
  });
  await app.agents.revealAgentShell(id);
  expect([...met, tabs(MAIN), tabs(LOGIN)]).toEqual([[id], [], [id]]);
});
