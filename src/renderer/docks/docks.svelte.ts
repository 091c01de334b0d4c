/**
 * The tool windows around the panes: two side docks and the bottom panel. Stripes, keys, seams and agents call
 * these. Callers name a view, never a side.
 */
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { BottomView } from '../panes/section.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { LEFT_WIDTH_DEFAULT, RIGHT_WIDTH_DEFAULT } from '../panes/stored-layout.ts';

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

export class Docks {
  /** Somebody asked for this view: what it says is brought up to date. */
  readonly shown = new Listeners<[view: SideView | BottomView]>();

  leftView = $state<LeftView>('worktrees');
  rightView = $state<RightView>('files');
  leftVisible = $state(true);
  rightVisible = $state(false);
  panelZoom = $state<PanelZoom>('split');
  /** What a full panel hid, to be given back. */
  docksBeforeZoom = { left: true, right: true };
  lastToolArea = $state<DockSide | 'bottom'>('left');

  constructor(
    private sections: Sections,
    private keyboard: Keyboard,
    private panes: Panes,
  ) {}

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
    if (side === 'left') this.sections.leftWidth = width;
    else this.sections.rightWidth = width;
  }

  resetDockWidth(side: DockSide): void {
    this.setDockWidth(side, defaultDockWidth(side));
    this.sections.persistLayout();
  }

  resetPanelHeight(): void {
    this.sections.panelHeight = null;
    this.sections.persistLayout();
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

  /** Its key: goes there, or hides it when the person is there already. */
  visitSide(view: SideView): void {
    if (this.panelZoom !== 'full' && this.isSideOpen(view) && this.keyboard.at !== view) this.keyboard.give(view);
    else this.toggleSide(view);
  }

  /** A stripe button: shows the view, or hides it when it is there. */
  toggleSide(view: SideView): void {
    // Behind a full panel nothing is there to hide.
    if (this.panelZoom === 'full' || !this.isSideOpen(view)) return this.showSide(view);
    this.lastToolArea = dockOf(view);
    this.setDockVisible(dockOf(view), false);
  }

  /** @param asked when; whoever writes elsewhere by now goes on there */
  showSide(view: SideView, asked = performance.now()): void {
    const side = dockOf(view);
    this.lastToolArea = side;
    this.#leaveFullPanel(side);
    this.setDockView(view);
    this.setDockVisible(side, true);
    if (!this.keyboard.hasGoneOn(asked)) this.keyboard.give(view);
    this.shown.tell(view);
  }

  /** A dock is asked for, not the panes behind the panel: the panel keeps the middle. */
  #leaveFullPanel(side: DockSide): void {
    if (this.panelZoom !== 'full') return;
    this.docksBeforeZoom[side] = true;
    this.setPanelZoom('center');
  }

  /** With a chat in front it gives the projects back, rather than closing the dock that lists them both. */
  toggleWorkspaces(): void {
    if (this.panes.activeChatId === null) return this.toggleSide('worktrees');
    this.panes.leaveChat();
    this.showSide('worktrees');
  }

  // The bottom panel

  visitBottom(view: BottomView): void {
    const isOpen = this.sections.panelVisible && this.sections.bottomView === view;
    if (isOpen && this.keyboard.at !== view) this.keyboard.give(view);
    else this.toggleBottom(view);
  }

  toggleBottom(view: BottomView): void {
    if (this.sections.panelVisible && this.sections.bottomView === view) {
      this.lastToolArea = 'bottom';
      return this.closePanel();
    }
    this.showBottom(view);
  }

  showBottom(view: BottomView): void {
    this.keyboard.give(view);
    this.#openBottom(view);
  }

  #openBottom(view: BottomView): void {
    this.lastToolArea = 'bottom';
    this.sections.bottomView = view;
    this.sections.panelVisible = true;
    this.shown.tell(view);
  }

  openLedgraForAgent(): void {
    this.#openForAgent('run');
  }

  openProxyForAgent(): void {
    this.#openForAgent('proxy');
  }

  /** What the developer has there already, a paused log too, is left as it is, and so is the keyboard. */
  #openForAgent(view: BottomView): void {
    if (!this.sections.panelVisible || this.sections.bottomView !== view) this.#openBottom(view);
  }

  closePanel(): void {
    this.setPanelZoom('split');
    this.sections.panelVisible = false;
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
    if (last === 'bottom' && this.sections.panelVisible) return this.closePanel();
    const sides: DockSide[] = last === 'left' ? ['left', 'right'] : ['right', 'left'];
    const side = (last === 'bottom' ? sides.slice(0, 1) : sides).find((candidate) => this.dockVisible(candidate));
    if (side) this.setDockVisible(side, false);
    else this.closePanel();
  }

  setDeviceWidth(width: number): void {
    this.sections.deviceWidth = Math.max(220, Math.round(width));
  }

  /** The next screen shown fits the column again. */
  resetDeviceWidth(): void {
    this.sections.deviceWidth = null;
    this.sections.persistLayout();
  }
}
