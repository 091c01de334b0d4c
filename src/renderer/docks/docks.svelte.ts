/**
 * The tool windows around the panes: two side docks and the bottom panel. Stripes, keys, seams and agents call
 * these. Callers name a view, never a side.
 */
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { DEVICE_WIDTH_MIN, LEFT_WIDTH_DEFAULT, RIGHT_WIDTH_DEFAULT } from '../panes/stored-layout.ts';
import {
  type BottomView,
  type DockSide,
  isBottom,
  type SideView,
  TOOL_WINDOWS,
  type ToolView,
} from './tool-windows.ts';

export type PanelZoom = 'split' | 'center' | 'full';

const dockOf = (view: SideView): DockSide => (TOOL_WINDOWS[view].side === 'left' ? 'left' : 'right');

function defaultDockWidth(side: DockSide): number {
  return side === 'left' ? LEFT_WIDTH_DEFAULT : RIGHT_WIDTH_DEFAULT;
}

export class Docks {
  /** Somebody asked for this view: what it says is brought up to date. */
  readonly shown = new Listeners<[view: ToolView]>();

  leftView = $state<SideView>('worktrees');
  rightView = $state<SideView>('files');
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

  isOpen(view: ToolView): boolean {
    if (isBottom(view)) return this.sections.panelVisible && this.sections.bottomView === view;
    const side = dockOf(view);
    return this.dockVisible(side) && this.dockView(side) === view;
  }

  setDockWidth(side: DockSide, width: number): void {
    this.sections.resize(side === 'left' ? { leftWidth: width } : { rightWidth: width });
  }

  resetDockWidth(side: DockSide): void {
    this.setDockWidth(side, defaultDockWidth(side));
    this.sections.persistLayout();
  }

  resetPanelHeight(): void {
    this.sections.resize({ panelHeight: null });
    this.sections.persistLayout();
  }

  setDockVisible(side: DockSide, visible: boolean): void {
    if (side === 'left') this.leftVisible = visible;
    else this.rightVisible = visible;
  }

  /** Puts a view on its dock, shown or not. */
  setDockView(view: SideView): void {
    if (dockOf(view) === 'left') this.leftView = view;
    else this.rightView = view;
  }

  /** Its key: goes there, or hides it when the person is there already. */
  visit(view: ToolView): void {
    if (this.#isInSight(view) && this.keyboard.at !== view) this.keyboard.give(view);
    else this.toggle(view);
  }

  /** A stripe button: shows the view, or hides it when it is there. */
  toggle(view: ToolView): void {
    if (!this.#isInSight(view)) return this.show(view);
    this.lastToolArea = TOOL_WINDOWS[view].side;
    if (isBottom(view)) this.closePanel();
    else this.setDockVisible(dockOf(view), false);
  }

  /** Behind a full panel no dock is there to go to, or to hide. */
  #isInSight(view: ToolView): boolean {
    return this.isOpen(view) && (isBottom(view) || this.panelZoom !== 'full');
  }

  /** @param asked when; whoever writes elsewhere by now goes on there */
  show(view: ToolView, asked = performance.now()): void {
    if (!this.keyboard.hasGoneOn(asked)) this.keyboard.give(view);
    this.reveal(view);
  }

  /** Shows it and leaves the keyboard where it is. */
  reveal(view: ToolView): void {
    if (isBottom(view)) return this.#openBottom(view);
    const side = dockOf(view);
    this.lastToolArea = side;
    this.#leaveFullPanel(side);
    this.setDockView(view);
    this.setDockVisible(side, true);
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
    if (this.panes.activeChatId === null) return this.toggle('worktrees');
    this.panes.leaveChat();
    this.show('worktrees');
  }

  // The bottom panel

  #openBottom(view: BottomView): void {
    this.lastToolArea = 'bottom';
    this.sections.bottomView = view;
    this.sections.panelVisible = true;
    this.shown.tell(view);
  }

  /** What the developer has there already, a paused log too, is left as it is, and so is the keyboard. */
  showForAgent(view: BottomView): void {
    if (!this.isOpen(view)) this.#openBottom(view);
  }

  closePanel(): void {
    this.setPanelZoom('split');
    this.sections.panelVisible = false;
  }

  /** Nothing is seen of the panes behind it. */
  get panelCovers(): boolean {
    return this.sections.panelVisible && this.panelZoom !== 'split';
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

  /** Hides the tool window that the developer looks at: where the keyboard is, else the one used last, else another. */
  hideActiveToolWindow(): void {
    const open = [this.leftView, this.rightView, this.sections.bottomView].filter((view) => this.isOpen(view));
    const here = open.find((view) => view === this.keyboard.at);
    const last = here ? TOOL_WINDOWS[here].side : this.lastToolArea;
    if (last === 'bottom' && this.sections.panelVisible) return this.closePanel();
    const sides: DockSide[] = last === 'left' ? ['left', 'right'] : ['right', 'left'];
    const side = (last === 'bottom' ? sides.slice(0, 1) : sides).find((candidate) => this.dockVisible(candidate));
    if (side) this.setDockVisible(side, false);
    else this.closePanel();
  }

  setDeviceWidth(width: number): void {
    this.sections.resize({ deviceWidth: Math.max(DEVICE_WIDTH_MIN, Math.round(width)) });
  }

  /** The next screen shown fits the column again. */
  resetDeviceWidth(): void {
    this.sections.resize({ deviceWidth: null });
    this.sections.persistLayout();
  }
}
