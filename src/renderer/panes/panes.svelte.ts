/** What a person does with the panes of the section on screen. The trees themselves are values (layout-tree.ts). */
import { type Asked, type Keyboard, paneOf } from '../keyboard/keyboard.svelte.ts';
import {
  findItem,
  insertItem,
  findGroup,
  setActive,
  type LayoutNode,
  type PaneItem,
  dropNewItem,
  equalizeSplit,
  gridLayout,
  groupRects,
  isPinned,
  makeGroup,
  moveItem,
  neighbourGroup,
  noteUse,
  pinItem,
  redistribute,
  resizeSplit,
  splitGroup,
  type Direction,
  type DropSpot,
  type Side,
} from './layout-tree.ts';
import type { Sections } from './sections.svelte.ts';

/** A tab on its way to another place, or a file from the project tree, which comes from no pane. */
export type DragPayload = { item: PaneItem; label: string; from: string | null };

export class Panes {
  start(): void {
    $effect.root(() => this.followTabUse());
  }

  /** By root: the tabs as they were last used, the latest first. */
  readonly tabHistory = new Map<string, string[]>();

  readonly isSplit = $derived.by(() => this.sections.paneGroups.length > 1);
  /** The chat in front of the panes. */
  activeChatId = $state<string | null>(null);

  constructor(
    private sections: Sections,
    private keyboard: Keyboard,
  ) {}

