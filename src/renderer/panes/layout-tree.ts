/**
 * The arrangement of the editor area: groups of tabs, split into rows and columns. A tree is a value: every
 * function here takes one and answers another, and none of them knows the page or its storage.
 */

/** One tab. Documents of every kind are "file"; the same document may stand in several groups. */
export type PaneItem = { kind: 'file' | 'terminal'; id: string; pinned?: true };
export type PaneGroup = { type: 'group'; id: string; items: PaneItem[]; activeId: string | null };
export type PaneSplit = {
  type: 'split';
  id: string;
  /** "row": side by side; "column": stacked. */
  direction: 'row' | 'column';
  children: LayoutNode[];
  /** The share of each child; together 1. */
  sizes: number[];
};
export type LayoutNode = PaneGroup | PaneSplit;

/** Where a group lies, in fractions of the whole area. */
export type GroupRect = { id: string; x: number; y: number; width: number; height: number };
export type Side = 'left' | 'right' | 'top' | 'bottom';
export type Edge = Side | 'center';
export type Direction = 'left' | 'right' | 'up' | 'down';
/** Where a dragged tab would land: in a group (at an index of its strip), or beside it. */
export type DropSpot = { groupId: string; edge: Edge; index?: number };

/** No seam comes closer than this to the end of its pair. */
const SMALLEST_SHARE = 0.02;
const CLOSE = 0.0001;

let lastId = 0;

export function nodeId(prefix = 'p'): string {
  return `${prefix}${++lastId}`;
}

/** Keeps new ids clear of those in a stored tree, whatever else it holds. */
export function reserveIds(tree: unknown): void {
  const { id, children } = (tree ?? {}) as { id?: unknown; children?: unknown };
  // Beyond twelve digits a number is no count of ours, and would leave none to count with.
  const number = typeof id === 'string' ? /\D(\d{1,12})$/.exec(id)?.[1] : undefined;
  lastId = Math.max(lastId, Number(number ?? 0));
  if (Array.isArray(children)) children.forEach(reserveIds);
}

export function makeGroup(items: PaneItem[] = [], activeId?: string | null, id = nodeId('g')): PaneGroup {
  return { type: 'group', id, items: [...items], activeId: activeId ?? items.at(-1)?.id ?? null };
}

export function makeSplit(
  direction: PaneSplit['direction'],
  children: LayoutNode[],
  sizes: number[] = equalShares(children.length),
  id = nodeId('s'),
): PaneSplit {
  return { type: 'split', id, direction, children: [...children], sizes: rescale(sizes) };
}

function equalShares(count: number): number[] {
  return Array.from({ length: count }, () => 1 / count);
}

export function rescale(sizes: number[]): number[] {
  const sum = sizes.reduce((total, size) => total + size, 0);
  const sound = Number.isFinite(sum) && sizes.every((size) => size > 0);
  return sound ? sizes.map((size) => size / sum) : equalShares(sizes.length);
}

function shareOf(split: PaneSplit, index: number): number {
  return split.sizes[index] ?? 1 / split.children.length;
}

/** Moves an id to the front of a list of those used last. */
export function noteUse(ids: string[], id: string, limit = 50): string[] {
  return [id, ...ids.filter((other) => other !== id)].slice(0, limit);
}

// Questions

export function allGroups(tree: LayoutNode): PaneGroup[] {
  return tree.type === 'group' ? [tree] : tree.children.flatMap(allGroups);
}

function countGroups(tree: LayoutNode): number {
  return allGroups(tree).length;
}

export function findGroup(tree: LayoutNode, groupId: string): PaneGroup | null {
  return allGroups(tree).find((group) => group.id === groupId) ?? null;
}

export function findItem(tree: LayoutNode, itemId: string): { group: PaneGroup; index: number }[] {
  return allGroups(tree)
    .map((group) => ({ group, index: group.items.findIndex((item) => item.id === itemId) }))
    .filter((place) => place.index >= 0);
}

export function hasItem(tree: LayoutNode, itemId: string): boolean {
  return findItem(tree, itemId).length > 0;
}

export function itemsBeside(group: PaneGroup, itemId: string, side: 'left' | 'right'): PaneItem[] {
  const index = group.items.findIndex((item) => item.id === itemId);
  if (index < 0) return [];
  return side === 'left' ? group.items.slice(0, index) : group.items.slice(index + 1);
}

export function isPinned(group: PaneGroup, itemId: string): boolean {
  return group.items.some((item) => item.id === itemId && item.pinned === true);
}

export function hasSelection(tree: LayoutNode): boolean {
  return allGroups(tree).some((group) => group.activeId !== null);
}

