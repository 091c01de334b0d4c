/** The order in which a project's checkouts are drawn. It is the window's own: git never hears of it. */
import type { BranchPull } from '../../shared/github.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { isRecord } from '../state/storage.ts';

export const WORKTREE_ORDER_KEY = 'tarvik.worktrees.order';

/** By the main checkout of a repository: the folders of its rows, as the developer has put them. */
export type Orders = Readonly<Record<string, readonly string[]>>;
/** What is moved as one: a row, or several whose pull requests stand on each other. */
export type RowBlock = { kind: 'row'; row: WorktreeRow } | { kind: 'stack'; key: string; rows: WorktreeRow[] };

export type PullsByRow = ReadonlyMap<string, BranchPull>;

export function readOrder(stored: unknown): Orders {
  if (!isRecord(stored)) return {};
  const lists = Object.entries(stored).filter((entry): entry is [string, unknown[]] => Array.isArray(entry[1]));
  return Object.fromEntries(lists.map(([main, paths]) => [main, textsOnce(paths)]));
}

/** The texts of a list, each at its first place. */
export const textsOnce = (list: unknown[]): string[] => [
  ...new Set(list.filter((item): item is string => typeof item === 'string' && item !== '')),
];

/** The rows named in the order come first, those it does not know behind them as they were. */
export function orderRows(rows: WorktreeRow[], order: readonly string[] = []): WorktreeRow[] {
  const place = new Map(order.map((path, at) => [path, at]));
  const placeOf = ({ path }: WorktreeRow) => place.get(path) ?? order.length;
  return rows.toSorted((a, b) => placeOf(a) - placeOf(b));
}

export const baseFirst = (rows: WorktreeRow[]): WorktreeRow[] =>
  rows.toSorted((a, b) => Number(b.main) - Number(a.main));

/** Gathers rows whose pull requests build on each other. */
export function arrangeRows(rows: WorktreeRow[], pulls: PullsByRow): RowBlock[] {
  const parents = parentsOf(rows, pulls);
  const groups = new Map(rows.map((row) => [row, new Set([row])]));
  for (const [row, parent] of parents) {
    const joined = new Set([...groups.get(row)!, ...groups.get(parent)!]);
    for (const member of joined) groups.set(member, joined);
  }
  // Each group is drawn where its first row stands.
  return [...new Set(groups.values())].map((group): RowBlock => {
    const members = rows.filter((row) => group.has(row));
    if (members.length < 2) return { kind: 'row', row: members[0]! };
    const ordered = stackOrder(members, parents);
    const id = ordered.map(({ path }) => pulls.get(path)?.stack?.id).find((found) => found !== undefined);
    return { kind: 'stack', key: `stack:${id ?? ordered[0]!.path}`, rows: ordered };
  });
}

/** What each row builds on: the one before it in its stack, else the one whose branch its pull request goes into. */
function parentsOf(rows: WorktreeRow[], pulls: PullsByRow): Map<WorktreeRow, WorktreeRow> {
  const living = rows.flatMap((row) => {
    const pull = pulls.get(row.path);
    return row.prunable || row.branch === null || !pull || pull.state === 'closed' ? [] : [{ row, pull }];
  });
  const parents = new Map<WorktreeRow, WorktreeRow>();
  const last = new Map<string, WorktreeRow>();
  for (const { row, pull } of living.toSorted(
    (a, b) => (a.pull.stack?.position ?? 0) - (b.pull.stack?.position ?? 0),
  )) {
    if (!pull.stack) continue;
    const before = last.get(pull.stack.id);
    if (before) parents.set(row, before);
    last.set(pull.stack.id, row);
  }
  for (const { row, pull } of living) {
    if (parents.has(row) || !pull.base || pull.state === 'merged') continue;
    const base = living.find((other) => other.row !== row && other.row.branch === pull.base);
    if (base) parents.set(row, base.row);
  }
  return parents;
}

/** Each row is followed by those that build on it. */
function stackOrder(rows: WorktreeRow[], parents: ReadonlyMap<WorktreeRow, WorktreeRow>): WorktreeRow[] {
  const ordered = new Set<WorktreeRow>();
  const visit = (row: WorktreeRow) => {
    if (ordered.has(row)) return;
    ordered.add(row);
    rows.filter((other) => parents.get(other) === row).forEach(visit);
  };
  rows.filter((row) => !rows.includes(parents.get(row)!)).forEach(visit);
  rows.forEach(visit);
  return [...ordered];
}

/** The repository's own checkout always stands on top, and by itself. */
export function pinBase(blocks: RowBlock[]): RowBlock[] {
  const pinned: RowBlock[] = [];
  const others = blocks.flatMap((block): RowBlock[] => {
    if (block.kind === 'row') {
      if (!block.row.main) return [block];
      pinned.push(block);
      return [];
    }
    const rows = block.rows.filter((row) => !row.main);
    for (const row of block.rows) if (row.main) pinned.push({ kind: 'row', row });
    if (rows.length === block.rows.length) return [block];
    return rows.length > 1 ? [{ ...block, rows }] : rows.map((row) => ({ kind: 'row', row }));
  });
  return [...pinned, ...others];
}

export const rowsOf = (block: RowBlock): WorktreeRow[] => (block.kind === 'row' ? [block.row] : block.rows);

export const pinnedBlocks = ([first]: RowBlock[]): number => Number(first?.kind === 'row' && first.row.main);

/** The index of the block that holds a row, or -1. */
export const blockOf = (blocks: RowBlock[], path: string): number =>
  blocks.findIndex((block) => rowsOf(block).some((row) => row.path === path));

/** Where a block dropped in front of the one at `at` ends up: it has left its own place by then. */
export const dropTarget = (from: number, at: number): number => (at > from ? at - 1 : at);

/** The rows in the new order. */
export function moveBlock(blocks: RowBlock[], from: number, to: number): WorktreeRow[] {
  const moved = blocks[from];
  const others = blocks.toSpliced(from, moved ? 1 : 0);
  const place = Math.min(Math.max(to, 0), others.length);
  return (moved ? others.toSpliced(place, 0, moved) : others).flatMap(rowsOf);
}
