/**
 * The tabs of every checkout root: where they stand, which is in front, and what is kept of that for the next launch.
 * What a tab shows is its owner's business. A change that is to last goes through `setLayout`; a seam on its way writes
 * `layout` and stores once when it is let go.
 */
import type { RestoredWindow } from '../state/restored-window.ts';
import { writeText } from '../state/storage.ts';
import { Listeners } from '../state/listeners.ts';
import { movedPath } from '../../shared/paths.ts';
import type { CloseQuestion } from '../frame/notice.svelte.ts';
import type { BottomView } from '../docks/tool-windows.ts';
import {
  findItem,
  insertItem,
  allGroups,
  findGroup,
  setActive,
  type LayoutNode,
  type PaneItem,
  hasItem,
  hasSelection,
  hasTabs,
  removeItemEverywhere,
  renameItems,
} from './layout-tree.ts';
import { freshSection, restoredSections, type Section } from './section.ts';
import { FOCUSED_KEY, LAYOUT_KEY, NO_ROOT, packSections, type ByRoot, type StoredLayout } from './stored-layout.ts';

/** What the panes ask about the tabs of one kind. */
export type TabOwner = {
  label(id: string): string;
  /** Its tab was put into a pane by hand: a file dragged out of the tree. */
  open?(id: string): void;
  /** Finds out anew what the question is about; null when that is known. */
  look?(ids: string[]): Promise<unknown> | null;
  /** What would be ended or lost if these tabs, of whatever kind, were closed; null when nothing would. */
  question?(ids: string[]): Omit<CloseQuestion, 'close'> | null;
  /** No pane shows it any more. */
  release(id: string): void;
  /** Whether its tab is there at the next launch; always when absent. */
  lasts?(id: string): boolean;
  /** The arrangement was stored, with these sections. */
  stored?(sections: ByRoot): void;
};

export class Sections {
  readonly owners = new Map<PaneItem['kind'], TabOwner>();
  /** This root is on screen now. */
  readonly shown = new Listeners<[root: string]>();

  /** Replaced whole, never edited in place. */
  byRoot = $state.raw<ByRoot<Section>>(new Map());
  activeRoot = $state(NO_ROOT);

  leftWidth = $state(0);
  rightWidth = $state(0);
  panelHeight = $state<number | null>(null);
  deviceWidth = $state<number | null>(null);

  /** Set once the main process quits: the shells that end with it are to come back at the next launch. */
  quitting = false;

  // Derived one by one: what reads the focused pane must not run again for every move of a seam.
  readonly #here = $derived(this.byRoot.get(this.activeRoot) ?? this.byRoot.get(NO_ROOT) ?? freshSection());
  readonly #layout = $derived(this.#here.tree);
  readonly #focusedGroupId = $derived(this.#here.focusedGroupId);
  readonly #panelVisible = $derived(this.#here.panelVisible);
  readonly #bottomView = $derived(this.#here.bottomView);

