/**
 * Panes and tabs of the section on screen. Views of panes, the keymap, drags and the tab switcher call these;
 * the trees themselves are values (layout-tree.ts). A change that is to last goes through `setLayout`; a seam on
 * its way writes `layout` and stores once when it is let go.
 */
import type { Question } from './close-questions.ts';
import {
  allGroups,
  equalizeSplit,
  findGroup,
  insertItem,
  noteUse,
  resizeSplit,
  setActive,
  type LayoutNode,
  type PaneItem,
} from './layout-tree.ts';
import { ShellState } from './shell.svelte.ts';

/** The one question the window asks before work is closed. */
export type CloseQuestion = {
  question: Question;
  /** The agents it is about, one for each of their tabs. */
  agents: string[];
  close: () => unknown;
};

export class PaneState extends ShellState {
  closeQuestion = $state.raw<CloseQuestion | null>(null);
  switcher = $state<{ entries: { groupId: string; item: PaneItem }[]; index: number } | null>(null);
  /** By root: the tabs as they were last used, the latest first. */
  readonly tabHistory = new Map<string, string[]>();

  get isSplit(): boolean {
    return this.paneGroups.length > 1;
  }

  setLayout(tree: LayoutNode): void {
    this.amend(this.activeRoot, { tree, focusedGroupId: focusIn(tree, this.focusedGroupId) });
    this.persistLayout();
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
    if (!findGroup(this.layout, groupId)) return;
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
