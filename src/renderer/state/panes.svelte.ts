/**
 * Panes and tabs of the section on screen. Views of panes, the keymap, drags and the tab switcher call these;
 * the trees themselves are values (layout-tree.ts). A change that is to last goes through `setLayout`; a seam on
 * its way writes `layout` and stores once when it is let go.
 */
import { folderOf } from '../files/paths.ts';
import { enterPane } from '../panes/enter-pane.ts';
import type { Question } from './close-questions.ts';
import {
  allGroups,
  closeGroup,
  dropNewItem,
  equalizeSplit,
  findGroup,
  findItem,
  gridLayout,
  groupRects,
  hasItem,
  insertItem,
  isPinned,
  makeGroup,
  moveItem,
  neighbourGroup,
  noteUse,
  pinItem,
  redistribute,
  removeItemEverywhere,
  resizeSplit,
  setActive,
  splitGroup,
  type Direction,
  type DropSpot,
  type LayoutNode,
  type PaneItem,
  type Side,
} from './layout-tree.ts';
import { ShellState } from './shell.svelte.ts';

/** The one question the window asks before work is closed. */
export type CloseQuestion = {
  question: Question;
  /** The agents it is about, one for each of their tabs. */
  agents: string[];
  close: () => unknown;
};

/** A tab on its way to another place, or a file from the project tree, which comes from no pane. */
export type DragPayload = { item: PaneItem; label: string; from: string | null };

export class PaneState extends ShellState {
  closeQuestion = $state.raw<CloseQuestion | null>(null);
  /** By root: the tabs as they were last used, the latest first. */
  readonly tabHistory = new Map<string, string[]>();

  readonly isSplit = $derived(this.paneGroups.length > 1);

  setLayout(tree: LayoutNode): void {
    this.amend(this.activeRoot, { tree, focusedGroupId: focusIn(tree, this.focusedGroupId) });
    this.persistLayout();
  }

  /** Takes a tab out of every section, on screen or not, when what it showed is gone. */
  removeEverywhere(itemId: string): void {
    for (const [root, { tree }] of this.sections) {
      if (hasItem(tree, itemId)) this.amend(root, { tree: removeItemEverywhere(tree, itemId) });
    }
    this.repairFocus();
  }

  /** For changes that reach sections off screen: a shell that ends where nobody looks. */
  repairFocus(): void {
    for (const [root, { tree, focusedGroupId }] of this.sections) {
      const focus = focusIn(tree, focusedGroupId);
      if (focus !== focusedGroupId) this.amend(root, { focusedGroupId: focus });
    }
  }

  focusGroup(groupId: string): void {
    if (groupId !== this.focusedGroupId && findGroup(this.layout, groupId)) this.focusedGroupId = groupId;
  }

  isTerminal(id: string): boolean {
    return this.app.terminals.some((terminal) => terminal.id === id);
  }

  selectItem(groupId: string, itemId: string): void {
    // It may have closed since it was offered.
    if (!findItem(this.layout, itemId).some(({ group }) => group.id === groupId)) return;
    this.focusedGroupId = groupId;
    this.setLayout(setActive(this.layout, groupId, itemId));
    if (this.isTerminal(itemId)) this.app.focusTerminal(itemId);
  }

  /** Puts a tab into a pane, or into the focused one when that pane is not there. */
  placeItem(groupId: string | null, item: PaneItem, index?: number): void {
    this.app.leaveChat();
    const target = (groupId && findGroup(this.layout, groupId)) || this.focusedGroup;
    if (!target) return;
    this.setLayout(insertItem(this.layout, target.id, item, index));
    this.focusedGroupId = target.id;
  }

  /** A new pane beside one. It shows the same document; a shell stands in one pane only. */
  splitPane(edge: Side, groupId = this.focusedGroupId): void {
    const source = findGroup(this.layout, groupId);
    if (!source) return;
    const front = source.items.find((item) => item.id === source.activeId);
    this.#splitWith(makeGroup(front?.kind === 'file' ? [{ ...front }] : []), edge, source.id);
  }