/** More than the shell or the agent that comes by itself. */
export function hasTabs(tree: LayoutNode): boolean {
  const items = allGroups(tree).flatMap((group) => group.items);
  return items.length > 1 || items[0]?.kind === 'file';
}

export function pinnedFirst(items: PaneItem[]): PaneItem[] {
  return [...items.filter((item) => item.pinned), ...items.filter((item) => !item.pinned)];
}

export function groupRects(tree: LayoutNode): GroupRect[] {
  const place = (node: LayoutNode, x: number, y: number, width: number, height: number): GroupRect[] => {
    if (node.type === 'group') return [{ id: node.id, x, y, width, height }];
    let from = 0;
    return node.children.flatMap((child, index) => {
      const share = shareOf(node, index);
      const start = from;
      from += share;
      return node.direction === 'row'
        ? place(child, x + start * width, y, share * width, height)
        : place(child, x, y + start * height, width, share * height);
    });
  };
  return place(tree, 0, 0, 1, 1);
}

/** The group next to one that way, as the eye would pick it: the nearest that overlaps, then the best aligned. */
export function neighbourGroup(tree: LayoutNode, groupId: string, direction: Direction): string | null {
  const across = direction === 'left' || direction === 'right';
  const forward = direction === 'right' || direction === 'down';
  const spans = groupRects(tree).map(({ id, x, y, width, height }) =>
    across
      ? { id, from: x, to: x + width, start: y, end: y + height }
      : { id, from: y, to: y + height, start: x, end: x + width },
  );
  const own = spans.find((span) => span.id === groupId);
  if (!own) return null;

  const middle = (span: { start: number; end: number }) => (span.start + span.end) / 2;
  let best: { id: string; distance: number; offset: number } | null = null;
  for (const span of spans) {
    if (span === own) continue;
    const distance = forward ? span.from - own.to : own.from - span.to;
    const beside = span.end > own.start + CLOSE && span.start < own.end - CLOSE;
    if (distance < -CLOSE || !beside) continue;
    const offset = Math.abs(middle(span) - middle(own));
    const nearer = !best || distance < best.distance - CLOSE;
    const aligned = best && Math.abs(distance - best.distance) <= CLOSE && offset < best.offset - CLOSE;
    if (nearer || aligned) best = { id: span.id, distance, offset };
  }
  return best?.id ?? null;
}

/** Which half of a pane a drop at this point would take, or all of it. */
export function edgeAt(x: number, y: number, rect: { left: number; top: number; width: number; height: number }): Edge {
  if (!rect.width || !rect.height) return 'center';
  const band = (length: number) => Math.min(140, Math.max(28, length * 0.28));
  const sides: { edge: Side; distance: number; band: number }[] = [
    { edge: 'left', distance: x - rect.left, band: band(rect.width) },
    { edge: 'right', distance: rect.left + rect.width - x, band: band(rect.width) },
    { edge: 'top', distance: y - rect.top, band: band(rect.height) },
    { edge: 'bottom', distance: rect.top + rect.height - y, band: band(rect.height) },
  ];
  const within = sides.filter((side) => side.distance <= side.band);
  return (
    within.reduce<(typeof sides)[number] | null>(
      (nearest, side) => (nearest && nearest.distance <= side.distance ? nearest : side),
      null,
    )?.edge ?? 'center'
  );
}

/** The part of a pane that a drop would take, in percent. */
export function previewRect(edge: Edge): { left: number; top: number; width: number; height: number } {
  const across = edge === 'left' || edge === 'right';
  const along = edge === 'top' || edge === 'bottom';
  return {
    left: edge === 'right' ? 50 : 0,
    top: edge === 'bottom' ? 50 : 0,
    width: across ? 50 : 100,
    height: along ? 50 : 100,
  };
}

// Changes

/** Replaces one node; a child that becomes nothing leaves its space to its siblings. Not normalised. */
function replaceNode(tree: LayoutNode, id: string, change: (node: LayoutNode) => LayoutNode | null): LayoutNode | null {
  if (tree.id === id) return change(tree);
  if (tree.type === 'group') return tree;
  const next = tree.children.map((child) => replaceNode(child, id, change));
  if (next.every((child, index) => child === tree.children[index])) return tree;
  const kept = next.flatMap((child, index) => (child ? [{ child, share: shareOf(tree, index) }] : []));
  if (kept.length === 0) return null;
  return {
    ...tree,
    children: kept.map(({ child }) => child),
    sizes: rescale(kept.map(({ share }) => share)),
  };
}

