/**
 * The first family of the store: the open folder, the sections and what is kept of them, and the look of the
 * window. Each later family extends the one before it (see app-state.svelte.ts for the order).
 *
 * To add to the store: put the member into the family that owns its subject. A family reaches members of later
 * ones through `this.app`. Constructors only set fields, since those of later families do not exist yet; what
 * must happen once at page start is a method that `start()` of `AppState` calls.
 */
import type { LinkedPicture, OpenedWorkspace } from '../../shared/folder.ts';
import type { ThemeMode } from '../../shared/theme.ts';
import type { AppState } from './app-state.svelte.ts';
import { findItem, insertItem, allGroups, findGroup, setActive } from './layout-tree.ts';
import type { LayoutNode, PaneItem } from './layout-tree.ts';
import { OperationHistory } from './operation-history.svelte.ts';
import type { RestoredWindow } from './restored-window.ts';
import { freshSection, restoredSections, type BottomView, type Section } from './sections.ts';
import * as settings from './settings.ts';
import { writeText } from './storage.ts';
import { LAYOUT_KEY, NO_ROOT, packSections, shellIds, type Sections } from './stored-layout.ts';
import { packShells, SHELLS_KEY, type StoredShell } from './stored-shells.ts';
import { inside } from './workspaces-list.ts';

/** How long output of unseen shells gathers before views are told. */
const UNREAD_TICK = 500;
const FLASH_MS = 2_600;

export class ShellState {
  /** The whole store, for members of later families. */
  protected get app(): AppState {
    return this as unknown as AppState;
  }

  /** What the undo key takes back outside the editor. */
  readonly history = new OperationHistory();

  workspace = $state<OpenedWorkspace | null>(null);
  recentFolders = $state<string[]>([]);
  favouriteFolders = $state<string[]>([]);
  /** The launch still reopens the last project: no welcome screen flashes up meanwhile. */
  reopening = $state(false);
  /** The name of the project or worktree that the window is moving to. */
  switchingTo = $state<string | null>(null);

  /** By checkout root; replaced whole, never edited in place. */
  sections = $state.raw<Sections<Section>>(new Map());
  activeRoot = $state(NO_ROOT);

  leftWidth = $state(0);
  rightWidth = $state(0);
  panelHeight = $state<number | null>(null);
  deviceWidth = $state<number | null>(null);

  statusMessage = $state('');
  imagePreview = $state.raw<LinkedPicture | null>(null);

  keymapHelpOpen = $state(false);
  settingsOpen = $state(false);
  settingsPage = $state<'editor' | 'appearance' | 'keymap' | 'agents' | 'tools' | 'github' | 'about'>('editor');

  themeMode = $state(settings.readStoredThemeMode());
  systemDark = $state(settings.SYSTEM_DARK?.matches ?? true);
  skin = $state(settings.readStoredSkin());
  termBorder = $state(settings.readStoredColor(settings.TERM_BORDER_KEY, settings.TERM_BORDER_DEFAULT));
  termTitle = $state(settings.readStoredColor(settings.TERM_TITLE_KEY, settings.TERM_TITLE_DEFAULT));

  /** Set once the main process quits: the shells that end with it are to come back at the next launch. */
  quitting = false;
  storedShellsText: string | null = null;

  /** What each shell printed while it was off screen, in characters. Views watch `unreadTick` instead. */
  readonly unreadBytes = new Map<string, number>();
  unreadTick = $state(0);
  unreadTimer: ReturnType<typeof setTimeout> | null = null;

  constructor({ layout }: RestoredWindow) {
    this.sections = restoredSections(layout.sections);
    this.leftWidth = layout.leftWidth;
    this.rightWidth = layout.rightWidth;
    this.panelHeight = layout.panelHeight;
    this.deviceWidth = layout.deviceWidth;
  }

  get theme(): 'dark' | 'light' {
    if (this.themeMode === 'system') return this.systemDark ? 'dark' : 'light';
    return this.themeMode;
  }

