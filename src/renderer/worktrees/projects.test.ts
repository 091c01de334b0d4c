import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { beginLetters } from '../keyboard/composing.ts';
import { allGroups, type PaneItem } from '../panes/layout-tree.ts';
import { writeText } from '../state/storage.ts';
import { newApp } from '../state/testing.ts';
import { unsentAt } from '../terminals/stored-shells.ts';

beforeEach(() => {
  localStorage.clear();
  // The panel looks again and again, also after the last test has ended.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
});
afterEach(() => vi.useRealTimers());

const file = (id: string): PaneItem => ({ kind: 'file', id });
const opened = (rootPath: string) => ({ rootPath, name: 'x', projects: [], detectionMs: 1, taskPrefix: '' });
/** The main process opens every folder below /code. */
const openFolder = async (folder: string) => (folder.startsWith('/code') ? opened(folder) : null);
const tabs = (app: ReturnType<typeof newApp>, root: string) =>
  allGroups(app.sections.byRoot.get(root)!.tree).flatMap((group) => group.items.map((item) => item.id));

describe('several projects', () => {
  test('moving closes nothing, and closing the last one leads to the welcome screen', async () => {
    const app = newApp({ openFolder });
    await app.moves.openFolder('/code/a');
    app.sections.placeInSection('/code/a', file('/code/a/1'));
    await app.moves.openFolder('/code/b');
    await app.moves.openFolder('/gone');
    expect([app.sections.activeRoot, app.notice.statusMessage]).toEqual([
      '/code/b',
      'That folder could not be opened.',
    ]);
    expect([tabs(app, '/code/a'), app.worktrees.activeProject]).toEqual([['/code/a/1'], '/code/b']);

    await app.projects.closeProject('/code/b');
    expect([app.folder.workspace?.rootPath, app.worktrees.openProjects.length]).toEqual(['/code/a', 1]);
    await app.projects.closeProject('/code/a');
    expect([app.folder.workspace, app.sections.activeRoot, app.worktrees.openProjects]).toEqual([null, '', []]);
    expect(app.notice.statusMessage).toBe('Closed a. It is still in your recent projects.');

    const next = newApp({ openFolder });
    await next.moves.restoreLast();
    expect(next.folder.workspace).toBeNull();
  });

  test.each(['/code/shop/app', '/code/login'])('%s, opened by itself, is closed with its repository', async (root) => {
    const rows = ['/code/shop', '/code/login'].map((path, at) => ({ path, name: path, branch: null, main: at === 0 }));
    const repositoryOf = (folder: string) => (folder === '/code/other' ? {} : { repository: '/code/shop' });
    const app = newApp({
      openFolder: async (folder: string) => ({ ...opened(folder), ...repositoryOf(folder) }),
      // A large repository takes its time; nobody waits for it before they close the project.
      git: { status: () => new Promise(() => {}) },
      worktrees: {
        list: () => new Promise(() => {}),
        listFor: async ([path]: string[]) => [path === '/code/other' ? [] : rows],
      },
      github: { branchPulls: async () => ({ error: 'offline' }) },
    });
    await app.moves.openFolder('/code/shop');
    await app.moves.openFolder('/code/other');
    await app.worktrees.refreshOtherProjects();
    await app.moves.openFolder(root);
    const [shop] = app.worktrees.projectRows;
    expect([shop!.current, shop!.rows.find((row) => row.active)?.path]).toEqual([true, root.replace(/.app$/, '')]);
    await app.projects.closeProject('/code/shop');
    expect(app.folder.workspace?.rootPath).toBe('/code/other');
  });

  test('the project that one has just come to has its checkouts, though it was read with the others meanwhile', async () => {
    const rows = [{ path: '/code/shop', name: 'main', branch: null, main: true }];
    const answers: ((rows: unknown) => void)[] = [];
    const app = newApp({
      openFolder: async (folder: string) => ({ ...opened(folder), repository: folder }),
      worktrees: { list: () => new Promise((resolve) => answers.push(resolve)), listFor: async () => [rows] },
      github: { branchPulls: async () => ({ error: 'offline' }) },
    });
    await app.moves.openFolder('/code/shop');
    await app.worktrees.refreshOtherProjects();
    answers[0]!(rows);
    await vi.waitFor(() => expect(app.worktrees.rows.map(({ path }) => path)).toEqual(['/code/shop']));
  });

  test('what runs in a checkout is told on its row alone, wherever the window stands', async () => {
    const rows = ['', 'project:b:', 'worktree:c:', 'worktree:d:'].map((taskPrefix, at) => ({
      path: `/code/${at}`,
      taskPrefix,
      main: at < 2,
    }));
    const app = newApp({
      openFolder: async (folder: string) => ({ ...opened(folder), repository: folder }),
      worktrees: { list: async () => rows, listFor: async () => [rows] },
    });
    app.tasks.runningTaskIds = ['start', 'project:b:tarvik:run', 'worktree:c:tarvik:run'];
    for (const folder of ['/code/0', '/code/1']) {
      await app.moves.openFolder(folder);
      expect(rows.map((row) => app.overview.programsIn(row as never))).toEqual([['start'], ['run'], ['run'], []]);
    }
  });

  test('a diff left open in two checkouts comes back in both', async () => {
    const diff = async (path: string) => ({ path, languageId: 'plaintext', original: '', modified: '' });
    const app = newApp({ openFolder, git: { diff, status: async () => null } });
    const roots = ['/code/a', '/code/b'];
    for (const root of roots) app.sections.placeInSection(root, file('diff:work:x'));
    for (const root of roots) {
      await app.moves.openFolder(root);
      await expect.poll(() => app.documents.documentOf('diff:work:x')?.root).toBe(root);
    }
  });

  test('a plain folder that somebody makes a repository of shows its checkouts', async () => {
    vi.useFakeTimers();
    try {
      const rows = vi.fn(async (): Promise<object[]> => []);
      const app = newApp({
        openFolder,
        git: { status: async () => ({ isRepository: false }) },
        worktrees: { list: rows },
      });
      await app.moves.openFolder('/code/a');
      await vi.advanceTimersByTimeAsync(10);
      rows.mockResolvedValue([{ path: '/code/a', name: 'main', branch: 'main', main: true, active: true }]);
      await vi.advanceTimersByTimeAsync(3_000);
      expect(app.worktrees.rows.map(({ name }) => name)).toEqual(['main']);
    } finally {
      vi.useRealTimers();
    }
  });

  test('a repository that is cloned into a plain folder is offered there', async () => {
    const found: object[] = [];
    const answers = {
      openFolder,
      git: { status: async () => ({ isRepository: false }) },
      worktrees: { findRepositories: async () => [...found] },
    };
    const app = newApp(answers, [{ id: 't', title: '', cwd: '/code/a' }]);
    await app.moves.openFolder('/code/a');
    app.sections.placeInSection('/code/a', { kind: 'terminal', id: 't' });
    const offered = () => app.worktrees.projectRows[0]!.suggestion?.length ?? 0;
    await expect.poll(() => app.worktrees.foundRepositories.has('/code/a')).toBe(true);
    found.push({ repository: '/code/a/shop', checkouts: 1 });
    app.folder.changed.tell({ paths: ['/code/a/shop/README.md'], bulk: false, count: 1 });
    await expect.poll(offered).toBe(1);
    // The folder leaves the list, and its shell comes along.
    await app.projects.openRepositoriesIn('/code/a');
    expect([app.folder.workspace?.rootPath, tabs(app, '/code/a')]).toEqual(['/code/a/shop', []]);
    expect(tabs(app, '/code/a/shop')).toContain('t');
  });

  test('an agent in a folder without checkouts is seen from elsewhere when it asks, and met in that folder', async () => {
    const app = newApp({ openFolder }, [{ id: 't', title: '', cwd: '/code/notes' }]);
    for (const folder of ['/code/notes', '/code/a']) await app.moves.openFolder(folder);
    const shell = app.terminals.shell('t')!;
    shell.agent = 'codex';
    expect(app.overview.asks).toBe(false);
    shell.shows({ question: { body: ['Go on?'], choices: [], selected: 0 } }, false);
    const notes = app.worktrees.projectRows.find(({ entry }) => entry.path === '/code/notes')!;
    expect([app.overview.asks, app.overview.agentStatusIn(notes.entry)?.label]).toEqual([true, 'asks you']);
    await app.agents.revealAgentShell('t');
    expect([app.folder.workspace?.rootPath, tabs(app, '/code/notes')]).toEqual(['/code/notes', ['t']]);
  });

  test('a row leads to its agent, which may stand in the panes of another one', async () => {
    const rows = ['a', 'a-login'].map((name, at) => ({ path: `/code/${name}`, name, branch: name, main: at === 0 }));
    const create = vi.fn(async (_folder: string) => ({ ok: false, error: 'No shell here.' }));
    const app = newApp(
      {
        openFolder: async (folder: string) => ({ ...opened(folder), repository: '/code/a' }),
        worktrees: { list: async () => rows.map((row) => ({ ...row, active: row.path === app.sections.activeRoot })) },
        terminal: { create, activity: async () => [{ id: 't', agent: 'claude', folder: '/code/a-login' }] },
      },
      [{ id: 't', title: 'sh', cwd: '/code/a-login' }],
    );
    app.sections.byRoot = new Map();
    app.sections.placeInSection('/code/a', { kind: 'terminal', id: 't' });
    await app.moves.openFolder('/code/a');
    await app.worktrees.refreshWorktrees();
    await app.terminals.look();
    const [project] = app.worktrees.projectRows;
    const go = (at: number) => app.moves.openProject(project!.entry, project!.rows[at]!);
    await go(1);
    expect(tabs(app, '/code/a-login')).toEqual(['t']);
    // Also where something else is open.
    await go(0);
    app.sections.removeEverywhere('t');
    app.sections.placeInSection('/code/a', { kind: 'terminal', id: 't' });
    app.sections.placeInSection('/code/a-login', file('diff:work:x'));
    await go(1);
    expect(tabs(app, '/code/a-login')).toContain('t');
    expect(create.mock.calls.map(([folder]) => folder)).not.toContain('/code/a-login');
  });

  test('a repository inside the folder of another one keeps its own checkouts', async () => {
    const row = (path: string) => ({ path, name: 'main', branch: 'main', main: true, active: true });
    let here = '';
    const app = newApp({
      openFolder: async (folder: string) => ({ ...opened((here = folder)), repository: folder }),
      git: { status: async () => ({ isRepository: true, staged: [], unstaged: [], conflicted: [] }) },
      worktrees: {
        list: async () => [row(here)],
        listFor: async (folders: string[]) => folders.map((one) => [row(one)]),
      },
      github: { branchPulls: async () => ({ error: 'offline' }) },
    });
    for (const folder of ['/code/outer/inner', '/code/outer', '/code/outer/late']) {
      await app.moves.openFolder(folder);
      await app.worktrees.refreshWorktrees();
      expect(app.worktrees.activeProject).toBe(folder);
    }
    await app.worktrees.refreshOtherProjects();
    const shown = app.worktrees.projectRows.map(({ live, rows }) => [live, ...rows.map(({ path }) => path)]);
    expect(shown).toEqual([
      [false, '/code/outer/inner'],
      [false, '/code/outer'],
      [true, '/code/outer/late'],
    ]);
  });

  test('a project opened by a worktree that somebody removes later goes on as its repository', async () => {
    const gone = new Set<string>();
    const main = { path: '/code/a', name: 'main', branch: 'main', main: true };
    const app = newApp({
      openFolder: async (folder: string) => ({
        ...opened(folder),
        ...(folder !== '/code/b' && { repository: '/code/a' }),
      }),
      fileStamps: async (paths: string[]) => paths.map((path) => ({ path, exists: !gone.has(path) })),
      // One that cannot be read for a moment has not gone.
      worktrees: { listFor: async (folders: string[]) => folders.map((path) => (path === '/code/a' ? [main] : [])) },
      github: { branchPulls: async () => ({ error: 'offline' }) },
    });
    await app.moves.openFolder('/code/a-login');
    await app.moves.openFolder('/code/b');
    const shown = async () => {
      await app.worktrees.refreshOtherProjects();
      return app.worktrees.projectRows.map(({ entry, rows }) => [entry.path, rows.length]);
    };
    expect(await shown()).toEqual([
      ['/code/a-login', 0],
      ['/code/b', 0],
    ]);
    gone.add('/code/a-login');
    await expect.poll(shown).toEqual([
      ['/code/a', 1],
      ['/code/b', 0],
    ]);
  });

  test('what was typed in a worktree that somebody has removed comes along to the repository', async () => {
    const gone = '/code/a-login';
    const app = newApp({
      openFolder: async (folder: string) => ({ ...opened(folder), repository: '/code/a' }),
      fileStamps: async ([path]: string[]) => [{ path, exists: path !== gone }],
      worktrees: { list: async () => [{ path: '/code/a', name: 'main', branch: 'main', main: true, active: false }] },
    });
    const [typed, saved] = [`${gone}/typed`, `${gone}/saved`];
    for (const id of [typed, saved]) app.sections.placeInSection(gone, file(id));
    app.documents.tabs = [typed, saved].map(
      (path) => ({ id: path, path, kind: 'file', content: 'text', baseline: '', dirty: path === typed }) as never,
    );
    // Whoever writes in a chat goes on with that.
    app.panes.showChat('chat');
    const moves: boolean[] = [];
    app.folder.moved.add(({ sameRepository }) => moves.push(sameRepository));
    await app.moves.openFolder(gone);
    await expect.poll(() => tabs(app, '/code/a')).toEqual([typed]);
    expect(moves).toEqual([false, true]);
    expect(app.panes.activeChatId).toBe('chat');
    expect([app.folder.workspace?.rootPath, tabs(app, gone)]).toEqual(['/code/a', [saved]]);
    expect(app.notice.statusMessage).toBe('a-login was moved or deleted. You are in a now.');
    // A busy git tells of it only now, and somebody types on in that text.
    app.sections.placeInSection('/code/a', file('/code/a/other'), true);
    app.worktrees.displaced.tell({ record: 'login', from: gone, to: '/code/a', isGone: true });
    expect(app.sections.focusedGroup?.activeId).toBe(typed);
  });

  test('the window goes with its worktree when somebody moves it', async () => {
    const main = { path: '/code/a', name: 'main', branch: 'main', main: true };
    let place = '/code/a-login';
    const rows = () => [main, { path: place, name: 'login', branch: 'login', main: false, record: 'login 1' }];
    const answers = {
      openFolder: async (folder: string) => ({ ...opened(folder), repository: '/code/a' }),
      fileStamps: async (paths: string[]) => paths.map((path) => ({ path, exists: ['/code/a', place].includes(path) })),
      worktrees: {
        // git cannot be asked in a folder that is gone.
        list: async () => (app.folder.workspace?.rootPath === place ? rows() : []),
        listFor: async (folders: string[]) => folders.map((path) => (path === '/code/a' ? rows() : [])),
      },
      terminal: { activity: async () => [{ id: 'agent', folder: place, agent: 'claude' }] },
      git: { conflict: async () => ({ merged: 'one', conflictKind: 'both modified' }) },
      github: { branchPulls: async () => ({ error: 'offline' }) },
    };
    const app = newApp(answers, [{ id: 'agent', cwd: place, title: 'login Claude Code' }]);
    await app.moves.openFolder(place);
    await expect.poll(() => app.worktrees.rows.length).toBe(2);
    await app.terminals.look();
    expect(app.terminals.terminalLabel('agent')).toBe('login');
    await app.diffs.openMerge('notes');
    app.diffs.editMerge('merge:notes', 'half');
    const typed = () => app.documents.documentOf('merge:notes')?.content;
    // Whoever types there goes on typing while the window is on its way.
    const onTheWay: unknown[] = [];
    app.worktrees.settled.add(() => onTheWay.push(typed()));
    place = '/code/a-signin';
    await app.worktrees.refreshWorktrees();
    await expect.poll(() => app.notice.statusMessage).toBe('a-login was moved. You are in /code/a-signin now.');
    expect(app.folder.workspace?.rootPath).toBe(place);
    expect([...onTheWay, typed()]).toEqual(['half', 'half']);
    // Its agent is still called by its branch, and not by the folder that it was in.
    expect(app.terminals.terminalLabel('agent')).toBe('login');
  });

  test('the window goes with a project whose folder somebody renames', async () => {
    let place = '/code/a';
    const answers = {
      openFolder: async (folder: string) => ({ ...opened(folder), repository: folder }),
      fileStamps: async (paths: string[]) => paths.map((path) => ({ path, exists: path === place })),
      worktrees: {
        list: async () => (app.folder.workspace?.rootPath === place ? [{ path: place, name: 'main', main: true }] : []),
        renamed: async (folder: string) => (folder === place ? null : [folder, place]),
      },
      github: { branchPulls: async () => ({ error: 'offline' }) },
    };
    const app = newApp(answers);
    app.sections.placeInSection('/code/a', file('/code/a/typed'));
    const typed = { kind: 'file', content: 'text', baseline: '', dirty: true };
    app.documents.tabs = [{ ...typed, id: '/code/a/typed', path: '/code/a/typed' } as never];
    await app.moves.openFolder('/code/a');
    // It may have been opened by the new name before.
    app.worktrees.setOpenProjects([
      ...app.worktrees.openProjects,
      { ...app.worktrees.openProjects[0]!, path: '/code/b' },
    ]);
    app.newWorktrees.formOpen = true;
    place = '/code/b';
    await app.worktrees.refreshWorktrees();
    await expect.poll(() => app.notice.statusMessage).toBe('a was moved. You are in /code/b now.');
    expect(app.newWorktrees.formOpen).toBe(true);
    expect([app.folder.workspace?.rootPath, tabs(app, '/code/b')]).toEqual(['/code/b', ['/code/b/typed']]);
    expect(app.documents.documentOf('/code/b/typed')?.content).toBe('text');
    expect(app.worktrees.openProjects.map(({ path, repository }) => [path, repository])).toEqual([
      ['/code/b', '/code/b'],
    ]);
  });

  test('an agent is called by the branch that its checkout was switched to, while nobody sees the list', async () => {
    const status = { isRepository: true, branch: 'first', staged: [], unstaged: [], conflicted: [] };
    const row = { path: '/code/a', name: 'a', branch: 'first', main: true, active: true };
    const app = newApp(
      {
        openFolder: async (folder: string) => ({ ...opened(folder), repository: folder }),
        worktrees: { list: async () => [row] },
        github: { branchPulls: async () => ({ error: 'offline' }) },
        git: { status: async () => ({ ...status }) },
        terminal: { activity: async () => [{ id: 'agent', folder: '/code/a', agent: 'claude' }] },
      },
      [{ id: 'agent', cwd: '/code/a', title: 'first' }],
    );
    await app.moves.openFolder('/code/a');
    await app.terminals.look();
    await expect.poll(() => app.terminals.terminalLabel('agent')).toBe('first');
    status.branch = 'second';
    await app.git.here.refresh();
    expect(app.terminals.terminalLabel('agent')).toBe('second');
  });

  test('a worktree that was out of sight has its shells back, and nobody is told that it is gone', async () => {
    const main = { path: '/code/a', name: 'main', branch: 'main', main: true };
    let rows: object[] = [];
    const list = async (big: string, login: string, prunable = false) => {
      const linked = Object.entries({ big, login }).map(([name, path]) => {
        return { path, name, branch: name, main: false, record: `${name} 1`, prunable: prunable && name === 'login' };
      });
      rows = [main, ...linked];
      await app.worktrees.refreshWorktrees();
    };
    const living = ['agent', 'server'].map((id) => ({ id, cwd: '/code/big/login', title: id }));
    const answers = {
      openFolder: async (folder: string) => ({ ...opened(folder), repository: '/code/a' }),
      fileStamps: async (paths: string[]) => paths.map((path) => ({ path, exists: true })),
      worktrees: { list: async () => rows },
      github: { branchPulls: async () => ({ error: 'offline' }) },
    };
    const app = newApp(answers, living);
    app.terminals.shell('agent')!.agent = 'claude';
    for (const { id } of living) app.sections.placeInSection('/code/big/login', { kind: 'terminal', id });
    await app.moves.openFolder('/code/a');
    // What comes to stand in front there stays.
    app.sections.placeInSection('/code/a', file('/code/a/1'));
    await list('/code/big', '/code/big/login');

    for (const [big, login] of [
      ['/code/big', '/code/big/login'],
      // The one that it lay in was moved, and git was told of it only afterwards.
      ['/code/huge', '/code/login'],
    ] as const) {
      await list(big, '/code/big/login', true);
      expect(tabs(app, '/code/a')).toEqual(expect.arrayContaining(['agent', 'server']));
      expect(app.agentMoves.asked).not.toBeNull();
      await list(big, login);
      expect(tabs(app, login)).toEqual(['agent', 'server']);
      expect(app.terminals.shells.map(({ cwd }) => cwd)).toEqual([login, login]);
      expect(app.agentMoves.asked).toBeNull();
    }
  });

  test('a project with a working agent closes only after a yes', async () => {
    // The one begun in the project works elsewhere by now, and the other way round.
    const places: Record<string, string> = { left: '/code/b', came: '/code/a/deep' };
    const activity = async () =>
      Object.entries(places).map(([id, folder]) => ({ id, folder, agent: id === 'left' ? 'codex' : 'claude' }));
    const killed: string[] = [];
    const terminal = { activity, kill: (id: string) => killed.push(id) };
    const app = newApp({ openFolder, terminal }, [
      { id: 'left', cwd: '/code/a', title: 'sh' },
      { id: 'came', cwd: '/code/b', title: 'sh' },
    ]);
    await app.moves.openFolder('/code/b');
    await app.moves.openFolder('/code/a');
    await app.projects.closeProject('/code/a');
    expect(app.notice.closeQuestion?.question.message).toBe('Close a?');
    expect(app.notice.closeQuestion?.agents).toEqual(['claude']);
    app.notice.answerCloseQuestion(false);
    expect([app.notice.closeQuestion, app.worktrees.openProjects.length, killed]).toEqual([null, 2, []]);
    await app.projects.closeProject('/code/a');
    // Another agent comes while the question stands open: it was not asked about.
    places.left = '/code/a';
    app.notice.answerCloseQuestion(true);
    await expect.poll(() => app.notice.closeQuestion?.agents).toEqual(['codex', 'claude']);
    places.left = '/code/b';
    app.notice.answerCloseQuestion(true);
    await expect.poll(() => killed).toEqual(['came']);
    expect(app.folder.workspace?.rootPath).toBe('/code/b');
  });

  test('so does one in which a task runs, and the others’ tasks are none of its business', async () => {
    const atWork = vi.fn(async (closed: string[]) =>
      closed.includes('/code/a') ? [{ id: 'up', name: 'upload' }] : [],
    );
    const endTasks = vi.fn();
    const app = newApp({ openFolder, atWork, endTasks });
    for (const folder of ['/code/a', '/code/b', '/code/c']) await app.moves.openFolder(folder);
    await app.projects.closeProject('/code/b');
    expect([app.notice.closeQuestion, endTasks.mock.calls.length]).toEqual([null, 1]);
    await app.projects.closeProject('/code/a');
    expect(app.notice.closeQuestion?.question.detail).toMatch(/^upload is still running in it/);
    expect(endTasks).toHaveBeenCalledOnce();
    app.notice.answerCloseQuestion(true);
    await expect.poll(() => endTasks.mock.calls.length).toBe(2);
  });

  test('of too many projects the oldest goes in which nothing runs, and none while all are busy', async () => {
    const folders = Array.from({ length: 18 }, (_, at) => `/code/${at}`);
    const shells = folders.map((cwd) => ({ id: cwd, cwd, title: 'sh' }));
    const idle = new Set(['/code/2', '/code/3', '/code/5']);
    // What was started with "Run" has no shell.
    const atWork = async ([closed]: string[]) => (closed === '/code/2' ? [{ id: 'serve', name: 'serve' }] : []);
    const activity = async () =>
      folders.map((id) => ({ id, atWork: idle.has(id) ? null : 'node', agent: '', folder: id }));
    const app = newApp({ openFolder, atWork, terminal: { activity } }, shells);
    const open = () => app.worktrees.openProjects.map(({ path }) => path);
    for (const folder of folders.slice(0, 17)) await app.moves.openFolder(folder);
    await expect.poll(open).toEqual(folders.slice(0, 17).filter((path) => path !== '/code/3'));
    idle.clear();
    await app.moves.openFolder('/code/17');
    await new Promise((resolve) => setTimeout(resolve, 20));
    expect(open()).toHaveLength(17);
  });

  test('of two folders opened quickly the last one asked for wins', async () => {
    const app = newApp({ openFolder });
    let saved = () => {};
    app.saving.saveAll = vi
      .fn(async () => {})
      .mockImplementationOnce(() => new Promise((resolve) => (saved = resolve)));
    const first = app.moves.openFolder('/code/slow');
    await expect.poll(() => app.saving.saveAll).toHaveBeenCalled();
    await app.moves.openFolder('/code/quick');
    saved();
    await first;
    expect([app.folder.workspace?.rootPath, app.sections.activeRoot]).toEqual(['/code/quick', '/code/quick']);
  });

  test('a folder that is left again while it is listed is no failure', async () => {
    let refuse = (_: Error) => {};
    const app = newApp({
      openFolder: (folder: string) => (folder === '/code/b' ? new Promise(() => {}) : openFolder(folder)),
      listDirectory: () => new Promise((_, reject) => (refuse = reject)),
    });
    const first = app.moves.goTo('/code/a');
    await vi.waitFor(() => expect(app.folder.workspace?.rootPath).toBe('/code/a'));
    void app.moves.goTo('/code/b');
    refuse(new Error('That path is outside the open workspace.'));
    await first;
    expect(app.notice.statusMessage).toBe('');
  });

  test('the shell of a worktree stays there when the developer has gone on before it came', async () => {
    const starting: (() => void)[] = [];
    const create = (cwd: string, title: string) =>
      new Promise((resolve) => starting.push(() => resolve({ ok: true, session: { id: `in ${cwd}`, cwd, title } })));
    const app = newApp({
      openFolder,
      terminal: { create },
      worktrees: { list: async () => [] },
      agents: { worktreeAgent: async () => false },
    });
    await app.moves.openFolder('/code/a');
    await expect.poll(() => starting.length).toBe(1);
    starting[0]!();
    const row = { path: '/code/b', name: 'b', branch: 'b', main: false, active: false, terminals: 0 };
    const visit = app.moves.openProject({ path: '/code/shop' } as never, row as never);
    await expect.poll(() => starting.length).toBe(2);
    await app.moves.openFolder('/code/a');
    starting[1]!();
    await visit;
    await expect.poll(() => tabs(app, '/code/b')).toEqual(['in /code/b']);
    expect([app.sections.activeRoot, tabs(app, '/code/a'), starting.length]).toEqual(['/code/a', ['in /code/a'], 2]);
  });

  test('a word that an input method has begun is ended before the folder, and before its shell, takes the keyboard', async () => {
    const there: unknown[] = [];
    const writeWord = (look: () => unknown) => {
      const end = beginLetters();
      setTimeout(() => (there.push(look()), end()), 30);
    };
    const create = async (cwd: string, title: string) => {
      writeWord(() => tabs(app, '/code/a'));
      return { ok: true, session: { id: 't', cwd, title } };
    };
    const app = newApp({ openFolder, terminal: { create }, worktrees: { list: async () => [] } });
    writeWord(() => app.folder.workspace);
    await app.moves.openFolder('/code/a');
    await expect.poll(() => tabs(app, '/code/a')).toEqual(['t']);
    expect(there).toEqual([null, []]);
  });

  test('a project closed while it opens stays closed', async () => {
    let list = (_: unknown[]) => {};
    const listDirectory = () => new Promise<unknown[]>((resolve) => (list = resolve));
    const create = vi.fn(async () => ({ ok: false, error: 'No shell belongs here.' }));
    const app = newApp({ openFolder, listDirectory, terminal: { create } });
    const opening = app.moves.openFolder('/code/a');
    await expect.poll(() => app.folder.workspace).not.toBeNull();
    await app.projects.closeProject('/code/a');
    list([]);
    await opening;
    await app.moves.restored;
    expect([app.sections.activeRoot, create.mock.calls]).toEqual(['', []]);
  });

  test('the next launch opens the folder of the last one, or else the next project that still opens', async () => {
    const before = newApp({ openFolder });
    await before.moves.openFolder('/code/a');
    await before.moves.openFolder('/code/b');
    const asked: string[] = [];
    const after = newApp({
      openFolder: async (folder: string) => (asked.push(folder), folder === '/code/a' ? opened(folder) : null),
    });
    const restored = after.moves.restoreLast();
    expect(after.moves.reopening).toBe(true);
    await restored;
    expect([asked, after.folder.workspace?.rootPath, after.moves.reopening]).toEqual([
      ['/code/b', '/code/a'],
      '/code/a',
      false,
    ]);
  });
});

