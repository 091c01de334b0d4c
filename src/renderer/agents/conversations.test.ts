import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TerminalSession } from '../../shared/terminals.ts';
import { makeGroup } from '../panes/layout-tree.ts';
import { LAYOUT_KEY, shellIds } from '../panes/stored-layout.ts';
import { newApp } from '../state/testing.ts';
import { SHELLS_KEY, type StoredShell } from '../terminals/stored-shells.ts';
import { RESUME_KEY } from './resuming.ts';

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
function startAgain(...sessions: (string | null | Partial<StoredShell>)[]) {
  const items = sessions.map((_, at) => ({ kind: 'terminal' as const, id: `old-${at}` }));
  const section = (tree: unknown) => ({ tree, at: 1 });
  const sections = { [MAIN]: section(makeGroup()), [LOGIN]: section(makeGroup(items)) };
  localStorage.setItem(LAYOUT_KEY, JSON.stringify({ sections }));
  const left = (session: (typeof sessions)[number]) => (typeof session === 'object' ? session : { session });
  const shells = sessions.map((session, at) => [
    `old-${at}`,
    { cwd: LOGIN, title: 'sh', agent: 'claude', ...left(session) },
  ]);
  localStorage.setItem(SHELLS_KEY, JSON.stringify(Object.fromEntries(shells)));

  let count = 0;
  const typed: string[] = [];
  const live: string[] = [];
  const began = [MOVED, OTHER].map((id) => ({ id, title: id, live: false }));
  const app = newApp({
    agents: {
      installed: async () => ['claude'],
      worktreeAgent: async () => true,
      claudeSessions: async () => began,
      liveSessions: async () => live,
      isFree: async (session: string) => !live.includes(session),
      hasConversation: async (session: string) => began.some(({ id }) => id === session),
    },
    worktrees: { config: async () => ({ agent: 'claude' }) },
    terminal: {
      list: async () => [],
      activity: async () => [],
      create: async (cwd: string, title: string) => ({ ok: true, session: { id: `new-${++count}`, cwd, title } }),
      write: (_: string, text: string) => typed.push(text.trim()),
    },
  });
  app.worktrees.rows = [MAIN, LOGIN].map((path) => ({ path, name: path, prunable: false }) as never);
  return { app, typed, live };
}

test('an empty checkout does not begin a conversation again that goes on in the worktree its agent moved to', async () => {
  const { app, typed } = startAgain(MOVED);
  expect(await app.agents.openWorktreeAgent(MAIN)).toBe(false);
  await app.terminals.restoreShells(LOGIN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed).toEqual([`claude --resume ${MOVED}`]);
});

test.each([0, 1_000, 3_000, 8_000])(
  'a page that is loaded anew %i ms after a start finds its shells, and each agent is resumed once',
  async (after) => {
    const { app, typed } = startAgain(MOVED, OTHER);
    const { create } = tarvik.terminal;
    const living: TerminalSession[] = [];
    let left = 1;
    const started = async (...given: Parameters<typeof create>) => {
      // The second one takes its time.
      if (left-- === 0) return new Promise<never>(() => {});
      const created = await create(...given);
      if (created.ok) living.push(created.session);
      return created;
    };
    Object.assign(tarvik.terminal, { create: started });
    void app.terminals.restoreShells(LOGIN);
    await vi.advanceTimersByTimeAsync(after);

    // Nothing of the old page goes on.
    vi.clearAllTimers();
    const bridge = tarvik as never;
    const next = newApp(bridge, living);
    next.worktrees.rows = app.worktrees.rows;
    next.terminals.start();
    await next.terminals.restoreShells(LOGIN);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(typed.sort()).toEqual([MOVED, OTHER].map((id) => `claude --resume ${id}`));
    expect(shellIds(next.sections.byRoot.get(LOGIN)!.tree)).toHaveLength(2);
  },
);

test('an agent that asked before the restart asks after it, whatever the settings of the person say', async () => {
  const { app, typed } = startAgain(MOVED);
  Object.assign(tarvik.agents, { modeOf: async () => 'default' });
  await app.terminals.restoreShells(LOGIN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed).toEqual([`claude --resume ${MOVED} --permission-mode default`]);
});

test('an agent that nobody had talked to has no conversation to go on with, and begins anew', async () => {
  const { app, typed } = startAgain('00000000-0000-4000-8000-000000000003');
  await app.terminals.restoreShells(LOGIN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed).toEqual(['claude']);
});

test('an agent that still asked what it begins with is started as it was, and takes up nobody’s conversation', async () => {
  const { app, typed } = startAgain({ starts: 'claude --model opus' });
  await app.terminals.restoreShells(LOGIN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed).toEqual(['claude --model opus']);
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
  const tabs = (root: string) => shellIds(app.sections.byRoot.get(root)!.tree);
  const met: string[][] = [];
  app.agents.visited.add(async () => {
    met.push(tabs(LOGIN));
    app.sections.activate(LOGIN);
  });
  await app.agents.revealAgentShell(id);
  expect([...met, tabs(MAIN), tabs(LOGIN)]).toEqual([[id], [], [id]]);
});

test('a conversation that goes on in another program is left to it, though it is not listed where its agent moved', async () => {
  const { app, typed, live } = startAgain(MOVED, OTHER);
  live.push(MOVED);
  Object.assign(tarvik.agents, { claudeSessions: async () => [] });
  await app.terminals.restoreShells(LOGIN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed).toEqual([`claude --resume ${OTHER}`]);
});

