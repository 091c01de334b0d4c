import { expect, test, vi } from 'vitest';
import { newApp } from '../state/testing.ts';

const row = (path: string) => ({ path, name: path, branch: 'main', main: true, active: false });
const opened = (rootPath: string) => ({ rootPath, name: 'x', projects: [], detectionMs: 1, taskPrefix: '' });

test('an agent’s work moves in the repository that it is about, and only when the window could follow', async () => {
  const create = vi.fn(async () => ({ ok: false, error: 'Git said no.' }));
  const [outer, inner, gone, here] = ['/code/outer', '/code/outer/inner', '/code/gone', '/code/here'];
  let root = '';
  const app = newApp({
    openFolder: async (folder: string) => (folder === gone && root === here ? null : opened((root = folder))),
    terminal: { create: async () => ({ ok: false, error: 'No shell.' }) },
    worktrees: {
      create,
      config: async () => ({ agent: 'codex', root: '', setup: '' }),
      list: async () => [row(root)],
      listFor: async (projects: string[]) => projects.map((path) => [row(path)]),
    },
  });
  for (const path of [outer, inner, gone, here]) await app.moves.openFolder(path);
  await app.worktrees.refreshWorktrees();
  await app.worktrees.refreshOtherProjects();

  const shown = await app.agentRequests.move({ kind: 'open', path: gone });
  expect(shown).toEqual({ ok: false, error: 'Tarvik could not switch.' });
  const started = await app.agentRequests.move({ kind: 'open', path: outer, message: 'Go on.' });
  expect(started).toEqual({ ok: false, error: `Tarvik could not start Codex in ${outer}.` });
  const made = await app.agentRequests.move({ kind: 'new', from: inner, branch: 'fix', prompt: 'Fix it.' });
  expect(made).toEqual({ ok: false, error: 'Git said no.' });
  expect([create.mock.calls.length, app.folder.workspace?.rootPath]).toEqual([1, inner]);
});

test('an agent that starts the proxy brings up its panel', () => {
  let ask = () => {};
  const app = newApp({ agents: { onProxyRequest: (listener: () => void) => (ask = listener) } });
  app.agentRequests.answer();
  ask();
  expect(app.docks.isOpen('proxy')).toBe(true);
});
