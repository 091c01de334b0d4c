import { beforeEach, expect, test } from 'vitest';
import type { AppState } from './app-state.svelte.ts';
import { makeGroup, makeSplit, type PaneItem } from './layout-tree.ts';
import { newApp } from './testing.ts';

let app: AppState;
let killed: string[];
let starts: boolean;

/** Tabs in short: "a" is a document, "$1" a shell, "a!" is pinned. */
const item = (name: string): PaneItem => {
  const id = name.replace('!', '');
  return { kind: id.startsWith('$') ? 'terminal' : 'file', id, ...(name.endsWith('!') && { pinned: true as const }) };
};
const pane = (id: string, ...names: string[]) => makeGroup(names.map(item), undefined, id);
const short = () =>
  app.paneGroups
    .map(({ items, activeId }) =>
      items.map(({ id, pinned }) => `${id === activeId ? '>' : ''}${id}${pinned ? '!' : ''}`).join(' '),
    )
    .join(' | ');

function show(...groups: ReturnType<typeof pane>[]) {
  const shells = groups.flatMap(({ items }) => items.filter(({ kind }) => kind === 'terminal'));
  app.terminals = shells.map(({ id }) => ({ id, title: id, cwd: '/' }));
  app.setLayout(groups.length > 1 ? makeSplit('row', groups) : groups[0]!);
  app.focusedGroupId = groups[0]!.id;
}

beforeEach(() => {
  localStorage.clear();
  killed = [];
  starts = true;
  let count = 0;
  app = newApp({
    terminal: {
      list: async () => [],
      kill: (id: string) => killed.push(id),
      create: async () =>
        starts
          ? { ok: true, session: { id: `$new${++count}`, title: 'x', cwd: '/' } }
          : { ok: false, error: 'No shell.' },
    },
  });
});

test('a new pane shows the same document, but never the same shell', () => {
  show(pane('l', 'a', '$1'));
  app.splitPane('right');
  expect([short(), app.focusedGroupId]).toEqual(['a >$1 | ', app.paneGroups[1]!.id]);
  show(pane('l', '$1', 'a!'));
  app.splitPane('left');
  expect(short()).toBe('>a! | $1 >a!');
});

test('what is pinned outlives its pane', () => {
  show(pane('l', '$1!', 'a', '$2'), pane('r', 'b!', 'c'));
  app.closePane();
  expect([short(), killed]).toEqual(['b! >$1! c', ['$2']]);
  app.closePane();
  expect(short()).toBe('b! >$1!');
  show(pane('l', '$1!'), pane('r', 'b'));
  app.closePane();
  expect([short(), app.focusedGroupId]).toEqual(['>$1! b', 'r']);
  app.closePane();
  app.closePane('nowhere');
  expect([short(), killed]).toEqual(['>$1!', ['$2']]);
});

test('work is closed only after a yes', () => {
  show(pane('l', 'a', '$1', '$2'));
  app.terminalAgents = new Map([['$1', 'claude']]);
  app.requestCloseItem('l', '$2');
  expect([short(), app.closeQuestion]).toEqual(['a >$1', null]);
  app.closeAllTabs();
  expect(app.closeQuestion?.question.message).toBe('Close the tab running Claude Code?');
  app.answerCloseQuestion(false);
  expect(short()).toBe('a >$1');
  app.closeOtherTabs('a');
  app.answerCloseQuestion(true);
  expect([short(), killed]).toEqual(['>a', ['$2', '$1']]);
  app.togglePin('l', 'a');
  app.closeActiveTab();
  expect([short(), app.statusMessage]).toEqual(['>a!', 'Unpin the tab to close it.']);
});

test('a drop takes the tab there, and the focus with it', () => {
  show(pane('l', 'a', 'b'), pane('r', 'c'));
  const drop = (name: string, from: string | null, groupId: string, edge: 'center' | 'bottom', index?: number) =>
    app.applyDrop({ item: item(name), label: name, from }, { groupId, edge, ...(index !== undefined && { index }) });
  drop('a', 'l', 'r', 'center', 0);
  expect([short(), app.focusedGroupId]).toEqual(['>b | >a c', 'r']);
  drop('b', 'l', 'l', 'bottom');
  expect(short()).toBe('>b | >a c');
  drop('b', null, 'r', 'bottom');
  // Open in an earlier pane already: that one has the focus.
  expect([short(), app.focusedGroupId]).toEqual(['>b | >a c | >b', 'l']);
  drop('c', 'r', 'gone', 'center');
  // Closed while it was in the air.
  drop('d', 'r', 'l', 'center');
  expect(short()).toBe('>b | >a c | >b');
});

test('a shell that does not start leaves the panes as they were', async () => {
  show(pane('l', 'a'));
  starts = false;
  await app.splitTerminal('right');
  expect([short(), app.focusedGroupId, app.statusMessage]).toEqual(['>a', 'l', 'No shell.']);
  starts = true;
  await app.splitTerminal('right');
  expect(short()).toBe('>a | >$new1');
  app.focusPane('left');
  app.focusPane('left');
  app.showTerminal();
  expect([short(), app.focusedGroupId]).toEqual(['>a | >$new1', app.paneGroups[1]!.id]);
});

test('a grid keeps every tab, and one pane gathers them again', () => {
  show(pane('l', 'a', 'b'), pane('r', 'c'));
  app.applyGrid(2, 2);
  expect([short(), app.matchesGrid(2, 2), app.matchesGrid(1, 2)]).toEqual(['a >b | >c |  | ', true, false]);
  app.resizePane(app.layout.id, 0, 0.51);
  expect(app.matchesGrid(2, 2)).toBe(false);
  app.resetPanes();
  expect(short()).toBe('a >b c');
});

test('the switcher offers tabs by their last use, and goes round', () => {
  show(pane('l', 'a', 'b'), pane('r', 'c'));
  app.tabHistory.set(app.activeRoot, ['b', 'c', 'gone']);
  app.openSwitcher();
  expect(app.switcher!.entries.map((entry) => entry.item.id)).toEqual(['b', 'c', 'a']);
  app.openSwitcher(true);
  app.openSwitcher(true);
  expect(app.switcher!.index).toBe(2);
  app.commitSwitcher();
  expect([short(), app.switcher]).toEqual(['>a b | >c', null]);
  app.stepTab(-1);
  expect(short()).toBe('a >b | >c');
  // A shell may end while its row is picked.
  app.openSwitcher(true);
  app.closeItem('l', 'a');
  app.commitSwitcher();
  expect(short()).toBe('>b | >c');
});
