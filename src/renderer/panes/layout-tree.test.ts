import { describe, expect, test } from 'vitest';
import * as tree from './layout-tree.ts';
import type { Edge, LayoutNode, PaneItem } from './layout-tree.ts';

const file = (id: string): PaneItem => ({ kind: 'file', id });
const pinned = (id: string): PaneItem => ({ kind: 'file', id, pinned: true });
const group = (id: string, ...ids: string[]) => tree.makeGroup(ids.map(file), null, id);
const row = (...children: LayoutNode[]) => tree.makeSplit('row', children);
const column = (...children: LayoutNode[]) => tree.makeSplit('column', children);

/** "a b* | c" for two groups side by side, "/" for stacked ones; the star is the tab in front. */
function draw(node: LayoutNode): string {
  if (node.type === 'group') {
    return node.items.map((item) => item.id + (item.id === node.activeId ? '*' : '')).join(' ') || '-';
  }
  return `(${node.children.map(draw).join(node.direction === 'row' ? ' | ' : ' / ')})`;
}

describe('changes', () => {
  const three = group('g', 'a', 'b', 'c');
  const two = row(group('l', 'a', 'b'), group('r', 'c'));
  const withPins = tree.makeGroup([pinned('p'), pinned('q'), file('a'), file('b'), file('c')], 'a', 'g');
  const spot = (groupId: string, edge: Edge, index?: number) => ({ groupId, edge, index });
  const move = (node: LayoutNode, from: string, id: string, to: ReturnType<typeof spot>) =>
    tree.moveItem(node, { groupId: from, itemId: id }, to, file(id));

  test.each<[string, LayoutNode, string]>([
    ['insert at the end', tree.insertItem(three, 'g', file('d')), 'a b c d*'],
    ['insert what is there already', tree.insertItem(three, 'g', file('a'), 2), 'a* b c'],
    ['insert before pinned tabs', tree.insertItem(withPins, 'g', file('d'), 0), 'p q d* a b c'],
    ['insert into nothing', tree.insertItem(three, 'x', file('d')), 'a b c*'],
    ['remove the front tab', tree.removeItem(three, 'g', 'c'), 'a b*'],
    ['remove the first, in front', tree.removeItem(tree.setActive(three, 'g', 'a'), 'g', 'a'), 'b* c'],
    ['remove behind the front', tree.removeItem(three, 'g', 'a'), 'b c*'],
    ['remove the last of two panes', tree.removeItem(two, 'r', 'c'), 'a b*'],
    ['remove the last, kept open', tree.removeItem(two, 'r', 'c', { closeEmpty: false }), '(a b* | -)'],
    ['remove the last of the only pane', tree.removeItem(group('g', 'a'), 'g', 'a'), '-'],
    ['remove everywhere', tree.removeItemEverywhere(row(group('l', 'a', 'b'), group('r', 'a')), 'a'), 'b*'],
    ['pin', tree.pinItem(withPins, 'g', 'c', true), 'p q c a* b'],
    ['unpin', tree.pinItem(withPins, 'g', 'p', false), 'q p a* b c'],
    ['prune', tree.pruneItems(two, (item) => item.id !== 'b' && item.id !== 'c'), '(a* | -)'],
    ['rename', tree.renameItem(two, 'c', 'd'), '(a b* | d*)'],
    ['split inside a row', tree.splitGroup(two, 'r', 'right', group('n')), '(a b* | c* | -)'],
    ['split across a row', tree.splitGroup(two, 'r', 'top', group('n')), '(a b* | (- / c*))'],
    ['reorder to a later place', tree.reorderItem(withPins, 'g', 'a', 5), 'p q b c a*'],
    ['reorder among pinned tabs', tree.reorderItem(withPins, 'g', 'c', 0), 'p q c* a b'],
    ['reorder to the end', tree.reorderItem(three, 'g', 'a'), 'b c a*'],
    ['move to another pane', move(two, 'r', 'c', spot('l', 'center', 0)), 'c* a b'],
    ['move to an edge', move(two, 'l', 'a', spot('r', 'bottom')), '(b* | (c* / a*))'],
    ['move the only tab to its own edge', move(two, 'r', 'c', spot('r', 'left')), '(a b* | c*)'],
    ['move to a pane that is gone', move(two, 'r', 'c', spot('x', 'center')), '(a b* | c*)'],
    ['move off into its own edge', move(two, 'l', 'b', spot('l', 'left')), '(b* | a* | c*)'],
    ['drop a new tab', tree.dropNewItem(two, spot('l', 'left'), file('n')), '(n* | a b* | c*)'],
    ['close a pane', tree.closeGroup(two, 'l'), 'c*'],
    ['close the only pane', tree.closeGroup(three, 'g'), '-'],
  ])('%s', (_, result, drawn) => expect(draw(result)).toBe(drawn));

  test('a reordered tab counts places before it was taken out', () => {
    const five = group('g', 'a', 'b', 'c', 'd', 'e');
    expect(draw(tree.reorderItem(five, 'g', 'b', 4))).toBe('a c d b* e');
  });

  test('a new arrangement keeps every tab, once a pane', () => {
    const five = row(group('1', 'a'), group('2', 'b'), group('3', 'c'), group('4', 'd', 'x'), group('5', 'x', 'e'));
    expect(draw(tree.redistribute(five, tree.gridLayout(2, 2)))).toBe('((a* | b*) / (c* | d x* e))');
    expect(tree.gridLayout(0, 1.7).type).toBe('group');
  });
});

