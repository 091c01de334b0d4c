/**
 * Closing tabs, stepping through them and the switcher of recent ones. What a person closes goes through
 * `askToClose`; the program's own moves call `closeItem`.
 */
import { nameOf } from '../files/paths.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { type Keyboard, paneOf } from '../keyboard/keyboard.svelte.ts';
import {
  findItem,
  findGroup,
  type LayoutNode,
  type PaneItem,
  closeGroup,
  moveItem,
  neighbourGroup,
  type Direction,
  itemsBeside,
  removeItem,
  type PaneGroup,
} from './layout-tree.ts';
import type { Panes } from './panes.svelte.ts';
import type { Sections, TabOwner } from './sections.svelte.ts';

export class Tabs {
  switcher = $state<{ entries: { groupId: string; item: PaneItem }[]; index: number } | null>(null);

  constructor(
    private notice: Notice,
    private sections: Sections,
    private keyboard: Keyboard,
    private panes: Panes,
  ) {}

  /** Closes a pane with all that is not pinned in it; when agents work there, only after a yes. */
  async closePane(groupId = this.sections.focusedGroupId): Promise<void> {
    const group = findGroup(this.sections.layout, groupId);
    if (!group) return;
    const ids = group.items.filter((item) => !item.pinned).map((item) => item.id);
    await this.#closeByHand(groupId, ids, () => this.closePaneNow(groupId));
  }

  closePaneNow(groupId: string): void {
    const group = findGroup(this.sections.layout, groupId);
    if (!group) return;
    const pinned = group.items.filter((item) => item.pinned);
    const others = group.items.filter((item) => !item.pinned);
    if (pinned.length > 0) {
      const neighbour = this.#neighbourOf(groupId);
      if (!neighbour) return others.forEach((item) => this.closeItem(groupId, item.id));
      const move = (tree: LayoutNode, item: PaneItem) =>
        moveItem(tree, { groupId, itemId: item.id }, { groupId: neighbour, edge: 'center' }, item);
      this.sections.setLayout(pinned.reduce(move, this.sections.layout));
    }
    // With pinned tabs alone the pane went with the last of them.
    if (!findGroup(this.sections.layout, groupId)) return;
    this.sections.setLayout(closeGroup(this.sections.layout, groupId));
    others.forEach((item) => this.#release(item));
  }

  #neighbourOf(groupId: string): string | undefined {
    const sides: Direction[] = ['left', 'right', 'up', 'down'];
    const beside = sides.map((side) => neighbourGroup(this.sections.layout, groupId, side)).find((id) => id !== null);
    return beside ?? this.sections.paneGroups.find((group) => group.id !== groupId)?.id;
  }

  /** What a tab is called, wherever it is listed. */
  itemLabel({ kind, id }: PaneItem): string {
    return this.sections.owners.get(kind)?.label(id) ?? (nameOf(id) || id);
  }

  /** What runs in the shells to be closed is being read; done once they are closed, or the question stands. */
  #asking: Promise<void> | null = null;

  /**
   * Runs a close at once, or after a yes when it would end what runs or lose what was typed.
   * @param close hears when that was asked for, or agreed to
   */
  async askToClose(ids: string[], close: (asked: number) => unknown, asked = performance.now()): Promise<void> {
    const owners = [...this.sections.owners.values()];
    const ask = ([owner, ...others]: TabOwner[], asked: number): void => {
      if (!owner) return void close(asked);
      const question = owner.question?.(ids) ?? null;
      if (question) this.notice.ask({ ...question, close: () => ask(others, performance.now()) });
      else ask(others, asked);
    };
    const looks = owners.flatMap((owner) => owner.look?.(ids) ?? []);
    if (looks.length === 0) return ask(owners, asked);
    this.#asking = Promise.all(looks)
      .then(() => ask(owners, asked))
      .finally(() => (this.#asking = null));
    await this.#asking;
  }

  /** Whoever closes what is in front of a pane goes on in what stands behind it. */
  #closeByHand(groupId: string, ids: string[], close: () => void): Promise<void> {
    const isFront = () => ids.includes(findGroup(this.sections.layout, groupId)?.activeId ?? '');
    const pressed = performance.now();
    if (isFront()) this.keyboard.setOut(paneOf(groupId), pressed);
    const closeNow = (asked: number) => {
      const goesOn = isFront();
      close();
      if (goesOn) this.keyboard.givePane(findGroup(this.sections.layout, groupId)?.id, asked);
    };
    return this.askToClose(ids, closeNow, pressed);
  }

  /** Takes a tab out of one pane. Its shell ends; its document goes when no pane shows it any more. */
  closeItem(groupId: string, itemId: string): void {
    const item = findGroup(this.sections.layout, groupId)?.items.find((held) => held.id === itemId);
    if (!item) return;
    this.sections.setLayout(removeItem(this.sections.layout, groupId, itemId));
    this.#release(item);
  }

  #release({ kind, id }: PaneItem): void {
    if (!this.sections.heldAnywhere(id)) this.sections.owners.get(kind)?.release(id);
  }

