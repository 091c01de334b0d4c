import { expect, test } from 'vitest';
import { allGroups } from '../panes/layout-tree.ts';
import { newApp } from '../state/testing.ts';
import { WORKTREE_ORDER_KEY } from '../worktrees/row-order.ts';

test('side by side the worktrees stand as the panel lists them', async () => {
  localStorage.setItem(WORKTREE_ORDER_KEY, JSON.stringify({ '/shop': ['/shop', '/tide', '/login'] }));
  const places = ['/login', '/shop', '/tide'];
  const openFolder = async (rootPath: string) => ({ rootPath, name: 'shop', projects: [], repository: '/shop' });
  const row = (path: string) => ({ path, name: path, branch: path, main: path === '/shop', active: path === '/shop' });
  const list = async () => places.map((path) => ({ ...row(path), summary: { changed: 0 } }));
  const app = newApp({ openFolder, worktrees: { list } }, [
    ...places.map((cwd) => ({ id: cwd, cwd, title: cwd })),
    { id: 'agent', cwd: '/tide', title: 'agent' },
  ]);
  // The shell that a click on the worktree brings as well.
  app.terminals.shell('agent')!.agent = 'claude';
  await app.moves.openFolder('/shop');
  await app.worktrees.refreshWorktrees();
  await app.agents.watchAllWorktrees();
  expect(allGroups(app.sections.layout).map(({ activeId }) => activeId)).toEqual(['/shop', 'agent', '/login']);
});

test('of two agents that ask in one checkout, the card shows the question that one looks at', async () => {
  const openFolder = async (rootPath: string) => ({ rootPath, name: 'shop', projects: [] });
  const app = newApp(
    { openFolder },
    ['a', 'b'].map((id) => ({ id, cwd: '/shop', title: id })),
  );
  await app.moves.openFolder('/shop');
  for (const shell of app.terminals.shells) {
    shell.agent = 'claude';
    shell.shows({ question: { body: ['Do you want to proceed?'], choices: [], selected: 0 } }, false);
  }
  for (const front of ['a', 'b', 'a']) {
    app.panes.placeItem(null, { kind: 'terminal', id: front });
    expect(app.agentScreens.agentScreenIn({ path: '/shop' })?.terminalId).toBe(front);
  }
});

test('an agent that was installed since is there for chats, too, once somebody has started it', async () => {
  const activity = async () => [{ id: 'a', agent: 'claude', agentPid: 7 }];
  const installed = async (anew = false) => (anew ? ['claude'] : []);
  const app = newApp({ terminal: { activity }, agents: { installed } }, [{ id: 'a', cwd: '/shop', title: 'a' }]);
  await app.agents.refreshInstalledAgents();
  expect(app.agents.isMissing('claude')).toBe(true);
  await app.terminals.look();
  app.terminals.surveyed.tell(false);
  await expect.poll(() => app.agents.isMissing('claude')).toBe(false);
});

test('a worktree is given an agent once, and so is the next one in its folder', async () => {
  let count = 0;
  const app = newApp({
    agents: { installed: async () => ['claude'], worktreeAgent: async () => true, claudeSessions: async () => [] },
    worktrees: { config: async () => ({ agent: 'claude' }) },
    terminal: { create: async (cwd: string) => ({ ok: true, session: { id: `${++count}`, cwd, title: '' } }) },
  });
  const begins = async (path: string, record: string) => {
    app.worktrees.rows = [{ path, record, name: 'login', prunable: false } as never];
    const isOpen = await app.agents.openWorktreeAgent(path);
    for (const { id } of app.terminals.shells) app.terminals.closeTerminal(id);
    return isOpen;
  };
  expect([
    await begins('/login', 'login 1'),
    await begins('/login', 'login 1'),
    await begins('/moved', 'login 1'),
    await begins('/login', 'login 2'),
  ]).toEqual([true, false, false, true]);
});
