import { beforeEach, expect, test, vi } from 'vitest';
import { allGroups, makeGroup, makeSplit } from '../panes/layout-tree.ts';
import { LAYOUT_KEY } from '../panes/stored-layout.ts';
import { unsentIn } from './sessions.ts';
import { Shell } from './shell.svelte.ts';
import { SHELLS_KEY } from './stored-shells.ts';
import { newApp } from '../state/testing.ts';

const ROOT = '/work/a';
const shell = (id: string) => ({ kind: 'terminal' as const, id });
const stored = (cwd: string) => ({ cwd, title: cwd, agent: null, session: null });

beforeEach(() => localStorage.clear());

/** A page over a terminal host that starts every shell except in "/gone"; `started` are their folders in order. */
function withShells() {
  const started: string[] = [];
  const killed: string[] = [];
  const written: string[][] = [];
  const write = (id: string, text: string) => written.push([id, text]);
  const create = vi.fn(async (cwd: string, title = 'sh') => {
    if (cwd === '/gone') return { ok: false, error: 'No such folder.' };
    started.push(cwd);
    return { ok: true, session: { id: `term-${started.length}`, cwd, title } };
  });
  const app = newApp({ terminal: { list: async () => [], create, write, kill: (id: string) => killed.push(id) } });
  const tabs = () => allGroups(app.sections.byRoot.get(ROOT)!.tree).map(({ items }) => items.map(({ id }) => id));
  return { app, started, killed, written, create, tabs };
}

/** What the last launch left: three panes, the third focused, with a shell in each place. */
function leaveShells() {
  const groups = [
    makeGroup([shell('a'), shell('b')], 'b'),
    makeGroup([shell('gone')]),
    makeGroup([shell('c'), shell('d')], 'd'),
  ];
  const section = { tree: makeSplit('row', groups), focusedGroupId: groups[2]!.id, at: 1 };
  localStorage.setItem(LAYOUT_KEY, JSON.stringify({ sections: { [ROOT]: section } }));
  const shells = { a: stored('/a'), b: stored('/b'), c: stored('/c'), d: stored('/d'), gone: stored('/gone') };
  localStorage.setItem(SHELLS_KEY, JSON.stringify(shells));
}

test('the shells of the last launch start again once, those in front first', async () => {
  leaveShells();
  const { app, started, tabs } = withShells();
  await Promise.all([app.terminals.restoreShells(ROOT), app.terminals.restoreShells(ROOT)]);
  expect(started.slice(0, 2).sort()).toEqual(['/b', '/d']);
  expect(started.slice(2).sort()).toEqual(['/a', '/c']);
  expect(tabs().flat().sort()).toEqual(['term-1', 'term-2', 'term-3', 'term-4']);
  expect([app.terminals.pendingShells.size, app.terminals.terminalError, tabs().length]).toEqual([0, null, 2]);
});

test('a start at which no shell can be started forgets none', async () => {
  leaveShells();
  const { app, create, started, tabs } = withShells();
  create.mockImplementation(async () => ({ ok: false, error: 'No terminal is left.' }));
  await app.terminals.restoreShells(ROOT);
  app.sections.persistLayout();
  expect([tabs().flat().length, app.terminals.noneStarts]).toEqual([5, true]);
  expect(Object.keys(JSON.parse(localStorage.getItem(SHELLS_KEY)!))).toHaveLength(5);

  create.mockImplementation(async (cwd) => {
    started.push(cwd);
    return { ok: true, session: { id: `term-${started.length}`, cwd, title: '' } };
  });
  await app.terminals.restoreShells(ROOT);
  expect([started.length, app.terminals.pendingShells.size, app.terminals.noneStarts]).toEqual([5, 0, false]);
});

test('what is typed while a shell of the last launch is on its way reaches that shell', async () => {
  leaveShells();
  const { app, started, written } = withShells();
  const tab = [...app.terminals.pendingShells].find(([, { cwd }]) => cwd === '/c')![0];
  app.terminals.earlyKeys(tab).typed = 'codex\n';
  await app.terminals.restoreShells(ROOT);
  expect(written).toEqual([[`term-${started.indexOf('/c') + 1}`, 'codex\r']]);
});