  #splitWith(fresh: LayoutNode, edge: Side, groupId: string): void {
    this.setLayout(splitGroup(this.layout, groupId, edge, fresh));
    this.focusedGroupId = fresh.id;
  }

  /** Closes a pane with all that is not pinned in it; when agents work there, only after a yes. */
  closePane(groupId = this.focusedGroupId): void {
    const group = findGroup(this.layout, groupId);
    if (!group) return;
    const ids = group.items.filter((item) => !item.pinned).map((item) => item.id);
    this.app.askToClose(ids, () => this.closePaneNow(groupId));
  }

  closePaneNow(groupId: string): void {
    const group = findGroup(this.layout, groupId);
    if (!group) return;
    const pinned = group.items.filter((item) => item.pinned);
    const others = group.items.filter((item) => !item.pinned);
    if (pinned.length > 0) {
      const neighbour = this.#neighbourOf(groupId);
      if (!neighbour) return others.forEach((item) => this.app.closeItem(groupId, item.id));
      const move = (tree: LayoutNode, item: PaneItem) =>
        moveItem(tree, { groupId, itemId: item.id }, { groupId: neighbour, edge: 'center' }, item);
      this.setLayout(pinned.reduce(move, this.layout));
    }
    // With pinned tabs alone the pane went with the last of them.
    if (!findGroup(this.layout, groupId)) return;
    this.setLayout(closeGroup(this.layout, groupId));
    for (const { kind, id } of others) {
      if (kind === 'terminal') this.app.closeTerminal(id);
      else if (!this.heldAnywhere(id)) this.app.releaseTab(id);
    }
  }

  #neighbourOf(groupId: string): string | undefined {
    const sides: Direction[] = ['left', 'right', 'up', 'down'];
    const beside = sides.map((side) => neighbourGroup(this.layout, groupId, side)).find((id) => id !== null);
    return beside ?? this.paneGroups.find((group) => group.id !== groupId)?.id;
  }

  focusPane(direction: Direction): void {
    const neighbour = neighbourGroup(this.layout, this.focusedGroupId, direction);
    if (!neighbour) return;
    this.focusedGroupId = neighbour;
    enterPane(neighbour);
  }

  togglePin(groupId: string, itemId: string): void {
    const group = findGroup(this.layout, groupId);
    if (group) this.setLayout(pinItem(this.layout, groupId, itemId, !isPinned(group, itemId)));
  }

  /** The end of a drag over the panes. */
  applyDrop({ item, from }: DragPayload, spot: DropSpot): void {
    const before = this.layout;
    // The pane may have gone while the tab was in the air.
    if (!findGroup(before, spot.groupId)) return;
    const tree =
      from === null
        ? dropNewItem(before, spot, item)
        : moveItem(before, { groupId: from, itemId: item.id }, spot, item);
    this.setLayout(tree);
    const holders = findItem(this.layout, item.id).map(({ group }) => group.id);
    const target = holders.find((id) => id !== from) ?? holders[0];
    if (!target) return;
    this.amend(this.activeRoot, { tree: setActive(this.layout, target, item.id), focusedGroupId: target });
    if (this.isTerminal(item.id)) this.app.focusTerminal(item.id);
    if (from === null && item.kind === 'file') {
      this.app.rememberFile(item.id);
      void this.app.ensureTab(item.id);
    }
  }

  /** On every move of a seam's drag. */
  resizePane(splitId: string, seam: number, fraction: number): void {
    this.layout = resizeSplit(this.layout, splitId, seam, fraction);
  }

  /** At its end. */
  commitPaneSizes(): void {
    this.persistLayout();
  }

  equalizePane(splitId: string): void {
    this.setLayout(equalizeSplit(this.layout, splitId));
  }

  // Whole arrangements: every open tab finds its place in them

  applyGrid(rows: number, columns: number): void {
    this.setLayout(redistribute(this.layout, gridLayout(rows, columns)));
  }

  matchesGrid(rows: number, columns: number): boolean {
    const rects = groupRects(this.layout);
    const near = (length: number, count: number) => Math.abs(length - 1 / count) <= 0.001;
    return (
      rects.length === rows * columns && rects.every(({ width, height }) => near(width, columns) && near(height, rows))
    );
  }

  resetPanes(): void {
    const pane = makeGroup();
    this.setLayout(redistribute(this.layout, pane));
    this.focusedGroupId = pane.id;
  }

  // Shells in panes

  async newTerminalInPane(groupId = this.focusedGroupId): Promise<void> {
    this.app.leaveChat();
    await this.app.newTerminal({ pane: groupId });
  }

  /** A new pane with a shell in it. One that does not start leaves the panes as they were. */
  async splitTerminal(edge: Side, groupId = this.focusedGroupId): Promise<void> {
    const source = findGroup(this.layout, groupId);
    if (!source) return;
    if (source.items.length === 0) {
      await this.app.newTerminal({ pane: source.id });
      return;
    }
    const fresh = makeGroup();
    this.#splitWith(fresh, edge, source.id);
    if (await this.app.newTerminal({ pane: fresh.id })) return;
    if (findGroup(this.layout, fresh.id)) this.setLayout(closeGroup(this.layout, fresh.id));
    this.focusGroup(source.id);
  }

  /** Puts the keyboard into a shell: the one in front, else the nearest, else a new one. */
  showTerminal(): void {
    this.app.leaveChat();
    if (this.activeTerminalId) return this.app.focusTerminal(this.activeTerminalId);
    const shells = this.paneGroups.flatMap((group) =>
      group.items.filter((item) => item.kind === 'terminal').map((item) => ({ group, item })),
    );
    const [first] = shells;
    if (first) this.selectItem(first.group.id, first.item.id);
    else void this.newTerminalInPane();
  }

  // Files made from a pane

  /** Where a file made from a pane goes: beside what the pane shows. */
  paneDirectory(groupId: string): string | null {
    const root = this.workspace?.rootPath;
    if (root === undefined) return null;
    const group = findGroup(this.layout, groupId);
    const front = group?.items.find((item) => item.id === group.activeId);
    if (front?.kind === 'terminal') {
      return this.app.terminals.find((terminal) => terminal.id === front.id)?.cwd || root;
    }
    const tab = this.app.tabs.find((open) => open.id === front?.id);
    return tab?.kind === 'file' ? folderOf(tab.path) : root;
  }

  /** Makes the file on disk at once: everything about a document goes by its path. */
  async newFileInPane(groupId: string, name: string): Promise<void> {
    const directory = this.paneDirectory(groupId);
    if (!name.trim() || directory === null) return;
    const file = `${directory}/${name.trim()}`;
    if (this.app.tabs.some((tab) => tab.id === file)) return this.app.openFile(file, undefined, groupId);
    await this.app.createAt(directory, name.trim(), false, groupId);
  }

  answerCloseQuestion(yes: boolean): void {
    const question = this.closeQuestion;
    // Cleared first: what is confirmed may ask a question of its own.
    this.closeQuestion = null;
    if (yes) question?.close();
  }

  /** Keeps the order in which the tab switcher offers the tabs of a root. */
  protected followTabUse(): void {
    $effect(() => {
      const front = this.focusedGroup?.activeId;
      if (!front || this.app.activeChatId !== null) return;
      this.tabHistory.set(this.activeRoot, noteUse(this.tabHistory.get(this.activeRoot) ?? [], front));
    });
  }
}

function focusIn(tree: LayoutNode, groupId: string): string {
  return (findGroup(tree, groupId) ?? allGroups(tree)[0])?.id ?? '';
}
