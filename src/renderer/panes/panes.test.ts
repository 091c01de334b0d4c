import { flushSync } from 'svelte';
import { beforeEach, expect, test } from 'vitest';
import type { AppState } from '../state/app-state.svelte.ts';
import { makeGroup, makeSplit, type PaneItem } from './layout-tree.ts';
import { newApp } from '../state/testing.ts';
import { Shell } from '../terminals/shell.svelte.ts';

let app: AppState;
let killed: string[];
let starts: boolean;
/** By shell: the program that would be lost with it. */
let runs: Record<string, string>;

/** Tabs in short: "a" is a document, "$1" a shell, "a!" is pinned. */
const item = (name: string): PaneItem => {
  const id = name.replace('!', '');
  return { kind: id.startsWith('$') ? 'terminal' : 'file', id, ...(name.endsWith('!') && { pinned: true as const }) };
};
const pane = (id: string, ...names: string[]) => makeGroup(names.map(item), undefined, id);
const short = () =>
  app.sections.paneGroups
    .map(({ items, activeId }) =>
      items.map(({ id, pinned }) => `${id === activeId ? '>' : ''}${id}${pinned ? '!' : ''}`).join(' '),
    )
    .join(' | ');

function show(...groups: ReturnType<typeof pane>[]) {
  const shells = groups.flatMap(({ items }) => items.filter(({ kind }) => kind === 'terminal'));
  app.terminals.shells = shells.map(({ id }) => new Shell({ id, title: id, cwd: '/' }));
  app.sections.setLayout(groups.length > 1 ? makeSplit('row', groups) : groups[0]!);
  app.sections.focusedGroupId = groups[0]!.id;
}

beforeEach(() => {
  localStorage.clear();
  killed = [];
  starts = true;
  runs = {};
  let count = 0;
  app = newApp({
    terminal: {
      list: async () => [],
      kill: (id: string) => killed.push(id),
      activity: async () =>
        Object.entries(runs).map(([id, atWork]) => ({ id, atWork, agent: atWork === 'claude' ? atWork : '' })),
      create: async () =>
        starts
          ? { ok: true, session: { id: `$new${++count}`, title: 'x', cwd: '/' } }
          : { ok: false, error: 'No shell.' },
    },
  });
  app.sections.activate('/');
});

test('a new pane shows the same document, but never the same shell', () => {
  show(pane('l', 'a', '$1'));
  app.panes.splitPane('right');
  expect([short(), app.sections.focusedGroupId]).toEqual(['a >$1 | ', app.sections.paneGroups[1]!.id]);
  show(pane('l', '$1', 'a!'));
  app.panes.splitPane('left');
  expect(short()).toBe('>a! | $1 >a!');
});

test('the next launch goes on in the pane that this one was left in, in each checkout', () => {
  app.sections.start();
  show(pane('l', 'a'), pane('r', 'b'));
  app.sections.focusedGroupId = 'r';
  app.sections.activate('/other');
  show(pane('l2', 'c'), pane('r2', 'd'));
  flushSync();
  // The shells that end with the program take their panes along.
  app.sections.quitting = true;
  app.sections.focusedGroupId = 'r2';
  flushSync();

  const { byRoot } = newApp().sections;
  expect(['/', '/other'].map((root) => byRoot.get(root)!.focusedGroupId)).toEqual(['r', 'l2']);
});

test('what is pinned outlives its pane', async () => {
  show(pane('l', '$1!', 'a', '$2'), pane('r', 'b!', 'c'));
  await app.tabs.closePane();
  expect([short(), killed]).toEqual(['b! >$1! c', ['$2']]);
  await app.tabs.closePane();
  expect(short()).toBe('b! >$1!');
  show(pane('l', '$1!'), pane('r', 'b'));
  await app.tabs.closePane();
  expect([short(), app.sections.focusedGroupId]).toEqual(['>$1! b', 'r']);
  await app.tabs.closePane();
  await app.tabs.closePane('nowhere');
  expect([short(), killed]).toEqual(['>$1!', ['$2']]);
});

