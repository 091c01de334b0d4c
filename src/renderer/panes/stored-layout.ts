/**
 * The arrangement of the window as it is kept between launches. Whatever is damaged in it is dropped by itself:
 * a tab from its group, a node from its parent, a section from the list.
 */
import {
  allGroups,
  makeSplit,
  nodeId,
  normalize,
  pinnedFirst,
  pruneItems,
  renameItems,
  reserveIds,
  type LayoutNode,
  type PaneItem,
} from './layout-tree.ts';
import { isRecord, readJson } from '../state/storage.ts';
import type { StoredShell } from '../terminals/stored-shells.ts';

export const LAYOUT_KEY = 'tarvik.layout';
/** By root: the pane that one was in. */
export const FOCUSED_KEY = 'tarvik.focused-panes';
/** The section of the window with no folder open; never stored. */
export const NO_ROOT = '';
const MAX_STORED_SECTIONS = 24;
const DEEPEST_NODE = 12;
const RESTORED_PREFIX = 'restored-';

export const LEFT_WIDTH_DEFAULT = 252;
export const RIGHT_WIDTH_DEFAULT = 280;
export const SIDEBAR_WIDTH_MIN = 180;
export const PANEL_HEIGHT_MIN = 120;
export const DEVICE_WIDTH_MIN = 220;
export const DEVICE_WIDTH_DEFAULT = 360;

export type StoredSection = {
  tree: LayoutNode;
  /** When the root was last on screen, in milliseconds since the epoch. */
  at: number;
};
export type ByRoot<Section = StoredSection> = ReadonlyMap<string, Section>;
export type StoredLayout = {
  leftWidth: number;
  rightWidth: number;
  /** Null: half the canvas. */
  panelHeight: number | null;
  /** Null: as wide as the first screen shown needs. */
  deviceWidth: number | null;
  sections: ByRoot;
};
type KeepShell = (id: string) => boolean;

export function readStoredLayout(keepShell: KeepShell): StoredLayout {
  const value = readJson(LAYOUT_KEY);
  const stored = isRecord(value) ? value : {};
  const atLeast = <Other>(size: unknown, least: number, other: Other) =>
    typeof size === 'number' && Number.isFinite(size) ? Math.max(size, least) : other;
  return {
    leftWidth: atLeast(stored.leftWidth ?? stored.sidebarWidth, SIDEBAR_WIDTH_MIN, LEFT_WIDTH_DEFAULT),
    rightWidth: atLeast(stored.rightWidth, SIDEBAR_WIDTH_MIN, RIGHT_WIDTH_DEFAULT),
    panelHeight: atLeast(stored.panelHeight, PANEL_HEIGHT_MIN, null),
    deviceWidth: atLeast(stored.deviceWidth, DEVICE_WIDTH_MIN, null),
    sections: parseSections(stored.sections, keepShell),
  };
}

function parseSections(value: unknown, keepShell: KeepShell = () => false): ByRoot {
  const sections = new Map<string, StoredSection>();
  if (!isRecord(value)) return sections;
  for (const [root, entry] of Object.entries(value)) {
    const tree = root !== NO_ROOT && isRecord(entry) ? parseLayout(entry.tree) : null;
    if (!tree || !isRecord(entry)) continue;
    const at = typeof entry.at === 'number' && Number.isFinite(entry.at) ? entry.at : 0;
    sections.set(root, { tree: pruneItems(tree, ({ kind, id }) => kind === 'file' || keepShell(id)), at });
  }
  return sections;
}

export function parseLayout(value: unknown): LayoutNode | null {
  reserveIds(value);
  const tree = parseNode(value, 0, new Set());
  return tree && normalize(tree);
}

function parseNode(value: unknown, depth: number, taken: Set<string>): LayoutNode | null {
  if (depth > DEEPEST_NODE || !isRecord(value)) return null;
  // Two nodes under one name would be changed, and drawn, as one.
  const id = typeof value.id === 'string' && !taken.has(value.id) ? value.id : nodeId();
  taken.add(id);

  if (value.type === 'group') {
    const stored = Array.isArray(value.items) ? value.items : [];
    const items = parseItems(stored);
    if (items.length === 0 && stored.length > 0 && depth > 0) return null;
    const active = items.find((item) => item.id === value.activeId) ?? items.at(-1);
    return { type: 'group', id, items: pinnedFirst(items), activeId: active?.id ?? null };
  }
  if (value.type === 'split') {
    const stored = Array.isArray(value.children) ? value.children : [];
    const children = stored.flatMap((child) => parseNode(child, depth + 1, taken) ?? []);
    if (children.length === 0) return null;
    const sizes = Array.isArray(value.sizes) ? value.sizes.map((size) => (typeof size === 'number' ? size : 0)) : [];
    const direction = value.direction === 'column' ? 'column' : 'row';
    return makeSplit(direction, children, sizes.length === children.length ? sizes : undefined, id);
  }
  return null;
}

function parseItems(stored: unknown[]): PaneItem[] {
  const items = new Map<string, PaneItem>();
  for (const item of stored) {
    if (!isRecord(item) || typeof item.id !== 'string' || items.has(item.id)) continue;
    if (item.kind !== 'file' && item.kind !== 'terminal') continue;
    items.set(item.id, { kind: item.kind, id: item.id, ...(item.pinned === true && { pinned: true }) });
  }
  return [...items.values()];
}

/** The sections to store: the most recently used ones, and of each only its tree and its time. */
export function packSections(sections: ByRoot, lasts: (item: PaneItem) => boolean): ByRoot {
  const newest = [...sections]
    .filter(([root]) => root !== NO_ROOT)
    .sort(([, one], [, other]) => other.at - one.at)
    .slice(0, MAX_STORED_SECTIONS);
  return new Map(newest.map(([root, { tree, at }]) => [root, { tree: pruneItems(tree, lasts), at }]));
}

export function shellIds(tree: LayoutNode): string[] {
  const shells = allGroups(tree).flatMap((group) => group.items.filter((item) => item.kind === 'terminal'));
  return [...new Set(shells.map((item) => item.id))];
}

/**
 * Gives the shell tabs of an earlier launch names that no new shell can have, and files their records under these.
 * A shell that still runs, because only the page was loaded again, keeps its name and needs no record.
 */
export function relabelShells(
  sections: ByRoot,
  shells: ReadonlyMap<string, StoredShell>,
  isLiving: (id: string) => boolean = () => false,
): { sections: ByRoot; shells: Map<string, StoredShell> } {
  const ended = [...sections.values()].flatMap(({ tree }) => shellIds(tree)).filter((id) => !isLiving(id));
  const names = new Map<string, string>();
  for (const id of ended) {
    if (shells.has(id) && !names.has(id)) names.set(id, `${RESTORED_PREFIX}${names.size + 1}`);
  }
  // All at once: a tab that waited at the last launch too may have the name that another one gets.
  const relabelled = [...sections].map(([root, section]): [string, StoredSection] => [
    root,
    { ...section, tree: renameItems(section.tree, names) },
  ]);
  return {
    sections: new Map(relabelled),
    shells: new Map([...names].map(([id, name]) => [name, shells.get(id)!])),
  };
}
