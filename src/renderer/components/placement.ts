/** Where menus and popups open. All lengths are window pixels. */

interface Size {
  width: number;
  height: number;
}

interface Place {
  left: number;
  top: number;
}

/** What a menu at the pointer keeps free at the window's edges, and what a control's popup does. */
const MARGIN = 4;
const POPUP_MARGIN = 8;

/** A menu's top left corner for a pointer: right and below, turned to the other side where the window ends. */
export function placeAtPointer(x: number, y: number, menu: Size, room: Size): Place {
  const fit = (at: number, length: number, end: number) => (at + length > end ? Math.max(MARGIN, at - length) : at);
  return { left: fit(x, menu.width, room.width), top: fit(y, menu.height, room.height) };
}

interface Anchor extends Place {
  right: number;
  bottom: number;
}

/** Beside a control at the window's edge, level with it. */
export function placeBeside({ left, right, top, bottom }: Anchor, { width, height }: Size, room: Size, gap = 6): Place {
  const at = right + gap + width <= room.width - MARGIN ? right + gap : left - gap - width;
  return { left: at, top: Math.max(MARGIN, Math.min((top + bottom - height) / 2, room.height - height - MARGIN)) };
}

/**
 * A popup of a control: under it, along its left or right edge; above it when there is no room below and more
 * above. `height` is what it may take there.
 */
export function placeByAnchor(
  anchor: Anchor,
  popup: Size,
  room: Size,
  align: 'start' | 'end' = 'start',
  gap = 6,
  /** What it may come to need. */
  needed = popup.height,
): Place & { height: number } {
  const below = room.height - anchor.bottom - gap - POPUP_MARGIN;
  const above = anchor.top - gap - POPUP_MARGIN;
  const up = needed > below && above > below;
  const height = Math.min(popup.height, up ? above : below);
  const wanted = align === 'start' ? anchor.left : anchor.right - popup.width;
  return {
    left: Math.max(POPUP_MARGIN, Math.min(wanted, room.width - popup.width - POPUP_MARGIN)),
    top: up ? anchor.top - gap - height : anchor.bottom + gap,
    height: up ? above : below,
  };
}
