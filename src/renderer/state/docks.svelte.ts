/**
 * The tool windows around the panes: two side docks and the bottom panel. Stripes, keys, seams and agents call
 * these. Callers name a view, never a side.
 */
import type { BottomView } from './sections.ts';
import { LEFT_WIDTH_DEFAULT, RIGHT_WIDTH_DEFAULT } from './stored-layout.ts';
import { TabState } from './tabs.svelte.ts';

export type DockSide = 'left' | 'right';
export type LeftView = 'worktrees' | 'tasks' | 'pulls';
export type RightView = 'files' | 'commit' | 'history' | 'notes';
export type SideView = LeftView | RightView;
export type PanelZoom = 'split' | 'center' | 'full';

const LEFT_VIEWS: readonly SideView[] = ['worktrees', 'tasks', 'pulls'] satisfies LeftView[];

function isLeftView(view: SideView): view is LeftView {
  return LEFT_VIEWS.includes(view);
}

function dockOf(view: SideView): DockSide {
  return isLeftView(view) ? 'left' : 'right';
}

function defaultDockWidth(side: DockSide): number {
  return side === 'left' ? LEFT_WIDTH_DEFAULT : RIGHT_WIDTH_DEFAULT;
}

export class DockState extends TabState {
  leftView = $state<LeftView>('worktrees');
  rightView = $state<RightView>('files');
  leftVisible = $state(true);
  rightVisible = $state(false);
  panelZoom = $state<PanelZoom>('split');
  /** What a full panel hid, to be given back. */
  docksBeforeZoom = { left: true, right: true };
  lastToolArea = $state<DockSide | 'bottom'>('left');
  /** Somebody asked for this view, and means to go on in it: it takes the keyboard. */
  wantedView = $state<SideView | null>(null);

  dockView(side: DockSide): SideView {
    return side === 'left' ? this.leftView : this.rightView;
  }

  dockVisible(side: DockSide): boolean {
    return side === 'left' ? this.leftVisible : this.rightVisible;
  }

  isSideOpen(view: SideView): boolean {
    const side = dockOf(view);
    return this.dockVisible(side) && this.dockView(side) === view;
  }

  setDockWidth(side: DockSide, width: number): void {
    if (side === 'left') this.leftWidth = width;
    else this.rightWidth = width;
  }

  resetDockWidth(side: DockSide): void {
    this.setDockWidth(side, defaultDockWidth(side));
    this.persistLayout();
  }

  resetPanelHeight(): void {
    this.panelHeight = null;
    this.persistLayout();
  }

  setDockVisible(side: DockSide, visible: boolean): void {
    if (side === 'left') this.leftVisible = visible;
    else this.rightVisible = visible;
  }

  /** Puts a view on its dock, shown or not. */
  setDockView(view: SideView): void {
    if (isLeftView(view)) this.leftView = view;
    else this.rightView = view;
  }

  /** A stripe button or its key: shows the view, or hides it when it is there. */
  toggleSide(view: SideView): void {
    // Behind a full panel nothing is there to hide.
    if (this.panelZoom === 'full' || !this.isSideOpen(view)) return this.showSide(view);
    this.lastToolArea = dockOf(view);
    this.setDockVisible(dockOf(view), false);
  }

  showSide(view: SideView): void {
    const side = dockOf(view);
    this.lastToolArea = side;
    this.#leaveFullPanel(side);
    this.setDockView(view);
    this.setDockVisible(side, true);
    this.wantedView = view;
    this.onSideShown(view);
  }

  /** Brings what a view says up to date as it is shown. */
  onSideShown(view: SideView): void {
    if (view === 'commit') this.app.refreshGitSoon();
    if (view === 'worktrees') {
      void this.app.refreshWorktrees();
      void this.app.refreshOtherWorkspaces();
    }
  }

  /** A dock is asked for, not the panes behind the panel: the panel keeps the middle. */
  #leaveFullPanel(side: DockSide): void {
    if (this.panelZoom !== 'full') return;
    this.docksBeforeZoom[side] = true;
    this.setPanelZoom('center');
  }

  /** With a chat in front it gives the projects back, rather than closing the dock that lists them both. */
  toggleWorkspaces(): void {
    if (this.app.activeChatId === null) return this.toggleSide('worktrees');
    this.app.leaveChat();
    this.showSide('worktrees');
  }

  async toggleChats(): Promise<void> {
    if (this.app.activeChatId !== null) return this.toggleSide('worktrees');
    this.showSide('worktrees');
    await this.app.showChats();
  }

  // The bottom panel

  toggleBottom(view: BottomView): void {
    if (this.panelVisible && this.bottomView === view) {
      this.lastToolArea = 'bottom';
      return this.closePanel();
    }
    this.showBottom(view);
  }

  showBottom(view: BottomView): void {
    this.lastToolArea = 'bottom';
    this.bottomView = view;
    this.panelVisible = true;
    if (view === 'run') this.app.appLogPaused = this.app.appLogAfterRestart = false;
    if (view === 'git' && this.app.commits.length === 0) void this.app.refreshLog();
    if (view === 'find') this.app.findFocus += 1;
  }

  openLedgraForAgent(): void {
    this.#openForAgent('run');
  }

  openProxyForAgent(): void {
    this.#openForAgent('proxy');
  }

  /** What the developer has there already, a paused log too, is left as it is. */
  #openForAgent(view: BottomView): void {
    if (!this.panelVisible || this.bottomView !== view) this.showBottom(view);
  }

  closePanel(): void {
    this.setPanelZoom('split');
    this.panelVisible = false;
  }

  /** "full" hides the docks, and any other size gives them back. */
  setPanelZoom(zoom: PanelZoom): void {
    if (zoom === this.panelZoom) return;
    if (zoom === 'full') {
      this.docksBeforeZoom = { left: this.leftVisible, right: this.rightVisible };
      this.leftVisible = this.rightVisible = false;
    } else if (this.panelZoom === 'full') {
      this.leftVisible = this.docksBeforeZoom.left;
      this.rightVisible = this.docksBeforeZoom.right;
    }
    this.panelZoom = zoom;
  }

  /** Hides the tool window that the developer looks at: the one used last, else another that is open. */
  hideActiveToolWindow(): void {
    const last = this.lastToolArea;
    if (last === 'bottom' && this.panelVisible) return this.closePanel();
    const sides: DockSide[] = last === 'left' ? ['left', 'right'] : ['right', 'left'];
    const side = (last === 'bottom' ? sides.slice(0, 1) : sides).find((candidate) => this.dockVisible(candidate));
    if (side) this.setDockVisible(side, false);
    else this.closePanel();
  }
}
