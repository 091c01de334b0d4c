import { beforeEach, expect, test } from 'vitest';
import { allGroups, makeGroup, nodeId, type LayoutNode } from './layout-tree.ts';
import { readRestoredWindow } from '../state/restored-window.ts';
import { freshSection } from './section.ts';
import { FOCUSED_KEY, LAYOUT_KEY, packSections, parseLayout, readStoredLayout } from './stored-layout.ts';
import { SHELLS_KEY } from '../terminals/stored-shells.ts';

beforeEach(() => localStorage.clear());

const file = (id: string) => ({ kind: 'file', id });
const group = (id: string, ...items: unknown[]) => ({ type: 'group', id, items, activeId: null });
const split = (children: unknown[], sizes: unknown) => ({ type: 'split', id: 's1', direction: 'row', children, sizes });
const deep = (levels: number): unknown => (levels === 0 ? group('g9', file('deep')) : split([deep(levels - 1)], [1]));

/** The tabs of each pane and the shares of the outermost split. */
function outline(tree: LayoutNode | null) {
  if (!tree) return null;
  const panes = allGroups(tree).map((pane) => pane.items.map((item) => item.id).join(' '));
  return tree.type === 'split' ? [...panes, tree.sizes.map((size) => Math.round(size * 100))] : panes;
}

test.each<[string, unknown, unknown]>([
  ['text', 'tree', null],
  ['a node of another type', { type: 'tabs' }, null],
  ['a child that is no node', split([group('g1', file('a')), 7], [0.7, 0.3]), ['a']],
  ['shares that do not match', split([group('g1', file('a')), group('g2', file('b'))], [1]), ['a', 'b', [50, 50]]],
  ['a share of nothing', split([group('g1', file('a')), group('g2', file('b'))], [0.7, 0]), ['a', 'b', [50, 50]]],
  ['only unknown tabs in a split', split([group('g1', { kind: 'image', id: 'a' }), group('g2', file('b'))], []), ['b']],
  ['only unknown tabs at the root', group('g1', { kind: 'image', id: 'a' }), ['']],
  ['a tab that stands twice', group('g1', file('a'), file('a'), file('b')), ['a b']],
  ['a node 12 below the root', deep(12), ['deep']],
  ['a node 13 below the root', deep(13), null],
])('a stored tree with %s', (_, stored, expected) => expect(outline(parseLayout(stored))).toEqual(expected));

test('nodes get names of their own, whatever was stored', () => {
  const tree = parseLayout(
    split([group('g41', file('a')), group('g41', file('b')), { ...group('', file('c')), id: 7 }], []),
  );
  const ids = allGroups(tree!).map((pane) => pane.id);
  expect(new Set(ids).size).toBe(3);
  expect(Number(nodeId('g').slice(1))).toBeGreaterThan(41);
});

test.each<[string, string, object]>([
  ['no JSON', '{', { leftWidth: 252, rightWidth: 280, panelHeight: null, deviceWidth: null }],
  ['a list', '[]', { leftWidth: 252 }],
  ['the older name of a width', '{"sidebarWidth":150}', { leftWidth: 180, rightWidth: 280 }],
  ['sizes out of range', '{"panelHeight":40,"deviceWidth":"wide"}', { panelHeight: 120, deviceWidth: null }],
])('a stored layout that is %s', (_, text, expected) => {
  localStorage.setItem(LAYOUT_KEY, text);
  expect(readStoredLayout(() => false)).toMatchObject(expected);
});

test('a damaged section takes no other with it', () => {
  const sections = {
    '': { tree: group('g1') },
    '/a': 3,
    '/b': { tree: 'x' },
    '/c': { tree: group('g1', file('c')), at: 'now' },
  };
  localStorage.setItem(LAYOUT_KEY, JSON.stringify({ sections }));
  const read = readStoredLayout(() => false).sections;
  expect([...read.keys()]).toEqual(['/c']);
  expect(read.get('/c')!.at).toBe(0);
});

test('the 24 sections used last are stored, never that of no folder', () => {
  const sections = new Map(Array.from({ length: 30 }, (_, at) => [at ? `/${at}` : '', freshSection(makeGroup(), at)]));
  const packed = [...packSections(sections, ({ kind }) => kind === 'file').keys()];
  expect(packed).toHaveLength(24);
  expect(packed).toContain('/29');
  expect(packed).not.toContain('/5');
});

test('after a reload a living shell keeps its tab, and only the others wait to be started again', () => {
  const shell = (id: string) => ({ kind: 'terminal', id });
  const tree = group('g1', shell('term-1'), shell('term-2'), shell('term-3'));
  localStorage.setItem(LAYOUT_KEY, JSON.stringify({ sections: { '/a': { tree, at: 1 } } }));
  const cwd = '/a';
  const records = { 'term-1': { cwd, agent: 'claude' }, 'term-2': { cwd, title: 'zsh' }, 'term-3': { cwd: 'a' } };
  localStorage.setItem(SHELLS_KEY, JSON.stringify(records));

  const living = { id: 'term-1', title: 'sh', cwd };
  const untold = { id: 'term-9', title: 'sh', cwd: '/a/deep' };
  const window = readRestoredWindow([living, untold]);
  const tabs = allGroups(window.layout.sections.get('/a')!.tree)[0]!.items.map((item) => item.id);
  expect(tabs).toEqual(['term-1', 'restored-1', 'term-9']);
  expect([...window.pending]).toEqual([['restored-1', { cwd, title: 'zsh', agent: null, session: null }]]);
  expect(window.living).toEqual([
    { session: living, stored: expect.objectContaining({ agent: 'claude' }) },
    { session: untold, stored: null },
  ]);
});

test('a shell whose tab no browser has written down stands in the pane one was in', () => {
  const tree = split([group('g1', file('a')), group('g2', file('b'))], [1, 1]);
  localStorage.setItem(LAYOUT_KEY, JSON.stringify({ sections: { '/a': { tree, at: 1 } } }));
  const shown = () => {
    const { layout } = readRestoredWindow([{ id: 'term-9', title: 'sh', cwd: '/a' }]);
    return allGroups(layout.sections.get('/a')!.tree).map(({ activeId }) => activeId);
  };
  expect(shown()).toEqual(['term-9', 'b']);
  localStorage.setItem(FOCUSED_KEY, JSON.stringify({ '/a': 'g2' }));
  expect(shown()).toEqual(['a', 'term-9']);
});

test('shells that waited since an earlier launch stay apart from those of the last one', () => {
  const shell = (id: string) => ({ kind: 'terminal', id });
  const sections = {
    '/beta': { tree: group('g1', shell('term-1'), shell('term-2')), at: 2 },
    '/alpha': { tree: { ...group('g2', shell('restored-1'), shell('restored-2')), activeId: 'restored-1' }, at: 1 },
  };
  localStorage.setItem(LAYOUT_KEY, JSON.stringify({ sections }));
  const ids = ['term-1', 'term-2', 'restored-1', 'restored-2'];
  localStorage.setItem(SHELLS_KEY, JSON.stringify(Object.fromEntries(ids.map((id) => [id, { cwd: `/${id}` }]))));

  const { layout, pending } = readRestoredWindow();
  const panes = [...layout.sections.values()].flatMap(({ tree }) => allGroups(tree));
  const folders = panes.map(({ items }) => items.map(({ id }) => pending.get(id)?.cwd));
  expect(folders).toEqual([
    ['/term-1', '/term-2'],
    ['/restored-1', '/restored-2'],
  ]);
  expect(panes[1]!.activeId).toBe(panes[1]!.items[0]!.id);
});
