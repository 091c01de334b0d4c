/**
 * The tool windows around the panes: two side docks and the bottom panel. Stripes, keys, seams and agents call
 * these. Callers name a view, never a side.
 */
import { PaneState } from './panes.svelte.ts';
import type { BottomView } from './sections.ts';
import { LEFT_WIDTH_DEFAULT, RIGHT_WIDTH_DEFAULT } from './stored-layout.ts';

export type DockSide = 'left' | 'right';
export type LeftView = 'worktrees' | 'tasks' | 'pulls';
export type RightView = 'files' | 'commit' | 'history' | 'notes';
export type SideView = LeftView | RightView;
export type PanelZoom = 'split' | 'center' | 'full';

export const LEFT_VIEWS: readonly SideView[] = ['worktrees', 'tasks', 'pulls'] satisfies LeftView[];

export function isLeftView(view: SideView): view is LeftView {
  return LEFT_VIEWS.includes(view);
}

export function dockOf(view: SideView): DockSide {
  return isLeftView(view) ? 'left' : 'right';
}

export function defaultDockWidth(side: DockSide): number {
  return side === 'left' ? LEFT_WIDTH_DEFAULT : RIGHT_WIDTH_DEFAULT;
}

export class DockState extends PaneState {
  leftView = $state<LeftView>('worktrees');
  rightView = $state<RightView>('files');
  leftVisible = $state(true);
  rightVisible = $state(false);
  panelZoom = $state<PanelZoom>('split');
  /** What a full panel hid, to be given back. */
  docksBeforeZoom = { left: true, right: true };
  lastToolArea = $state<DockSide | 'bottom'>('left');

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

  dockWidth(side: DockSide): number {
    return side === 'left' ? this.leftWidth : this.rightWidth;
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

  openForAgent(view: BottomView): void {
    this.panelVisible = true;
    this.bottomView = view;
  }
}