test('work is closed only after a yes, whichever way', async () => {
  const { tabs, notice } = app;
  const asked = () => notice.closeQuestion?.question.message;
  show(pane('l', 'a', '$1', '$2'));
  runs = { $1: 'claude' };
  await tabs.requestCloseItem('l', '$2');
  expect([short(), asked()]).toEqual(['a >$1', undefined]);
  await tabs.closeAllTabs();
  expect(asked()).toBe('Close the tab running Claude Code?');
  notice.answerCloseQuestion(false);
  expect(short()).toBe('a >$1');
  await tabs.closeOtherTabs('a');
  notice.answerCloseQuestion(true);
  expect([short(), killed]).toEqual(['>a', ['$2', '$1']]);

  // So is any other program, and one key pressed twice closes two tabs.
  show(pane('l', 'a', '$3', '$4'), pane('r', 'b', '$5'));
  runs = { $3: 'vim', $4: 'node' };
  await tabs.closePane('l');
  expect(notice.closeQuestion?.question).toEqual({
    message: 'Close 2 tabs with running programs?',
    detail: 'vim and node are still running in them. Closing the tabs ends them, with whatever they have not saved.',
    confirm: 'Close and Stop Programs',
  });
  notice.answerCloseQuestion(false);
  app.panes.selectItem('r', '$5');
  tabs.closeActiveTab();
  tabs.closeActiveTab();
  await expect.poll(short).toBe('a $3 >$4');
  expect(killed).toEqual(['$2', '$1', '$5']);

  app.panes.selectItem('l', 'a');
  app.panes.togglePin('l', 'a');
  tabs.closeActiveTab();
  expect(notice.statusMessage).toBe('Unpin the tab to close it.');
});

test('a drop takes the tab there, and the focus with it', () => {
  show(pane('l', 'a', 'b'), pane('r', 'c'));
  const drop = (name: string, from: string | null, groupId: string, edge: 'center' | 'bottom', index?: number) =>
    app.panes.applyDrop(
      { item: item(name), label: name, from },
      { groupId, edge, ...(index !== undefined && { index }) },
    );
  drop('a', 'l', 'r', 'center', 0);
  expect([short(), app.sections.focusedGroupId]).toEqual(['>b | >a c', 'r']);
  drop('b', 'l', 'l', 'bottom');
  expect(short()).toBe('>b | >a c');
  // Other panes that show it too stay as they are.
  drop('a', null, 'l', 'center');
  app.panes.selectItem('l', 'b');
  drop('a', null, 'r', 'center');
  expect([short(), app.sections.focusedGroupId]).toEqual(['>b a | >a c', 'r']);
  app.tabs.closeItem('l', 'a');
  drop('b', null, 'r', 'bottom');
  expect([short(), app.sections.focusedGroupId]).toEqual(['>b | >a c | >b', app.sections.paneGroups[2]!.id]);
  drop('c', 'r', 'gone', 'center');
  // Closed while it was in the air.
  drop('d', 'r', 'l', 'center');
  expect(short()).toBe('>b | >a c | >b');
});

test('a shell that does not start leaves the panes as they were', async () => {
  show(pane('l', 'a'));
  starts = false;
  await app.terminals.splitTerminal('right');
  expect([short(), app.sections.focusedGroupId, app.notice.statusMessage]).toEqual(['>a', 'l', 'No shell.']);
  starts = true;
  await app.terminals.splitTerminal('right');
  expect(short()).toBe('>a | >$new1');
  app.panes.focusPane('left');
  app.panes.focusPane('left');
  app.terminals.showTerminal();
  expect([short(), app.sections.focusedGroupId]).toEqual(['>a | >$new1', app.sections.paneGroups[1]!.id]);
});

test('the terminal action goes to a shell in sight before one behind a file', () => {
  show(pane('l', '$agent', 'a'), pane('r', 'b', '$1'));
  app.panes.selectItem('r', '$1');
  app.panes.selectItem('l', 'a');
  app.terminals.showTerminal();
  expect([short(), app.sections.focusedGroupId]).toEqual(['$agent >a | b >$1', 'r']);
});

test('a grid keeps every tab, and one pane gathers them again', () => {
  show(pane('l', 'a', 'b'), pane('r', 'c'));
  app.panes.applyGrid(2, 2);
  expect([short(), app.panes.matchesGrid(2, 2), app.panes.matchesGrid(1, 2)]).toEqual(['a >b | >c |  | ', true, false]);
  app.panes.resizePane(app.sections.layout.id, 0, 0.51);
  expect(app.panes.matchesGrid(2, 2)).toBe(false);
  app.panes.resetPanes();
  expect(short()).toBe('a >b c');
});

test('the switcher offers tabs by their last use, and goes round', () => {
  show(pane('l', 'a', 'b'), pane('r', 'c'));
  app.panes.tabHistory.set(app.sections.activeRoot, ['b', 'c', 'gone']);
  app.tabs.openSwitcher();
  expect(app.tabs.switcher!.entries.map((entry) => entry.item.id)).toEqual(['b', 'c', 'a']);
  app.tabs.openSwitcher(true);
  app.tabs.openSwitcher(true);
  expect(app.tabs.switcher!.index).toBe(2);
  app.tabs.commitSwitcher();
  expect([short(), app.tabs.switcher]).toEqual(['>a b | >c', null]);
  app.tabs.stepTab(-1);
  expect(short()).toBe('a >b | >c');
  // A shell may end while its row is picked.
  app.tabs.openSwitcher(true);
  app.tabs.closeItem('l', 'a');
  app.tabs.commitSwitcher();
  expect(short()).toBe('>b | >c');
});
