import { beforeEach, describe, expect, test, vi } from 'vitest';
import { allGroups, type PaneItem } from './layout-tree.ts';
import { newApp } from './testing.ts';

beforeEach(() => localStorage.clear());

const file = (id: string): PaneItem => ({ kind: 'file', id });
const opened = (rootPath: string) => ({ rootPath, name: 'x', projects: [], detectionMs: 1, taskPrefix: '' });
/** The main process opens every folder below /work. */
const openFolder = async (folder: string) => (folder.startsWith('/work') ? opened(folder) : null);
const tabs = (app: ReturnType<typeof newApp>, root: string) =>
  allGroups(app.sections.get(root)!.tree).flatMap((group) => group.items.map((item) => item.id));

describe('several projects', () => {
  test('moving closes nothing, and closing the last one leads to the welcome screen', async () => {
    const app = newApp({ openFolder });
    await app.openFolder('/work/a');
    app.placeInSection('/work/a', file('/work/a/1'));
    await app.openFolder('/work/b');
    await app.openFolder('/gone');
    expect([app.activeRoot, app.statusMessage]).toEqual(['/work/b', 'That folder could not be opened.']);
    expect([tabs(app, '/work/a'), app.activeWorkspacePath]).toEqual([['/work/a/1'], '/work/b']);

    await app.closeWorkspace('/work/b');
    expect([app.workspace?.rootPath, app.openWorkspaces.length]).toEqual(['/work/a', 1]);
    await app.closeWorkspace('/work/a');
    expect([app.workspace, app.activeRoot, app.openWorkspaces]).toEqual([null, '', []]);
    expect(app.statusMessage).toBe('Closed a. It is still in your recent projects.');

    const next = newApp({ openFolder });
    await next.restoreLastWorkspace();
    expect(next.workspace).toBeNull();
  });

  test('a project with a working agent closes only after a yes', async () => {
    const app = newApp({ openFolder }, [{ id: 't', cwd: '/work/a/deep', title: 'sh' }]);
    app.terminalAgents = new Map([['t', 'claude']]);
    await app.openFolder('/work/a');
    await app.closeWorkspace('/work/a');
    expect(app.closeQuestion?.question.message).toBe('Close a?');
    app.answerCloseQuestion(false);
    expect([app.closeQuestion, app.openWorkspaces.length]).toEqual([null, 1]);
    await app.closeWorkspace('/work/a');
    app.answerCloseQuestion(true);
    await expect.poll(() => app.workspace).toBeNull();
  });

  test('of two folders opened quickly the last one asked for wins', async () => {
    const app = newApp({ openFolder });
    let saved = () => {};
    app.saveAll = vi.fn(async () => {}).mockImplementationOnce(() => new Promise((resolve) => (saved = resolve)));
    const first = app.openFolder('/work/slow');
    await expect.poll(() => app.saveAll).toHaveBeenCalled();
    await app.openFolder('/work/quick');
    saved();
    await first;
    expect([app.workspace?.rootPath, app.activeRoot]).toEqual(['/work/quick', '/work/quick']);
  });

  test('a project closed while it opens stays closed', async () => {
    let list = (_: unknown[]) => {};
    const listDirectory = () => new Promise<unknown[]>((resolve) => (list = resolve));
    const create = vi.fn(async () => ({ ok: false, error: 'No shell belongs here.' }));
    const app = newApp({ openFolder, listDirectory, terminal: { create } });
    const opening = app.openFolder('/work/a');
    await expect.poll(() => app.workspace).not.toBeNull();
    await app.closeWorkspace('/work/a');
    list([]);
    await opening;
    await app.restoring;
    expect([app.activeRoot, create.mock.calls]).toEqual(['', []]);
  });

  test('the next launch opens the folder of the last one, or else the next project that still opens', async () => {
    const before = newApp({ openFolder });
    await before.openFolder('/work/a');
    await before.openFolder('/work/b');
    const asked: string[] = [];
    const after = newApp({
      openFolder: async (folder: string) => (asked.push(folder), folder === '/work/a' ? opened(folder) : null),
    });
    const restored = after.restoreLastWorkspace();
    expect(after.reopening).toBe(true);
    await restored;
    expect([asked, after.workspace?.rootPath, after.reopening]).toEqual([['/work/b', '/work/a'], '/work/a', false]);
  });
});