  readonly #focusedPanes = $derived(
    JSON.stringify(Object.fromEntries([...this.byRoot].map(([root, section]) => [root, section.focusedGroupId]))),
  );

  readonly #hasTabs = $derived(hasTabs(this.layout));

  readonly paneGroups = $derived(allGroups(this.layout));
  readonly focusedGroup = $derived(
    this.paneGroups.find((group) => group.id === this.focusedGroupId) ?? this.paneGroups[0] ?? null,
  );

  constructor({ layout, focused }: RestoredWindow) {
    this.byRoot = restoredSections(layout.sections);
    this.leftWidth = layout.leftWidth;
    this.rightWidth = layout.rightWidth;
    this.panelHeight = layout.panelHeight;
    this.deviceWidth = layout.deviceWidth;
    // Whoever types goes on in the pane they were in: in another one a command would end up in a text.
    for (const [root, { tree }] of this.byRoot) {
      const pane = findGroup(tree, focused(root));
      if (pane) this.amend(root, { focusedGroupId: pane.id });
    }
  }

  start(): void {
    // At once, for after a crash there is no later.
    $effect.root(() => {
      $effect(() => {
        const focused = this.#focusedPanes;
        if (!this.quitting) writeText(FOCUSED_KEY, focused);
      });
      $effect(() => this.tellPlace());
    });
    tarvik.terminal.onQuitting(() => (this.quitting = true));
  }

  /** Who starts next finds its tabs again where they were used last. */
  tellPlace(): void {
    const [root, has] = [this.activeRoot, this.#hasTabs];
    if (root !== NO_ROOT && !this.quitting) tarvik.window.standsIn(root, has);
  }

  /** The section on screen. */
  get here(): Section {
    return this.#here;
  }

  amend(root: string, patch: Partial<Section>): void {
    const section = { ...(this.byRoot.get(root) ?? freshSection()), ...patch };
    this.byRoot = new Map(this.byRoot).set(root, section);
  }

  /** While a seam moves; `persistLayout` follows once it is let go. */
  resize(sizes: Partial<Omit<StoredLayout, 'sections'>>): void {
    Object.assign(this, sizes);
  }

  /** A folder has another path now: what its roots hold is there, under the new names. */
  moveRoots(from: string, to: string): void {
    const moved = (path: string) => movedPath(path, from, to);
    for (const [root, section] of this.byRoot) {
      const files = allGroups(section.tree).flatMap(({ items }) => items.map(({ id }) => [id, moved(id)] as const));
      const tree = renameItems(section.tree, new Map(files.filter(([id, path]) => id !== path)));
      if (moved(root) === root) {
        if (tree !== section.tree) this.amend(root, { tree });
        continue;
      }
      const there = this.byRoot.get(moved(root));
      this.forget(root);
      // Somebody may have been there already, and looks at it.
      if (!there || !hasSelection(there.tree)) this.amend(moved(root), { ...section, tree });
      else
        for (const { items } of allGroups(tree)) items.forEach((item) => this.placeInSection(moved(root), item, true));
    }
    this.activeRoot = moved(this.activeRoot);
    this.persistLayout();
  }

  forget(root: string): void {
    this.byRoot = new Map([...this.byRoot].filter(([other]) => other !== root));
  }

  get layout(): LayoutNode {
    return this.#layout;
  }

  /** Changes what is on screen only; `setLayout` also mends the focus and stores. */
  set layout(tree: LayoutNode) {
    this.amend(this.activeRoot, { tree });
  }

  get focusedGroupId(): string {
    return this.#focusedGroupId;
  }

  set focusedGroupId(focusedGroupId: string) {
    this.amend(this.activeRoot, { focusedGroupId });
  }

  focusGroup(groupId: string): void {
    if (groupId !== this.focusedGroupId && findGroup(this.layout, groupId)) this.focusedGroupId = groupId;
  }

  get panelVisible(): boolean {
    return this.#panelVisible;
  }

  set panelVisible(panelVisible: boolean) {
    this.amend(this.activeRoot, { panelVisible });
  }

  get bottomView(): BottomView {
    return this.#bottomView;
  }

  set bottomView(bottomView: BottomView) {
    this.amend(this.activeRoot, { bottomView });
  }

  /** Every document that some section shows, on screen or not. */
  get filesInSections(): Set<string> {
    const groups = [...this.byRoot.values()].flatMap((section) => allGroups(section.tree));
    return new Set(
      groups.flatMap((group) => group.items.filter((item) => item.kind === 'file').map((item) => item.id)),
    );
  }

  /** Whether a tab's id means another thing in each checkout. */
  isLocal: (itemId: string) => boolean = () => false;

  /** How many panes show it, on screen or not. */
  holdersOf(itemId: string): number {
    const sections = this.isLocal(itemId) ? [this.here] : [...this.byRoot.values()];
    return sections.reduce((count, { tree }) => count + findItem(tree, itemId).length, 0);
  }

  /** A document stays open until the last pane that shows it lets go. */
  heldAnywhere(itemId: string): boolean {
    return this.holdersOf(itemId) > 0;
  }

  /** Puts a tab into a root's section, on screen or not; in the background it waits behind the tab in front. */
  placeInSection(root: string, item: PaneItem, background = false, pane = ''): void {
    const section = this.byRoot.get(root) ?? freshSection();
    const wanted = findGroup(section.tree, pane) ?? findGroup(section.tree, section.focusedGroupId);
    const target = wanted ?? allGroups(section.tree)[0];
    if (!target) return;
    let tree = insertItem(section.tree, target.id, item);
    if (background && target.activeId !== null) tree = setActive(tree, target.id, target.activeId);
    this.amend(root, { tree, ...(!background && { focusedGroupId: target.id }) });
    if (root === this.activeRoot) this.persistLayout();
  }

  /** Brings a root's section on screen. */
  activate(root: string): void {
    this.amend(root, { at: Date.now() });
    this.activeRoot = root;
    this.shown.tell(root);
    this.persistLayout();
  }

  // What is kept between launches

  persistLayout(): void {
    if (this.quitting) return;
    const sections = packSections(this.byRoot, ({ kind, id }) => this.owners.get(kind)?.lasts?.(id) ?? true);
    const { leftWidth, rightWidth, panelHeight, deviceWidth } = this;
    const stored = { leftWidth, rightWidth, panelHeight, deviceWidth, sections: Object.fromEntries(sections) };
    writeText(LAYOUT_KEY, JSON.stringify(stored));
    for (const owner of this.owners.values()) owner.stored?.(sections);
  }

  setLayout(tree: LayoutNode): void {
    this.amend(this.activeRoot, { tree, focusedGroupId: focusIn(tree, this.focusedGroupId) });
    this.persistLayout();
  }

  /** Takes a tab out of every section, on screen or not: what it showed is gone, or goes on in one of them alone. */
  removeEverywhere(itemId: string, kept?: string): void {
    for (const [root, { tree }] of this.byRoot) {
      if (root !== kept && hasItem(tree, itemId)) this.amend(root, { tree: removeItemEverywhere(tree, itemId) });
    }
    this.repairFocus();
  }

  /** For changes that reach sections off screen: a shell that ends where nobody looks. */
  repairFocus(): void {
    for (const [root, { tree, focusedGroupId }] of this.byRoot) {
      const focus = focusIn(tree, focusedGroupId);
      if (focus !== focusedGroupId) this.amend(root, { focusedGroupId: focus });
    }
  }
}

function focusIn(tree: LayoutNode, groupId: string): string {
  return (findGroup(tree, groupId) ?? allGroups(tree)[0])?.id ?? '';
}
