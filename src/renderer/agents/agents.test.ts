import { expect, test } from 'vitest';
import { allGroups } from '../panes/layout-tree.ts';
import { newApp } from '../state/testing.ts';
import { WORKTREE_ORDER_KEY } from '../workspaces/row-order.ts';

test('side by side the worktrees stand as the panel lists them', async () => {
  localStorage.setItem(WORKTREE_ORDER_KEY, JSON.stringify({ '/shop': ['/shop', '/tide', '/login'] }));
  const places = ['/login', '/shop', '/tide'];
  const openFolder = async (rootPath: string) => ({ rootPath, name: 'shop', projects: [], repository: '/shop' });
  const row = (path: string) => ({ path, name: path, branch: path, main: path === '/shop', active: path === '/shop' });
  const list = async () => places.map((path) => ({ ...row(path), summary: { changed: 0 } }));
  const app = newApp(
    { openFolder, worktrees: { list } },
    places.map((cwd) => ({ id: cwd, cwd, title: cwd })),
  );
  await app.moves.openFolder('/shop');
  await app.worktrees.refreshWorktrees();
  await app.agents.watchAllWorktrees();
  expect(allGroups(app.sections.layout).map(({ activeId }) => activeId)).toEqual(['/shop', '/tide', '/login']);
});