describe('sections', () => {
  test('a tab in the background waits behind the one in front', () => {
    const app = newApp();
    app.placeInSection('/r', file('a'), true);
    app.placeInSection('/r', file('b'), true);
    expect([tabs(app, '/r'), allGroups(app.sections.get('/r')!.tree)[0]!.activeId]).toEqual([['a', 'b'], 'a']);
  });

  test('a tab brought to the front is found in another pane, or placed in the focused one', () => {
    const app = newApp();
    app.placeItem(null, file('a'));
    const first = app.focusedGroupId;
    app.setLayout({
      type: 'split',
      id: 's',
      direction: 'row',
      sizes: [0.5, 0.5],
      children: [app.layout, { type: 'group', id: 'other', items: [], activeId: null }],
    });
    app.focusGroup('other');
    app.activeTabId = 'b';
    expect([app.focusedGroupId, app.activeTabId]).toEqual(['other', 'b']);
    app.activeTabId = 'a';
    expect([app.focusedGroupId, app.activeTabId, app.activeTerminalId]).toEqual([first, 'a', null]);
    app.activeTabId = null;
    expect(app.activeTabId).toBeNull();
  });

  test('only what unseen shells print counts as news, until their root is on screen', () => {
    const shell = (id: string, cwd: string) => ({ id, cwd, title: 'sh' });
    const app = newApp({}, [shell('t1', '/r'), shell('t2', '/r/deep'), shell('t3', '/q')]);
    app.placeInSection('', { kind: 'terminal', id: 't3' });
    for (const id of ['t1', 't2', 't2', 't3', 'gone']) app.noteOutput(id, 5);
    expect([app.worktreeUnread({ path: '/r' }), app.worktreeUnread({ path: '/q' })]).toEqual([15, 0]);
    app.activate('/r');
    expect([app.worktreeUnread({ path: '/r' }), app.unreadBytes.size]).toEqual([0, 0]);
  });
});

describe('what is stored', () => {
  const shell = { id: 'term-1', cwd: '/r', title: 'zsh' };

  test('a shell that runs is stored with its tab, and quitting stores nothing more', () => {
    const app = newApp({}, [shell]);
    app.terminalAgents = new Map([['term-1', 'codex']]);
    app.claudeSessionIds = new Map([['term-1', 'left over']]);
    app.placeInSection('/r', { kind: 'terminal', id: 'term-1' });
    app.placeInSection('/r', { kind: 'terminal', id: 'ended' });
    app.setDockWidth('left', 300);
    app.activate('/r');
    const stored = JSON.parse(localStorage.getItem('tarvik.shells.restore')!);
    expect(stored).toEqual({ 'term-1': { cwd: '/r', title: 'zsh', agent: 'codex', session: null } });
    expect(localStorage.getItem('tarvik.layout')).not.toContain('ended');

    app.quitting = true;
    app.terminals = [];
    app.persistLayout();
    expect(localStorage.getItem('tarvik.layout')).toContain('term-1');

    const next = newApp();
    expect([next.leftWidth, ...next.pendingShells.keys()]).toEqual([300, 'restored-1']);
    next.activate('');
    expect(localStorage.getItem('tarvik.layout')).toContain('restored-1');
  });

  test('storage that refuses writes changes nothing on screen', () => {
    const app = newApp({}, [shell]);
    const refuse = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError');
    });
    app.placeInSection('/r', { kind: 'terminal', id: 'term-1' });
    app.activate('/r');
    app.setSkin('terminal');
    refuse.mockRestore();
    expect([tabs(app, '/r'), app.skin, localStorage.length]).toEqual([['term-1'], 'terminal', 0]);
    app.persistLayout();
    expect(localStorage.getItem('tarvik.shells.restore')).toContain('zsh');
  });
});
