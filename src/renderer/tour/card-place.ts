/** Where the tour's card stands beside what it speaks of. */

export type Rect = { left: number; top: number; width: number; height: number };
export type CardSide = 'right' | 'bottom' | 'left' | 'top';
type Size = Pick<Rect, 'width' | 'height'>;

const GAP = 14;
const MARGIN = 12;
const SIDES: CardSide[] = ['right', 'bottom', 'left', 'top'];

/** Around all of them that are on screen; null when none is. */
export function unionRect(rects: readonly Rect[]): Rect | null {
  const shown = rects.filter(({ width, height }) => width > 0 && height > 0);
  if (shown.length === 0) return null;
  const left = Math.min(...shown.map((rect) => rect.left));
  const top = Math.min(...shown.map((rect) => rect.top));
  const right = Math.max(...shown.map((rect) => rect.left + rect.width));
  const bottom = Math.max(...shown.map((rect) => rect.top + rect.height));
  return { left, top, width: right - left, height: bottom - top };
}

/** What of an element is in sight: the lists around it may be scrolled. */
export function shownPart(element: Element): Rect {
  const { left, width, ...rect } = element.getBoundingClientRect().toJSON() as DOMRect;
  let { top, bottom } = rect;
  for (let around = element.parentElement; around; around = around.parentElement) {
    if (getComputedStyle(around).overflowY === 'visible') continue;
    const frame = around.getBoundingClientRect();
    top = Math.max(top, frame.top);
    bottom = Math.min(bottom, frame.bottom);
  }
  return { left, top, width, height: Math.max(0, bottom - top) };
}

export const inflate = ({ left, top, width, height }: Rect, by: number): Rect => ({
  left: left - by,
  top: top - by,
  width: width + 2 * by,
  height: height + 2 * by,
});

export function sameRect(one: Rect | null, other: Rect | null): boolean {
  if (!one || !other) return one === other;
  return (['left', 'top', 'width', 'height'] as const).every((key) => Math.round(one[key]) === Math.round(other[key]));
}

/** On the wanted side, else on the first that has room, else where least is missing. */
export function placeCard(target: Rect, card: Size, view: Size, wanted: CardSide = 'right') {
  const [right, bottom] = [target.left + target.width, target.top + target.height];
  const room = {
    right: view.width - right,
    bottom: view.height - bottom,
    left: target.left,
    top: target.top,
  };
  const spare = (side: CardSide) =>
    room[side] - GAP - MARGIN - (side === 'left' || side === 'right' ? card.width : card.height);
  const sides = [wanted, ...SIDES.filter((side) => side !== wanted)];
  const side =
    sides.find((each) => spare(each) >= 0) ?? sides.reduce((best, each) => (spare(each) > spare(best) ? each : best));
  const place = {
    right: { left: right + GAP, top: target.top },
    bottom: { left: target.left, top: bottom + GAP },
    left: { left: target.left - GAP - card.width, top: target.top },
    top: { left: target.left, top: target.top - GAP - card.height },
  }[side];
  const within = (at: number, most: number) => Math.max(MARGIN, Math.min(at, most - MARGIN));
  return {
    side,
    left: within(place.left, view.width - card.width),
    top: within(place.top, view.height - card.height),
  };
}
