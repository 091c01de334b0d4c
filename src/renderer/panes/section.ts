/**
 * One arrangement of panes for each checkout root. Moving to another root only changes which one is on screen:
 * nothing in the others is closed.
 */
import type { BottomView } from '../docks/tool-windows.ts';
import { allGroups, makeGroup, type LayoutNode } from './layout-tree.ts';
import { NO_ROOT, type ByRoot, type StoredSection } from './stored-layout.ts';

export type Section = StoredSection & {
  /** The pane that commands act on and new files open in; "" when there is none. */
  focusedGroupId: string;
  bottomView: BottomView;
  panelVisible: boolean;
};

export function freshSection(tree: LayoutNode = makeGroup(), at = Date.now()): Section {
  return { tree, at, focusedGroupId: allGroups(tree)[0]?.id ?? '', bottomView: 'run', panelVisible: false };
}

export function restoredSections(stored: ByRoot): ByRoot<Section> {
  const restored = [...stored].map(([root, { tree, at }]) => [root, freshSection(tree, at)] as const);
  return new Map([[NO_ROOT, freshSection()], ...restored]);
}