test('a tab that is closed while its shell starts leaves no shell behind', async () => {
  leaveShells();
  const { app, create, killed, tabs } = withShells();
  create.mockImplementationOnce(async (cwd) => {
    for (const id of app.terminals.pendingShells.keys())
      if (app.terminals.pendingShell(id)?.cwd === cwd) app.terminals.removeTerminal(id);
    return { ok: true, session: { id: 'late', cwd, title: '' } };
  });
  await app.terminals.restoreShells(ROOT);
  expect(killed).toEqual(['late']);
  expect(tabs().flat()).toHaveLength(3);
});

test('shells that end because the program quits are there at the next launch', async () => {
  vi.useFakeTimers();
  const { app } = withShells();
  app.sections.amend(ROOT, {});
  app.sections.activeRoot = ROOT;
  expect(await app.terminals.newTerminal({ cwd: '/gone' })).toBeNull();
  expect([app.terminals.terminalError, app.notice.statusMessage]).toEqual(['No such folder.', 'No such folder.']);
  await app.terminals.newTerminal({ cwd: '/one' });
  await app.terminals.newTerminal({ cwd: '/two' });
  expect(app.terminals.terminalError).toBeNull();
  const kept = () => Object.keys(JSON.parse(localStorage.getItem(SHELLS_KEY)!));
  expect(kept()).toEqual(['term-1', 'term-2']);

  app.terminals.removeTerminal('term-1', 'exited');
  expect(kept()).toHaveLength(2);
  vi.advanceTimersByTime(1_500);
  expect(kept()).toEqual(['term-2']);
  app.terminals.removeTerminal('term-2', 'exited');
  app.sections.quitting = true;
  vi.advanceTimersByTime(5_000);
  expect(kept()).toEqual(['term-2']);
  vi.useRealTimers();
});

test('a shell that ends before any was shown loses its tab, and one says why that nobody has ended', async () => {
  let end = (_id: string, _code: number) => {};
  const onExit = (listener: typeof end) => ((end = listener), () => {});
  let count = 1;
  const create = async (cwd: string) => ({ ok: true, session: { id: `term-${++count}`, cwd, title: 'sh' } });
  const living = [{ id: 'term-1', title: 'sh', cwd: ROOT }];
  const app = newApp({ terminal: { create, onExit, activity: async () => [] } }, living);
  app.start();
  end('term-1', 0);
  expect([app.terminals.shells, app.terminals.terminalError]).toEqual([[], null]);

  const said = [];
  for (const [keys, code] of [
    ['', 0],
    ['\x04', 0],
    ['ls', 3],
  ] as const) {
    const id = (await app.terminals.newTerminal({ root: ROOT }))!;
    if (keys) unsentIn(id).typed(keys);
    end(id, code);
    said.push(/code \d/.exec(app.terminals.terminalError ?? '')?.[0]);
  }
  expect(said).toEqual(['code 0', undefined, 'code 3']);
});

test('the first screen of a shell, and of an agent that begins in it, is no news', () => {
  vi.useFakeTimers();
  const shell = new Shell({ id: 't', title: 'sh', cwd: ROOT });
  const isNews = (after: number) => (vi.advanceTimersByTime(after), shell.prints(10));
  const runs = (agent: string) =>
    shell.read({
      id: 't',
      command: '',
      atPrompt: false,
      awaits: null,
      atWork: null,
      agent,
      agentPid: 1,
      agentReads: true,
      folder: null,
      isStranded: false,
      builds: false,
    });
  shell.begin();
  expect([isNews(100), isNews(1_500), isNews(3_000), isNews(100)]).toEqual([false, false, true, true]);
  runs('claude');
  expect([isNews(100), isNews(1_500), isNews(3_000)]).toEqual([false, false, true]);
  shell.begin();
  expect([isNews(100), shell.ranCommand(), isNews(100)]).toEqual([false, undefined, true]);
  // It goes on with its conversation after a restart, however long that takes.
  shell.resuming = { cwd: ROOT, title: 'sh', agent: 'claude', session: null };
  runs('');
  expect([isNews(5_000), isNews(20_000)]).toEqual([false, false]);
  // One that works from its first moment on has something to say.
  shell.resuming = null;
  runs('claude');
  expect(Array.from({ length: 20 }, () => isNews(1_000)).lastIndexOf(false)).toBe(13);
  vi.useRealTimers();
});