test.each([true, false])('checkouts stay where somebody has put them, main one: %s', (main) => {
  const rows = ['a', 'b', 'c'].map((name) => ({ path: `/code/${name}`, name, main: main && name === 'a' }));
  const order = (app: ReturnType<typeof newApp>) => app.worktrees.projectRows[0]!.rows.map(({ name }) => name).join('');
  const begin = () => {
    const app = newApp();
    app.worktrees.setOpenProjects([
      { path: '/code/b', repository: main ? '/code/a' : '/code/.bare', collapsed: false, offerRepositories: false },
    ]);
    app.worktrees.otherRows = new Map([['/code/b', rows as typeof app.worktrees.rows]]);
    return app;
  };
  const app = begin();
  const [group] = app.worktrees.projectRows;
  app.arrangement.moveBlock(app.worktrees.blocksOf(group!), group!.entry.repository, 2, 0);
  expect([order(app), order(begin())]).toEqual(main ? ['acb', 'acb'] : ['cab', 'cab']);
});

describe('sections', () => {
  test('a tab in the background waits behind the one in front', () => {
    const app = newApp();
    app.sections.placeInSection('/r', file('a'), true);
    app.sections.placeInSection('/r', file('b'), true);
    expect([tabs(app, '/r'), allGroups(app.sections.byRoot.get('/r')!.tree)[0]!.activeId]).toEqual([['a', 'b'], 'a']);
  });

  test('a tab brought to the front is found in another pane, or placed in the focused one', () => {
    const app = newApp();
    app.panes.placeItem(null, file('a'));
    const first = app.sections.focusedGroupId;
    app.sections.setLayout({
      type: 'split',
      id: 's',
      direction: 'row',
      sizes: [0.5, 0.5],
      children: [app.sections.layout, { type: 'group', id: 'other', items: [], activeId: null }],
    });
    app.sections.focusGroup('other');
    app.panes.activeTabId = 'b';
    expect([app.sections.focusedGroupId, app.panes.activeTabId]).toEqual(['other', 'b']);
    app.panes.activeTabId = 'a';
    expect([app.sections.focusedGroupId, app.panes.activeTabId, app.panes.activeTerminalId]).toEqual([
      first,
      'a',
      null,
    ]);
    app.panes.activeTabId = null;
    expect(app.panes.activeTabId).toBeNull();
  });

  test('only what unseen shells print counts as news, until their root is on screen', () => {
    const shell = (id: string, cwd: string) => ({ id, cwd, title: 'sh' });
    const app = newApp({}, [shell('t1', '/r'), shell('t2', '/r/deep'), shell('t3', '/q')]);
    app.sections.placeInSection('', { kind: 'terminal', id: 't3' });
    for (const id of ['t1', 't2', 't2', 't3', 'gone']) app.terminals.noteOutput(id, 5);
    expect([app.terminals.worktreeUnread({ path: '/r' }), app.terminals.worktreeUnread({ path: '/q' })]).toEqual([
      15, 0,
    ]);
    app.sections.activate('/r');
    expect(app.terminals.worktreeUnread({ path: '/r' })).toBe(0);
  });
});

