import { beforeEach, expect, test, vi } from 'vitest';
import { newApp } from '../state/testing.ts';

beforeEach(() => localStorage.clear());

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

test('an agent is told of the worktrees of now, in folded projects too, and waits for no disk that does not answer', async () => {
  vi.useFakeTimers();
  try {
    const [folded, slow, here] = ['/code/folded', '/code/slow', '/code/here'];
    const lists = new Map([folded, slow, here].map((path) => [path, [row(path)]]));
    let disk: Promise<unknown> = Promise.resolve();
    const listFor = async ([path]: string[]) => {
      const rows = lists.get(path!);
      if (path === slow) await disk;
      return [rows];
    };
    const app = newApp({
      openFolder: async (folder: string) => opened(folder),
      terminal: { create: async () => ({ ok: false, error: 'No shell.' }) },
      worktrees: { list: async () => lists.get(here), listFor },
    });
    for (const path of lists.keys()) await app.moves.openFolder(path);
    await app.worktrees.refreshOtherProjects();
    app.worktrees.toggleProject(folded);

    // A reading goes on, and its answer will be from before.
    let wakes = (_: unknown) => {};
    disk = new Promise((resolve) => (wakes = resolve));
    void app.worktrees.refreshOtherProjects();
    lists.set(folded, [row(folded), { ...row('/code/folded-fix'), main: false }]);
    const told = app.agentRequests.worktreesNow();
    wakes(null);
    const namesIn = async (answer: typeof told) =>
      (await answer).map(({ worktrees }) => worktrees.map(({ path }) => path));
    expect(await namesIn(told)).toEqual([[folded, '/code/folded-fix'], [slow], [here]]);

    lists.set(folded, [row(folded)]);
    disk = new Promise(() => {});
    const second = app.agentRequests.worktreesNow();
    await vi.advanceTimersByTimeAsync(5_000);
    expect(await namesIn(second)).toEqual([[folded], [slow], [here]]);
  } finally {
    vi.useRealTimers();
  }
});

test('an agent that starts the proxy brings up its panel', () => {
  let ask = () => {};
  const app = newApp({ agents: { onProxyRequest: (listener: () => void) => (ask = listener) } });
  app.agentRequests.answer();
  ask();
  expect(app.docks.isOpen('proxy')).toBe(true);
});