test('a conversation picked twice in the history goes on once', async () => {
  const { app, typed } = startAgain();
  const pick = () =>
    app.agents.resumeClaudeSession(app.worktrees.rows[1]!, { id: OTHER, title: 'Login', live: false } as never);
  await Promise.all([pick(), pick()]);
  expect(app.notice.statusMessage).toBe('Resumed "Login" in /shop-login');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed).toEqual([`claude --resume ${OTHER}`]);
});

test('a conversation that runs comes to the front when it is picked, and goes on once its agent has quit', async () => {
  const { app, typed, live } = startAgain();
  const [, login] = app.worktrees.rows;
  const pick = () => app.agents.resumeClaudeSession(login!, { id: OTHER, title: 'Login' } as never);
  const shown = () => app.panes.activeTerminalId;
  let running = true;
  const row = () => {
    const isAgent = running && typed.length > 0;
    return {
      id: 'new-1',
      awaits: isAgent ? null : 'line',
      agent: isAgent ? 'claude' : '',
      agentPid: isAgent ? 7 : null,
    };
  };
  Object.assign(tarvik.terminal, { activity: async () => [row()] });
  await pick();
  await vi.advanceTimersByTimeAsync(3_000);
  // Another tab is in front, and its record is not written yet.
  await app.terminals.newTerminal({ root: app.sections.activeRoot || LOGIN });
  await pick();
  expect([shown(), typed.length]).toEqual(['new-1', 1]);
  live.push(OTHER);
  await app.terminals.look();
  running = false;
  live.length = 0;
  await pick();
  await vi.advanceTimersByTimeAsync(3_000);
  expect(typed).toEqual([`claude --resume ${OTHER}`, `claude --resume ${OTHER}`]);
});

test('a project that wants no agent gets none, not even to go on with an earlier conversation', async () => {
  const { app, typed } = startAgain();
  Object.assign(tarvik.worktrees, { config: async () => ({ agent: '' }) });
  expect(await app.agents.openWorktreeAgent(MAIN)).toBe(false);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(typed).toEqual([]);
});

test('an agent goes on also in a worktree that is listed while the one before is resumed', async () => {
  localStorage.setItem(RESUME_KEY, JSON.stringify([MAIN, LOGIN]));
  const { app, typed } = startAgain();
  const newest: Record<string, string> = { [MAIN]: OTHER, [LOGIN]: MOVED };
  Object.assign(tarvik.agents, { claudeSessions: async (folder: string) => [{ id: newest[folder], live: false }] });
  const [main, login] = app.worktrees.rows;
  app.worktrees.rows = [main!];
  app.conversations.start();
  flushSync();
  app.worktrees.otherRows = new Map([[LOGIN, [login!]]]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed.sort()).toEqual([MOVED, OTHER].map((id) => `claude --resume ${id}`));
});

test('an agent that makes a worktree and works there is followed while nobody sees the panel', async () => {
  const row = (path: string) => ({ path, name: path, branch: null, main: path === MAIN, active: path === MAIN });
  const running = { id: 'term-1', agent: 'claude', agentPid: 7, command: 'claude' };
  const shell = { id: 'term-1', cwd: MAIN, title: 'sh' };
  const session = { id: MOVED, cwd: MAIN };
  const bridge = {
    terminal: { activity: async () => [running], screen: async () => ({ cols: 0, lines: [] }) },
    agents: { claudeSession: async () => ({ ...session }) },
    worktrees: { list: async () => [MAIN, session.cwd].map(row) },
  };
  const app = newApp(bridge, [shell]);
  app.folder.workspace = { rootPath: MAIN } as never;
  app.docks.toggle('worktrees');
  expect(app.docks.isOpen('worktrees')).toBe(false);
  await app.worktrees.refreshWorktrees();
  app.terminals.watchTerminals();
  await vi.advanceTimersByTimeAsync(4_000);
  session.cwd = LOGIN;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(app.terminals.shells[0]!.cwd).toBe(LOGIN);
  expect(app.agentMoves.moves.get('term-1')).toMatchObject({ from: MAIN, to: LOGIN });

  // Whoever stays is not asked again after a reload; when the agent quits, its shell is where it was.
  app.sections.placeInSection(MAIN, { kind: 'terminal', id: 'term-1' });
  app.agentMoves.stayWithAgent('term-1');
  app.sections.persistLayout();
  const next = newApp(bridge, [shell]);
  next.terminals.watchTerminals();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(next.terminals.shells[0]!.cwd).toBe(LOGIN);
  expect(next.agentMoves.moves.get('term-1')).toEqual({ from: MAIN, to: LOGIN, stayed: true });
  Object.assign(running, { agent: '', agentPid: null });
  await vi.advanceTimersByTimeAsync(60_000);
  expect([next.terminals.shells[0]!.cwd, next.agentMoves.moves.size]).toEqual([MAIN, 0]);

  // In the next launch another shell goes by its name.
  app.agentMoves.stayWithAgent('term-1');
  newApp(bridge);
  expect(newApp(bridge, [shell]).agentMoves.moves.size).toBe(0);
});

test('of the shells of a removed worktree those come back in which somebody has said something', async () => {
  const stray = { stray: true } as const;
  const unused = '00000000-0000-4000-8000-000000000003';
  const { app, typed } = startAgain(
    { ...stray, session: unused },
    { ...stray, session: MOVED },
    { ...stray, agent: null, session: null },
    { ...stray, agent: 'codex', session: null, message: 'Half a word' },
    // The one in front.
    { ...stray, agent: null, session: null },
  );
  await app.terminals.restoreShells(LOGIN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed).toEqual([`claude --resume ${MOVED}`]);
  expect(shellIds(app.sections.byRoot.get(LOGIN)!.tree)).toHaveLength(3);
});
