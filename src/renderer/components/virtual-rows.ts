/** Which rows of a long list are drawn: those in view, and a few more at both ends. */
const OVERSCAN = 8;

export function visibleRange(
  offset: number,
  view: number,
  rowHeight: number,
  count: number,
  overscan = OVERSCAN,
): [number, number] {
  // A list that became shorter is drawn before the page has scrolled it back.
  const top = Math.min(Math.floor(offset / rowHeight), count);
  const bottom = Math.ceil((offset + view) / rowHeight);
  return [Math.max(0, top - overscan), Math.min(count, bottom + overscan)];
}

/** Where to scroll so that a row is in view, moving no further than needed. */
export function scrollToRow(row: number, offset: number, view: number, rowHeight: number): number {
  const top = row * rowHeight;
  return Math.min(top, Math.max(offset, top + rowHeight - view));
}