  /** Closes a document in one pane, the focused one before others. */
  closeTab(id: string): void {
    const holders = findItem(this.sections.layout, id).map(({ group }) => group);
    const group = holders.find((holder) => holder.id === this.sections.focusedGroupId) ?? holders[0];
    if (group) void this.requestCloseItem(group.id, id);
    else this.#release({ kind: 'file', id });
  }

  requestCloseItem(groupId: string, itemId: string): Promise<void> {
    return this.#closeByHand(groupId, [itemId], () => this.closeItem(groupId, itemId));
  }

  closeActiveTab(): void {
    // Pressed again, the key means the tab behind the one that is about to go.
    if (this.#asking) return void this.#asking.then(() => this.closeActiveTab());
    const group = this.sections.focusedGroup;
    const front = group?.items.find((item) => item.id === group.activeId);
    if (!group || !front) return;
    // The key is pressed by habit on whatever is in front; pinning is how a tab is kept.
    if (front.pinned) this.notice.refuse('Unpin the tab to close it.');
    else void this.requestCloseItem(group.id, front.id);
  }

  closeOtherTabs(itemId: string, groupId = this.sections.focusedGroupId): Promise<void> {
    return this.#closeIn(groupId, (group) => group.items.filter((item) => item.id !== itemId), itemId);
  }

  closeTabsToSide(itemId: string, side: 'left' | 'right', groupId = this.sections.focusedGroupId): Promise<void> {
    return this.#closeIn(groupId, (group) => itemsBeside(group, itemId, side), itemId);
  }

  closeAllTabs(groupId = this.sections.focusedGroupId): Promise<void> {
    return this.#closeIn(groupId, (group) => group.items);
  }

  /** Closes what is not pinned among some tabs of a pane, asking once for all; `kept` comes to the front. */
  async #closeIn(groupId: string, choose: (group: PaneGroup) => PaneItem[], kept?: string): Promise<void> {
    const group = findGroup(this.sections.layout, groupId);
    if (!group || (kept !== undefined && !group.items.some((item) => item.id === kept))) return;
    const ids = choose(group).flatMap((item) => (item.pinned ? [] : [item.id]));
    await this.#closeByHand(groupId, ids, () => {
      ids.forEach((id) => this.closeItem(groupId, id));
      if (kept !== undefined) this.panes.selectItem(groupId, kept);
    });
  }

  /** The next or previous tab of the focused pane, around its ends. */
  stepTab(step: 1 | -1): void {
    const group = this.sections.focusedGroup;
    if (!group || group.items.length === 0) return;
    const at = Math.max(
      0,
      group.items.findIndex((item) => item.id === group.activeId),
    );
    const next = group.items.at((at + step) % group.items.length);
    if (next) this.panes.selectItem(group.id, next.id);
  }

  /** Opens the list of this root's tabs by their last use, or moves on in it. */
  openSwitcher(backward = false): void {
    const step = backward ? -1 : 1;
    if (this.switcher) return this.moveSwitcher(step);
    const focusedFirst = this.sections.paneGroups.toSorted(
      (a, b) => Number(b.id === this.sections.focusedGroupId) - Number(a.id === this.sections.focusedGroupId),
    );
    const owners = new Map(
      focusedFirst
        .flatMap((group) => group.items.map((item) => ({ groupId: group.id, item })))
        .reverse()
        .map((entry) => [entry.item.id, entry] as const),
    );
    const inOrder = this.sections.paneGroups.flatMap((group) => group.items.map((item) => item.id));
    const ids = new Set([...(this.panes.tabHistory.get(this.sections.activeRoot) ?? []), ...inOrder]);
    const entries = [...ids].flatMap((id) => owners.get(id) ?? []);
    if (entries.length > 1) this.switcher = { entries, index: backward ? entries.length - 1 : 1 };
  }

  moveSwitcher(step: number): void {
    if (!this.switcher) return;
    const count = this.switcher.entries.length;
    this.switcher.index = (((this.switcher.index + step) % count) + count) % count;
  }

  commitSwitcher(index = this.switcher?.index ?? -1): void {
    const entry = this.switcher?.entries[index];
    this.switcher = null;
    if (entry) this.panes.selectItem(entry.groupId, entry.item.id);
  }

  closeSwitcher(): void {
    this.switcher = null;
  }
}