/** No split with one child, and no split inside another of the same direction. */
function normalizeNode(node: LayoutNode): LayoutNode | null {
  if (node.type === 'group') return node;
  const kept = node.children.flatMap((child, index) => {
    const next = normalizeNode(child);
    const share = shareOf(node, index);
    if (!next) return [];
    if (next.type === 'group' || next.direction !== node.direction) return [{ child: next, share }];
    return next.children.map((inner, at) => ({ child: inner, share: share * shareOf(next, at) }));
  });
  if (kept.length === 0) return null;
  if (kept.length === 1) return kept[0]!.child;
  return {
    ...node,
    children: kept.map(({ child }) => child),
    sizes: rescale(kept.map(({ share }) => share)),
  };
}

export function normalize(node: LayoutNode | null): LayoutNode {
  return (node && normalizeNode(node)) ?? makeGroup();
}

function changeGroup(tree: LayoutNode, groupId: string, change: (group: PaneGroup) => PaneGroup): LayoutNode {
  return replaceNode(tree, groupId, (node) => (node.type === 'group' ? change(node) : node)) ?? tree;
}

function mapGroups(tree: LayoutNode, change: (group: PaneGroup) => PaneGroup): LayoutNode {
  if (tree.type === 'group') return change(tree);
  const children = tree.children.map((child) => mapGroups(child, change));
  return children.every((child, index) => child === tree.children[index]) ? tree : { ...tree, children };
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(Math.max(value, least), most);
}

function putAt(items: PaneItem[], item: PaneItem, index: number): PaneItem[] {
  const at = clamp(index, 0, items.length);
  return pinnedFirst([...items.slice(0, at), item, ...items.slice(at)]);
}

/** Puts a tab into a group and in front; one that is there already stays where it is. */
export function insertItem(tree: LayoutNode, groupId: string, item: PaneItem, index?: number): LayoutNode {
  return normalize(
    changeGroup(tree, groupId, (group) => {
      if (group.items.some((held) => held.id === item.id)) return { ...group, activeId: item.id };
      return { ...group, items: putAt(group.items, item, index ?? group.items.length), activeId: item.id };
    }),
  );
}

export function removeItem(
  tree: LayoutNode,
  groupId: string,
  itemId: string,
  { closeEmpty = true }: { closeEmpty?: boolean } = {},
): LayoutNode {
  const closes = closeEmpty && countGroups(tree) > 1;
  return normalize(
    replaceNode(tree, groupId, (node) => {
      if (node.type !== 'group') return node;
      const index = node.items.findIndex((item) => item.id === itemId);
      if (index < 0) return node;
      const items = node.items.filter((_, at) => at !== index);
      if (items.length === 0) return closes ? null : { ...node, items, activeId: null };
      const activeId = node.activeId === itemId ? items[Math.max(0, index - 1)]!.id : node.activeId;
      return { ...node, items, activeId };
    }),
  );
}

export function removeItemEverywhere(tree: LayoutNode, itemId: string): LayoutNode {
  return findItem(tree, itemId).reduce((next, { group }) => removeItem(next, group.id, itemId), tree);
}

/** Pinned tabs stand before the others; the tab moves to the seam between them. */
export function pinItem(tree: LayoutNode, groupId: string, itemId: string, pinned: boolean): LayoutNode {
  return changeGroup(tree, groupId, (group) => {
    const item = group.items.find((held) => held.id === itemId);
    if (!item || (item.pinned === true) === pinned) return group;
    const others = group.items.filter((held) => held !== item);
    const seam = others.filter((held) => held.pinned).length;
    const moved: PaneItem = { kind: item.kind, id: item.id, ...(pinned && { pinned }) };
    return { ...group, items: [...others.slice(0, seam), moved, ...others.slice(seam)] };
  });
}

export function pruneItems(tree: LayoutNode, keep: (item: PaneItem) => boolean): LayoutNode {
  return normalize(
    mapGroups(tree, (group) => {
      const items = group.items.filter(keep);
      if (items.length === group.items.length) return group;
      const survives = items.some((item) => item.id === group.activeId);
      return { ...group, items, activeId: survives ? group.activeId : (items.at(-1)?.id ?? null) };
    }),
  );
}

export function renameItem(tree: LayoutNode, oldId: string, newId: string): LayoutNode {
  return renameItems(tree, new Map([[oldId, newId]]));
}

export function renameItems(tree: LayoutNode, names: ReadonlyMap<string, string>): LayoutNode {
  const named = (id: string) => names.get(id) ?? id;
  return mapGroups(tree, (group) => {
    if (!group.items.some((item) => names.has(item.id))) return group;
    return {
      ...group,
      items: group.items.map((item) => (names.has(item.id) ? { ...item, id: named(item.id) } : item)),
      activeId: group.activeId === null ? null : named(group.activeId),
    };
  });
}