  protected followSystemTheme(): void {
    settings.SYSTEM_DARK?.addEventListener('change', (event) => (this.systemDark = event.matches));
  }

  setThemeMode(mode: ThemeMode): void {
    this.themeMode = mode;
    writeText(settings.THEME_KEY, mode);
  }

  setSkin(skin: settings.Skin): void {
    this.skin = skin;
    writeText(settings.SKIN_KEY, skin);
  }

  toggleSkin(): void {
    this.setSkin(this.skin === 'terminal' ? 'panels' : 'terminal');
  }

  // A colour control reports all the while it is dragged, and the window shows each colour at once.
  setTermBorder(color: string): void {
    this.termBorder = color;
    writeText(settings.TERM_BORDER_KEY, color);
  }

  setTermTitle(color: string): void {
    this.termTitle = color;
    writeText(settings.TERM_TITLE_KEY, color);
  }

  resetTermColors(): void {
    this.setTermBorder(settings.TERM_BORDER_DEFAULT);
    this.setTermTitle(settings.TERM_TITLE_DEFAULT);
  }

  /** A passing message in the status bar. */
  flash(message: string): void {
    this.statusMessage = message;
    clearTimeout(this.#flashTimer);
    this.#flashTimer = setTimeout(() => (this.statusMessage = ''), FLASH_MS);
  }
  #flashTimer: ReturnType<typeof setTimeout> | undefined;

  // Sections

  // Derived one by one: what reads the focused pane must not run again for every move of a seam.
  readonly #here = $derived(this.sections.get(this.activeRoot) ?? this.sections.get(NO_ROOT) ?? freshSection());
  readonly #layout = $derived(this.#here.tree);
  readonly #focusedGroupId = $derived(this.#here.focusedGroupId);
  readonly #panelVisible = $derived(this.#here.panelVisible);
  readonly #bottomView = $derived(this.#here.bottomView);

  /** The section on screen. */
  get here(): Section {
    return this.#here;
  }

  amend(root: string, patch: Partial<Section>): void {
    const section = { ...(this.sections.get(root) ?? freshSection()), ...patch };
    this.sections = new Map(this.sections).set(root, section);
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

  readonly paneGroups = $derived(allGroups(this.layout));
  readonly focusedGroup = $derived(
    this.paneGroups.find((group) => group.id === this.focusedGroupId) ?? this.paneGroups[0] ?? null,
  );

  /** Every shell in the panes on screen, in front or behind another tab. */
  readonly visibleTerminals = $derived(new Set(shellIds(this.layout)));

  /** Every document that some section shows, on screen or not. */
  get filesInSections(): Set<string> {
    const groups = [...this.sections.values()].flatMap((section) => allGroups(section.tree));
    return new Set(
      groups.flatMap((group) => group.items.filter((item) => item.kind === 'file').map((item) => item.id)),
    );
  }

  /** How many panes show it, on screen or not. */
  holdersOf(itemId: string): number {
    return [...this.sections.values()].reduce((count, { tree }) => count + findItem(tree, itemId).length, 0);
  }

  /** A document stays open until the last pane that shows it lets go. */
  heldAnywhere(itemId: string): boolean {
    return this.holdersOf(itemId) > 0;
  }

  #frontItem(kind: PaneItem['kind']): string | null {
    const group = this.focusedGroup;
    const front = group?.items.find((item) => item.id === group.activeId);
    return front?.kind === kind ? front.id : null;
  }

  #bringToFront(kind: PaneItem['kind'], id: string | null): void {
    const holders = id === null ? [] : findItem(this.layout, id).map(({ group }) => group.id);
    const holder = holders.find((groupId) => groupId === this.focusedGroupId) ?? holders[0];
    if (id === null) this.layout = setActive(this.layout, this.focusedGroup?.id ?? '', null);
    else if (!holder) this.app.placeItem(null, { kind, id });
    else this.amend(this.activeRoot, { tree: setActive(this.layout, holder, id), focusedGroupId: holder });
  }