  #frontItem(kind: PaneItem['kind']): string | null {
    const group = this.sections.focusedGroup;
    const front = group?.items.find((item) => item.id === group.activeId);
    return front?.kind === kind ? front.id : null;
  }

  #bringToFront(kind: PaneItem['kind'], id: string | null): void {
    const holders = id === null ? [] : findItem(this.sections.layout, id).map(({ group }) => group.id);
    const holder = holders.find((groupId) => groupId === this.sections.focusedGroupId) ?? holders[0];
    if (id === null) this.sections.layout = setActive(this.sections.layout, this.sections.focusedGroup?.id ?? '', null);
    else if (!holder) this.placeItem(null, { kind, id });
    else
      this.sections.amend(this.sections.activeRoot, {
        tree: setActive(this.sections.layout, holder, id),
        focusedGroupId: holder,
      });
  }

  /** The document in front of the focused pane. */
  get activeTabId(): string | null {
    return this.#frontItem('file');
  }

  set activeTabId(id: string | null) {
    this.#bringToFront('file', id);
    if (id === null) return;
    this.leaveChat();
    this.keyboard.givePane();
  }

  /** The shell in front of the focused pane. */
  get activeTerminalId(): string | null {
    return this.#frontItem('terminal');
  }

  set activeTerminalId(id: string | null) {
    this.#bringToFront('terminal', id);
  }

  selectItem(groupId: string, itemId: string): void {
    // It may have closed since it was offered.
    const item = findGroup(this.sections.layout, groupId)?.items.find((held) => held.id === itemId);
    if (!item) return;
    this.leaveChat();
    this.sections.focusedGroupId = groupId;
    this.sections.setLayout(setActive(this.sections.layout, groupId, itemId));
    this.keyboard.givePane(groupId);
  }

  /** Puts a tab into a pane, or into the focused one when that pane is not there, and goes there. */
  placeItem(groupId: string | null, item: PaneItem, index?: number, asked?: Asked): void {
    this.showItem(groupId, item, index);
    this.keyboard.givePane(undefined, asked);
  }

  /** The same for whoever goes on where they are. */
  showItem(groupId: string | null, item: PaneItem, index?: number): void {
    this.leaveChat();
    const target = (groupId && findGroup(this.sections.layout, groupId)) || this.sections.focusedGroup;
    if (!target) return;
    this.sections.setLayout(insertItem(this.sections.layout, target.id, item, index));
    this.sections.focusedGroupId = target.id;
  }

  /**
   * For whoever has gone on to write elsewhere since they asked for it: it takes neither the keyboard nor the place of
   * what they write into. False: they wait for it, and nothing was done.
   */
  placeAside(asked: Asked, groupId: string | null, item: PaneItem): boolean {
    const target = (groupId && findGroup(this.sections.layout, groupId)) || this.sections.focusedGroup;
    if (!target || !this.keyboard.hasGoneOn(asked)) return false;
    const tree = insertItem(this.sections.layout, target.id, item);
    const isWrittenInto = this.keyboard.isFor(paneOf(target.id)) && target.activeId !== null;
    this.sections.setLayout(isWrittenInto ? setActive(tree, target.id, target.activeId) : tree);
    return true;
  }

  /** A new pane beside one. It shows the same document; a shell stands in one pane only. */
  splitPane(edge: Side, groupId = this.sections.focusedGroupId): void {
    const source = findGroup(this.sections.layout, groupId);
    if (!source) return;
    const front = source.items.find((item) => item.id === source.activeId);
    this.splitWith(makeGroup(front?.kind === 'file' ? [{ ...front }] : []), edge, source.id);
  }

  splitWith(fresh: LayoutNode, edge: Side, groupId: string): void {
    this.sections.setLayout(splitGroup(this.sections.layout, groupId, edge, fresh));
    this.sections.focusedGroupId = fresh.id;
    this.keyboard.givePane(fresh.id);
  }

  focusPane(direction: Direction): void {
    const neighbour = neighbourGroup(this.sections.layout, this.sections.focusedGroupId, direction);
    if (!neighbour) return;
    this.sections.focusedGroupId = neighbour;
    this.keyboard.givePane(neighbour);
  }

  togglePin(groupId: string, itemId: string): void {
    const group = findGroup(this.sections.layout, groupId);
    if (group) this.sections.setLayout(pinItem(this.sections.layout, groupId, itemId, !isPinned(group, itemId)));
  }

  /** The end of a drag over the panes. */
  applyDrop({ item, from }: DragPayload, spot: DropSpot): void {
    const before = this.sections.layout;
    const held = findItem(before, item.id).map(({ group }) => group.id);
    // The pane may have gone while the tab was in the air.
    if (!findGroup(before, spot.groupId)) return;
    const tree =
      from === null
        ? dropNewItem(before, spot, item)
        : moveItem(before, { groupId: from, itemId: item.id }, spot, item);
    this.sections.setLayout(tree);
    const holders = findItem(this.sections.layout, item.id).map(({ group }) => group.id);
    // Other panes may show it too. At an edge it gets one that was not there before.
    const target = holders.find((id) => !held.includes(id)) ?? holders.find((id) => id === spot.groupId) ?? holders[0];
    if (!target) return;
    this.sections.amend(this.sections.activeRoot, {
      tree: setActive(this.sections.layout, target, item.id),
      focusedGroupId: target,
    });
    this.keyboard.givePane(target);
    if (from === null) this.sections.owners.get(item.kind)?.open?.(item.id);
  }

  /** On every move of a seam's drag. */
  resizePane(splitId: string, seam: number, fraction: number): void {
    this.sections.layout = resizeSplit(this.sections.layout, splitId, seam, fraction);
  }

  /** At its end. */
  commitPaneSizes(): void {
    this.sections.persistLayout();
  }

  equalizePane(splitId: string): void {
    this.sections.setLayout(equalizeSplit(this.sections.layout, splitId));
  }

  // Whole arrangements: every open tab finds its place in them

  applyGrid(rows: number, columns: number): void {
    this.sections.setLayout(redistribute(this.sections.layout, gridLayout(rows, columns)));
  }

  matchesGrid(rows: number, columns: number): boolean {
    const rects = groupRects(this.sections.layout);
    const near = (length: number, count: number) => Math.abs(length - 1 / count) <= 0.001;
    return (
      rects.length === rows * columns && rects.every(({ width, height }) => near(width, columns) && near(height, rows))
    );
  }

  resetPanes(): void {
    const pane = makeGroup();
    this.sections.setLayout(redistribute(this.sections.layout, pane));
    this.sections.focusedGroupId = pane.id;
    this.keyboard.givePane(pane.id);
  }

  /** Keeps the order in which the tab switcher offers the tabs of a root. */
  followTabUse(): void {
    $effect(() => {
      const front = this.sections.focusedGroup?.activeId;
      if (!front || this.activeChatId !== null) return;
      this.tabHistory.set(
        this.sections.activeRoot,
        noteUse(this.tabHistory.get(this.sections.activeRoot) ?? [], front),
      );
    });
  }

  /** In front of the panes, which stay as they are. */
  showChat(id: string): void {
    this.activeChatId = id;
  }

  leaveChat(): void {
    this.activeChatId = null;
  }
}