export function setActive(tree: LayoutNode, groupId: string, itemId: string | null): LayoutNode {
  return changeGroup(tree, groupId, (group) => ({ ...group, activeId: itemId }));
}

export function splitGroup(tree: LayoutNode, groupId: string, edge: Side, fresh: LayoutNode): LayoutNode {
  const direction = edge === 'left' || edge === 'right' ? 'row' : 'column';
  const before = edge === 'left' || edge === 'top';
  return normalize(replaceNode(tree, groupId, (node) => makeSplit(direction, before ? [fresh, node] : [node, fresh])));
}

/** Puts a tab that comes from outside the panes where it was dropped. */
export function dropNewItem(tree: LayoutNode, spot: DropSpot, item: PaneItem): LayoutNode {
  return spot.edge === 'center'
    ? insertItem(tree, spot.groupId, item, spot.index)
    : splitGroup(tree, spot.groupId, spot.edge, makeGroup([item]));
}

export function moveItem(
  tree: LayoutNode,
  source: { groupId: string; itemId: string },
  spot: DropSpot,
  item: PaneItem,
): LayoutNode {
  const from = findGroup(tree, source.groupId);
  // A tab without a place to go stays where it is, and one that has closed meanwhile does not come back.
  if (!from?.items.some((held) => held.id === source.itemId) || !findGroup(tree, spot.groupId)) return tree;
  if (spot.groupId === from.id) {
    if (spot.edge === 'center') return reorderItem(tree, from.id, source.itemId, spot.index);
    if (from.items.length <= 1) return tree;
  }
  return removeItem(dropNewItem(tree, spot, item), from.id, source.itemId);
}

/** The index counts places in the strip as it stood before the tab was taken out. */
export function reorderItem(tree: LayoutNode, groupId: string, itemId: string, index?: number): LayoutNode {
  return changeGroup(tree, groupId, (group) => {
    const old = group.items.findIndex((item) => item.id === itemId);
    if (old < 0) return group;
    const others = group.items.filter((_, at) => at !== old);
    const target = index === undefined ? others.length : index > old ? index - 1 : index;
    return { ...group, items: putAt(others, group.items[old]!, target), activeId: itemId };
  });
}

export function closeGroup(tree: LayoutNode, groupId: string): LayoutNode {
  return normalize(replaceNode(tree, groupId, (node) => (node.type === 'group' ? null : node)));
}

/** Moves the seam between two children: the first takes `fraction` of the whole split, the second the rest of the pair. */
export function resizeSplit(tree: LayoutNode, splitId: string, seam: number, fraction: number): LayoutNode {
  return (
    replaceNode(tree, splitId, (node) => {
      if (node.type !== 'split') return node;
      const pair = (node.sizes[seam] ?? 0) + (node.sizes[seam + 1] ?? 0);
      // Nothing is left to share out: moving the seam would close one of the two for good.
      if (!(pair > SMALLEST_SHARE) || Number.isNaN(fraction) || seam + 1 >= node.children.length) return node;
      const first = Math.min(Math.max(fraction, SMALLEST_SHARE), pair - SMALLEST_SHARE);
      return { ...node, sizes: node.sizes.with(seam, first).with(seam + 1, pair - first) };
    }) ?? tree
  );
}

export function equalizeSplit(tree: LayoutNode, splitId: string): LayoutNode {
  return (
    replaceNode(tree, splitId, (node) =>
      node.type === 'split' ? { ...node, sizes: equalShares(node.children.length) } : node,
    ) ?? tree
  );
}

export function gridLayout(rows: number, columns: number): LayoutNode {
  const count = (value: number) => Math.max(1, Math.floor(value));
  const stack = (direction: PaneSplit['direction'], length: number, make: () => LayoutNode): LayoutNode =>
    length === 1 ? make() : makeSplit(direction, Array.from({ length }, make));
  return stack('column', count(rows), () => stack('row', count(columns), () => makeGroup()));
}

/** Fills a fresh arrangement with what was open: pane by pane, and what is left over into the last one. */
export function redistribute(previous: LayoutNode, fresh: LayoutNode): LayoutNode {
  const sources = allGroups(previous);
  const targets = allGroups(fresh);
  return targets.reduce<LayoutNode>((tree, target, at) => {
    const own = at === targets.length - 1 ? sources.slice(at) : sources.slice(at, at + 1);
    const seen = new Set<string>();
    const items = own.flatMap((group) => group.items).filter((item) => !seen.has(item.id) && seen.add(item.id));
    const front = items.find((item) => item.id === sources[at]?.activeId) ?? items[0];
    return changeGroup(tree, target.id, (group) => ({ ...group, items, activeId: front?.id ?? null }));
  }, fresh);
}
