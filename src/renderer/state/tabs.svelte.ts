/**
 * Closing tabs, stepping through them and the switcher of recent ones. What a person closes goes through
 * `askToClose`; the program's own moves call `closeItem`.
 */
import { nameOf } from '../files/paths.ts';
import { agentCloseQuestion, unsavedCloseQuestion } from './close-questions.ts';
import { findGroup, findItem, itemsBeside, removeItem, type PaneGroup, type PaneItem } from './layout-tree.ts';
import { PaneState } from './panes.svelte.ts';

export class TabState extends PaneState {
  switcher = $state<{ entries: { groupId: string; item: PaneItem }[]; index: number } | null>(null);

  /** What a tab is called, wherever it is listed. */
  itemLabel({ kind, id }: PaneItem): string {
    if (kind === 'terminal') return this.app.terminalLabel(id);
    return this.app.tabs.find((tab) => tab.id === id)?.name ?? (nameOf(id) || id);
  }

  /** Runs a close at once, or after a yes when it would end working agents or lose what was typed. */
  askToClose(ids: string[], close: () => unknown): void {
    const working = ids.filter((id) => this.app.terminalAgents.has(id));
    if (working.length === 0) return this.#askToDiscard(ids, close);
    const agents = working.map((id) => this.app.terminalAgents.get(id)!);
    const place = working.every((id) => this.app.isChatTerminal(id)) ? 'chat' : 'worktree';
    const question = agentCloseQuestion(agents, place);
    this.closeQuestion = { question, agents, close: () => this.#askToDiscard(ids, close) };
  }

  #askToDiscard(ids: string[], close: () => unknown): void {
    const names = this.app.lostWith(ids);
    if (names.length === 0) return void close();
    this.closeQuestion = { question: unsavedCloseQuestion(names), agents: [], close };
  }

  /** Takes a tab out of one pane. Its shell ends; its document goes when no pane shows it any more. */
  closeItem(groupId: string, itemId: string): void {
    const item = findGroup(this.layout, groupId)?.items.find((held) => held.id === itemId);
    if (!item) return;
    this.setLayout(removeItem(this.layout, groupId, itemId));
    if (item.kind === 'terminal') this.app.closeTerminal(itemId);
    else if (!this.heldAnywhere(itemId)) this.app.releaseTab(itemId);
  }

  /** Closes a document in one pane, the focused one before others. */
  closeTab(id: string): void {
    const holders = findItem(this.layout, id).map(({ group }) => group);
    const group = holders.find((holder) => holder.id === this.focusedGroupId) ?? holders[0];
    if (group) this.requestCloseItem(group.id, id);
    else this.app.releaseTab(id);
  }

  requestCloseItem(groupId: string, itemId: string): void {
    this.askToClose([itemId], () => this.closeItem(groupId, itemId));
  }

  closeActiveTab(): void {
    const group = this.focusedGroup;
    const front = group?.items.find((item) => item.id === group.activeId);
    if (!group || !front) return;
    // The key is pressed by habit on whatever is in front; pinning is how a tab is kept.
    if (front.pinned) this.flash('Unpin the tab to close it.');
    else this.requestCloseItem(group.id, front.id);
  }

  closeOtherTabs(itemId: string, groupId = this.focusedGroupId): void {
    this.#closeIn(groupId, (group) => group.items.filter((item) => item.id !== itemId), itemId);
  }

  closeTabsToSide(itemId: string, side: 'left' | 'right', groupId = this.focusedGroupId): void {
    this.#closeIn(groupId, (group) => itemsBeside(group, itemId, side), itemId);
  }

  closeAllTabs(groupId = this.focusedGroupId): void {
    this.#closeIn(groupId, (group) => group.items);
  }

  /** Closes what is not pinned among some tabs of a pane, asking once for all; `kept` comes to the front. */
  #closeIn(groupId: string, choose: (group: PaneGroup) => PaneItem[], kept?: string): void {
    const group = findGroup(this.layout, groupId);
    if (!group || (kept !== undefined && !group.items.some((item) => item.id === kept))) return;
    const ids = choose(group).flatMap((item) => (item.pinned ? [] : [item.id]));
    this.askToClose(ids, () => {
      ids.forEach((id) => this.closeItem(groupId, id));
      if (kept !== undefined) this.selectItem(groupId, kept);
    });
  }

  /** The next or previous tab of the focused pane, around its ends. */
  stepTab(step: 1 | -1): void {
    const group = this.focusedGroup;
    if (!group || group.items.length === 0) return;
    const at = Math.max(
      0,
      group.items.findIndex((item) => item.id === group.activeId),
    );
    const next = group.items.at((at + step) % group.items.length);
    if (next) this.selectItem(group.id, next.id);
  }

  /** Opens the list of this root's tabs by their last use, or moves on in it. */
  openSwitcher(backward = false): void {
    const step = backward ? -1 : 1;
    if (this.switcher) return this.moveSwitcher(step);
    // The same keys walk the chats, which have no list of their own.
    if (this.app.activeChatId !== null) return this.stepTab(step);
    const focusedFirst = this.paneGroups.toSorted(
      (a, b) => Number(b.id === this.focusedGroupId) - Number(a.id === this.focusedGroupId),
    );
    const owners = new Map(
      focusedFirst
        .flatMap((group) => group.items.map((item) => ({ groupId: group.id, item })))
        .reverse()
        .map((entry) => [entry.item.id, entry] as const),
    );
    const inOrder = this.paneGroups.flatMap((group) => group.items.map((item) => item.id));
    const ids = new Set([...(this.tabHistory.get(this.activeRoot) ?? []), ...inOrder]);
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
    if (entry) this.selectItem(entry.groupId, entry.item.id);
  }

  closeSwitcher(): void {
    this.switcher = null;
  }
}