  /** The document in front of the focused pane. */
  get activeTabId(): string | null {
    return this.#frontItem('file');
  }
  set activeTabId(id: string | null) {
    this.#bringToFront('file', id);
  }

  /** The shell in front of the focused pane. */
  get activeTerminalId(): string | null {
    return this.#frontItem('terminal');
  }
  set activeTerminalId(id: string | null) {
    this.#bringToFront('terminal', id);
  }

  /** Puts a tab into a root's section, on screen or not; in the background it waits behind the tab in front. */
  placeInSection(root: string, item: PaneItem, background = false): void {
    const section = this.sections.get(root) ?? freshSection();
    const target = findGroup(section.tree, section.focusedGroupId) ?? allGroups(section.tree)[0];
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
    this.markRead(root);
    this.persistLayout();
  }

  /** Gives a section that holds nothing its agent, or a shell; once, so that what is closed there stays closed. */
  async fill(root: string): Promise<void> {
    const section = this.sections.get(root);
    if (!section || allGroups(section.tree).some((group) => group.items.length > 0)) return;
    if (this.app.resumeOwed.has(root) || (await this.app.openWorktreeAgent(root))) return;
    await this.app.newTerminal({ root, cwd: root, background: true });
  }

  // Output of shells that nobody looks at

  /** Runs for every chunk that any shell prints. */
  noteOutput(terminalId: string, characters: number): void {
    if (this.visibleTerminals.has(terminalId)) return;
    this.unreadBytes.set(terminalId, (this.unreadBytes.get(terminalId) ?? 0) + characters);
    this.unreadTimer ??= setTimeout(() => {
      this.unreadTimer = null;
      this.unreadTick += 1;
    }, UNREAD_TICK);
  }

  markRead(root: string): void {
    const folders = new Map(this.app.terminals.map((terminal) => [terminal.id, terminal.cwd]));
    for (const id of this.unreadBytes.keys()) {
      const folder = folders.get(id);
      if (folder === undefined || inside(folder, root)) this.unreadBytes.delete(id);
    }
    this.unreadTick += 1;
  }

  /** How much the shells of a worktree printed since anyone looked at them. */
  worktreeUnread(row: { path: string }): number {
    void this.unreadTick;
    return this.app.terminals
      .filter((terminal) => this.app.onRow(terminal, row.path))
      .reduce((sum, terminal) => sum + (this.unreadBytes.get(terminal.id) ?? 0), 0);
  }

  // What is kept between launches

  persistLayout(): void {
    if (this.quitting) return;
    const live = new Set(this.app.terminals.map((terminal) => terminal.id));
    const sections = packSections(this.sections, (id) => live.has(id) || this.app.pendingShells.has(id));
    const { leftWidth, rightWidth, panelHeight, deviceWidth } = this;
    const stored = { leftWidth, rightWidth, panelHeight, deviceWidth, sections: Object.fromEntries(sections) };
    writeText(LAYOUT_KEY, JSON.stringify(stored));
    this.storeShells(sections);
  }

  /** Keeps, for each stored shell tab, what it takes to start its shell again. */
  storeShells(sections: Sections): void {
    const kept = new Set([...sections.values()].flatMap((section) => shellIds(section.tree)));
    const live = new Map<string, StoredShell>();
    for (const { id, cwd, title } of this.app.terminals) {
      if (!kept.has(id)) continue;
      const agent = this.app.terminalAgents.get(id) ?? null;
      const session = agent === 'claude' ? (this.app.claudeSessionIds.get(id) ?? null) : null;
      live.set(id, { cwd, title, agent, session });
    }
    const pending = new Map([...this.app.pendingShells].filter(([id]) => kept.has(id)));
    const text = packShells(live, pending);
    // Most changes of the layout leave the shells as they were.
    if (text !== this.storedShellsText && writeText(SHELLS_KEY, text)) this.storedShellsText = text;
  }
}