test('a seam keeps both its panes, and a pair too small to share stays as it is', () => {
  const sizes = (node: LayoutNode) => (node.type === 'split' ? node.sizes.map((size) => +size.toFixed(3)) : []);
  const split = tree.makeSplit('row', [group('a'), group('b'), group('c')], [0.5, 0.25, 0.25], 's');
  expect(sizes(tree.resizeSplit(split, 's', 1, 0.1))).toEqual([0.5, 0.1, 0.4]);
  expect(sizes(tree.resizeSplit(split, 's', 1, 2))).toEqual([0.5, 0.48, 0.02]);
  expect(sizes(tree.resizeSplit(split, 's', 2, 0.1))).toEqual([0.5, 0.25, 0.25]);
  const tight = tree.makeSplit('row', [group('a'), group('b'), group('c')], [0.98, 0.01, 0.01], 's');
  expect(sizes(tree.resizeSplit(tight, 's', 1, 0.5))).toEqual([0.98, 0.01, 0.01]);
  expect(sizes(tree.equalizeSplit(split, 's'))).toEqual([0.333, 0.333, 0.333]);
  expect(tree.rescale([1, 0, -1])).toEqual([1 / 3, 1 / 3, 1 / 3]);
});

test('the neighbour is the nearest pane that way, and of equals the best aligned', () => {
  const left = group('left');
  const stacked = row(left, tree.makeSplit('column', [group('top'), group('low')], [0.3, 0.7]));
  const even = row(left, column(group('top'), group('low')));
  expect(tree.neighbourGroup(stacked, 'left', 'right')).toBe('low');
  expect(tree.neighbourGroup(even, 'left', 'right')).toBe('top');
  expect(tree.neighbourGroup(even, 'low', 'up')).toBe('top');
  expect(tree.neighbourGroup(even, 'low', 'right')).toBeNull();
  expect(tree.neighbourGroup(even, 'gone', 'left')).toBeNull();
});

test.each<[number, number, Edge]>([
  [10, 200, 'left'],
  [10, 10, 'left'],
  [50, 100, 'top'],
  [50, 380, 'bottom'],
  [50, 200, 'center'],
])('a pointer at %i, %i of a narrow pane drops %s', (x, y, edge) => {
  expect(tree.edgeAt(x, y, { left: 0, top: 0, width: 100, height: 400 })).toBe(edge);
});

/** A small generator with a seed, so that a failing sequence can be run again. */
function dice(seed: number) {
  return (sides: number) => {
    seed = (seed * 1664525 + 1013904223) % 2 ** 32;
    return Math.floor((seed / 2 ** 32) * sides);
  };
}

function brokenRule(node: LayoutNode): string | null {
  const groups = tree.allGroups(node);
  if (new Set(groups.map(({ id }) => id)).size < groups.length) return 'two groups share an id';
  for (const { items, activeId } of groups) {
    if (new Set(items.map((item) => item.id)).size < items.length) return 'a tab stands twice in one group';
    if (activeId === null ? items.length > 0 : !items.some((item) => item.id === activeId)) return 'no tab in front';
  }
  const check = (split: LayoutNode): string | null => {
    if (split.type === 'group') return null;
    const sum = split.sizes.reduce((total, size) => total + size, 0);
    if (split.children.length < 2 || split.sizes.length !== split.children.length) return 'a split of one';
    if (split.sizes.some((size) => !(size > 0)) || Math.abs(sum - 1) > 1e-6) return `shares of ${split.sizes}`;
    if (split.children.some((child) => child.type === 'split' && child.direction === split.direction)) {
      return 'a split inside its like';
    }
    return split.children.map(check).find(Boolean) ?? null;
  };
  return check(node);
}

test('no sequence of changes breaks the rules of the tree or loses a tab that was only moved', () => {
  const edges: Edge[] = ['left', 'right', 'top', 'bottom', 'center'];
  for (let seed = 1; seed <= 150; seed += 1) {
    const roll = dice(seed);
    const pick = <Choice>(from: Choice[]): Choice => from[roll(from.length)]!;
    let layout: LayoutNode = tree.makeGroup([file('0')]);
    for (let step = 0; step < 60; step += 1) {
      const here = pick(tree.allGroups(layout));
      const item = here.items.length ? pick(here.items) : file(`${step}`);
      const splits = JSON.stringify(layout)
        .match(/"s\d+"/g)
        ?.map((id) => id.slice(1, -1)) ?? ['none'];
      const ids = (node: LayoutNode) => new Set(tree.allGroups(node).flatMap((held) => held.items.map(({ id }) => id)));
      const spot = { groupId: pick(tree.allGroups(layout)).id, edge: pick(edges), index: roll(4) };
      const moves: (() => LayoutNode)[] = [
        () => tree.moveItem(layout, { groupId: here.id, itemId: item.id }, spot, item),
        () => tree.reorderItem(layout, here.id, item.id, roll(5)),
        () => tree.pinItem(layout, here.id, item.id, roll(2) === 1),
        () => tree.resizeSplit(layout, pick(splits), roll(3), roll(100) / 50 - 0.5),
        () => tree.redistribute(layout, tree.gridLayout(roll(3), roll(4))),
        () => tree.insertItem(layout, here.id, file(`${step}`), roll(4)),
        () => tree.splitGroup(layout, here.id, 'right', tree.makeGroup([file(`${step}`)])),
      ];
      const losses: (() => LayoutNode)[] = [
        () => tree.removeItem(layout, here.id, item.id, { closeEmpty: roll(2) === 1 }),
        () => tree.closeGroup(layout, here.id),
        () => tree.pruneItems(layout, (held) => held.id !== item.id),
      ];
      const loses = roll(4) === 0;
      const before = ids(layout);
      layout = pick(loses ? losses : moves)();
      const lost = loses || here.items.length === 0 ? [] : [...before].filter((id) => !ids(layout).has(id));
      expect([seed, step, brokenRule(layout), lost]).toEqual([seed, step, null, []]);
    }
  }
});