describe('what is stored', () => {
  const shell = { id: 'term-1', cwd: '/r', title: 'zsh' };

  test('a shell that runs is stored with its tab, and quitting stores nothing more', () => {
    const app = newApp({}, [shell]);
    app.terminals.shell('term-1')!.agent = 'codex';
    app.sections.placeInSection('/r', { kind: 'terminal', id: 'term-1' });
    app.sections.placeInSection('/r', { kind: 'terminal', id: 'ended' });
    app.docks.setDockWidth('left', 300);
    app.sections.activate('/r');
    const stored = JSON.parse(localStorage.getItem('tarvik.shells.restore')!);
    const key = expect.any(String);
    expect(stored).toEqual({ 'term-1': { cwd: '/r', title: 'zsh', agent: 'codex', session: null, key } });
    expect(localStorage.getItem('tarvik.layout')).not.toContain('ended');

    app.sections.quitting = true;
    app.terminals.shells = [];
    app.sections.persistLayout();
    expect(localStorage.getItem('tarvik.layout')).toContain('term-1');

    // The browser may have no room for what was written to its agent since.
    writeText(unsentAt(stored['term-1'].key), 'half a message');
    const next = newApp();
    expect([next.sections.leftWidth, ...next.terminals.pendingShells.keys()]).toEqual([300, 'restored-1']);
    expect(next.terminals.pendingShell('restored-1')!.message).toBe('half a message');
    next.sections.activate('');
    expect(localStorage.getItem('tarvik.layout')).toContain('restored-1');
  });

  test('storage that refuses writes changes nothing on screen', () => {
    const app = newApp({}, [shell]);
    const refuse = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError');
    });
    app.sections.placeInSection('/r', { kind: 'terminal', id: 'term-1' });
    app.sections.activate('/r');
    app.settings.setSkin('terminal');
    refuse.mockRestore();
    expect([tabs(app, '/r'), app.settings.skin, localStorage.length]).toEqual([['term-1'], 'terminal', 0]);
    app.sections.persistLayout();
    expect(localStorage.getItem('tarvik.shells.restore')).toContain('zsh');
  });
});
