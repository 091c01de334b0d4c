/** How the developer has arranged the checkouts: kept by the window, unknown to git. */
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { readJson, writeText } from '../state/storage.ts';
import { KEEP_AWAKE_KEY, markOf, type MarkStyle, readKeptAwake, readMarks, WORKTREE_MARK_KEY } from './marks.ts';
import {
  baseFirst,
  moveBlock,
  type Orders,
  orderRows,
  pinnedBlocks,
  readOrder,
  type RowBlock,
  WORKTREE_ORDER_KEY,
} from './row-order.ts';

/** Worktrees that were made without an agent: none is started there unasked. */
const NO_AGENT_KEY = 'tarvik.worktrees.noAgent';

const without = <T>(entries: Readonly<Record<string, T>>, path: string): Record<string, T> =>
  Object.fromEntries(Object.entries(entries).filter(([other]) => other !== path));

export class Arrangement {
  #orders = $state.raw<Orders>(readOrder(readJson(WORKTREE_ORDER_KEY)));
  marks = $state.raw<Readonly<Record<string, MarkStyle>>>(readMarks(readJson(WORKTREE_MARK_KEY)));
  /** The checkouts whose agents keep the computer awake. */
  keptAwake = $state.raw<readonly string[]>(readKeptAwake(readJson(KEEP_AWAKE_KEY)));
  #withoutAgent: readonly string[] = readKeptAwake(readJson(NO_AGENT_KEY));

  /**
   * In the developer's order, the repository's own checkout on top.
   * @param repository its folder: a bare one has no checkout of its own, by which the others are known
   */
  arranged(rows: WorktreeRow[], repository: string | null): WorktreeRow[] {
    const key = rows.find((row) => row.main)?.path ?? repository;
    return baseFirst(orderRows(rows, key === null ? [] : this.#orders[key]));
  }

  /** Moves a row, or a stack of rows, to the place of another. */
  moveBlock(blocks: RowBlock[], repository: string | null, from: number, to: number): void {
    const pinned = pinnedBlocks(blocks);
    const [first] = blocks;
    const key = first?.kind === 'row' && first.row.main ? first.row.path : repository;
    if (key === null || from < pinned) return;
    const paths = moveBlock(blocks, from, Math.max(to, pinned)).map((row) => row.path);
    this.#setOrders({ ...this.#orders, [key]: paths });
  }

  #setOrders(orders: Orders): void {
    this.#orders = orders;
    writeText(WORKTREE_ORDER_KEY, JSON.stringify(orders));
  }

  /** Null takes the mark away. */
  setMark(path: string, mark: MarkStyle | null): void {
    const valid = markOf(mark);
    this.marks = valid ? { ...this.marks, [path]: valid } : without(this.marks, path);
    writeText(WORKTREE_MARK_KEY, JSON.stringify(this.marks));
  }

  setKeptAwake(path: string, on: boolean): void {
    const others = this.keptAwake.filter((kept) => kept !== path);
    this.keptAwake = on ? [...others, path] : others;
    writeText(KEEP_AWAKE_KEY, JSON.stringify(this.keptAwake));
  }

  hasNoAgent(path: string): boolean {
    return this.#withoutAgent.includes(path);
  }

  setNoAgent(path: string, on: boolean): void {
    if (this.hasNoAgent(path) === on) return;
    this.#withoutAgent = on ? [...this.#withoutAgent, path] : this.#withoutAgent.filter((other) => other !== path);
    writeText(NO_AGENT_KEY, JSON.stringify(this.#withoutAgent));
  }

  /** A checkout has another folder now. */
  move(from: string, to: string): void {
    const { [from]: mark } = this.marks;
    const isAwake = this.keptAwake.includes(from);
    const isWithoutAgent = this.hasNoAgent(from);
    const renamed = (paths: readonly string[]) => paths.map((path) => (path === from ? to : path));
    const orders = Object.entries(this.#orders).map(([main, paths]) => [main, renamed(paths)]);
    this.forget(from);
    this.#setOrders(Object.fromEntries(orders));
    if (mark) this.setMark(to, mark);
    if (isAwake) this.setKeptAwake(to, true);
    this.setNoAgent(to, isWithoutAgent);
  }

  /** A worktree made later in the same folder is a new one. */
  forget(path: string): void {
    if (this.marks[path]) this.setMark(path, null);
    if (this.keptAwake.includes(path)) this.setKeptAwake(path, false);
    this.setNoAgent(path, false);
    const orders = Object.entries(this.#orders);
    if (!orders.some(([, paths]) => paths.includes(path))) return;
    this.#setOrders(Object.fromEntries(orders.map(([main, paths]) => [main, paths.filter((other) => other !== path)])));
  }
}
