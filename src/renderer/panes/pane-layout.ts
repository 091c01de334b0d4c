/**
 * Where the panes of a tree stand, and the seams between them. All panes are laid out in one flat area, not in
 * nested boxes: a pane keeps its element, and with it its shell or editor, however the tree around it changes.
 */
import type { LayoutNode, PaneGroup, PaneSplit } from './layout-tree.ts';

const GUTTER = 5;

/** A length along one side of the area: a share of it, and some pixels. */
type Length = { share: number; px: number };
type Box = { x: Length; y: Length; width: Length; height: Length };

type Seam = {
  key: string;
  splitId: string;
  /** The seam lies between this child and the next. */
  index: number;
  direction: PaneSplit['direction'];
  /** The share of the child before the seam, and of both beside it. */
  before: number;
  pair: number;
  /** What the children of the split have together, without the gutters. */
  room: Length;
  box: Box;
};
export type Piece = { key: string; group: PaneGroup; box: Box } | (Seam & { group?: undefined });

const fixed = (px: number): Length => ({ share: 0, px });
const plus = (a: Length, b: Length): Length => ({ share: a.share + b.share, px: a.px + b.px });
const times = (a: Length, factor: number): Length => ({ share: a.share * factor, px: a.px * factor });

const WHOLE: Length = { share: 1, px: 0 };
const ALL: Box = { x: fixed(0), y: fixed(0), width: WHOLE, height: WHOLE };

/** Panes and seams in the order of the tree, which is also the order of the Tab key. */
export function placePanes(node: LayoutNode, box = ALL): Piece[] {
  if (node.type === 'group') return [{ key: node.id, group: node, box }];
  const across = node.direction === 'row';
  const place = (at: Length, length: Length): Box =>
    across ? { ...box, x: at, width: length } : { ...box, y: at, height: length };
  const room = plus(across ? box.width : box.height, fixed(-GUTTER * (node.children.length - 1)));
  let at = across ? box.x : box.y;
  return node.children.flatMap((child, index) => {
    const [previous = 0, share = 0] = [node.sizes[index - 1], node.sizes[index]];
    const pieces: Piece[] = [];
    if (index > 0) {
      pieces.push({
        key: `${node.id}:${index - 1}`,
        splitId: node.id,
        index: index - 1,
        direction: node.direction,
        before: previous,
        pair: previous + share,
        room,
        box: place(at, fixed(GUTTER)),
      });
      at = plus(at, fixed(GUTTER));
    }
    const length = times(room, share);
    pieces.push(...placePanes(child, place(at, length)));
    at = plus(at, length);
    return pieces;
  });
}

const css = ({ share, px }: Length) => `calc(${share * 100}% + ${px}px)`;

export function boxStyle({ x, y, width, height }: Box): string {
  return `left:${css(x)};top:${css(y)};width:${css(width)};height:${css(height)}`;
}

/** A seam's size, limits and way back to a share, in an area of so many pixels. */
export function measureSeam({ room, before, pair }: Seam, area: number, min: number) {
  const length = Math.max(0, room.share * area + room.px);
  return {
    size: before * length,
    max: Math.max(min, pair * length - min),
    toShare: (size: number) => (length > 0 ? size / length : before),
  };
}
