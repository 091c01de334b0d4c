/** Which rows of a long list are drawn: those in view, and a few more at both ends. */
const OVERSCAN = 8;

export function visibleRange(offset: number, view: number, rowHeight: number, count: number): [number, number] {
  const first = Math.max(0, Math.floor(offset / rowHeight) - OVERSCAN);
  const end = Math.min(count, Math.ceil((offset + view) / rowHeight) + OVERSCAN);
  return [Math.min(first, count), Math.max(first, end)];
}

/** Where to scroll so that a row is in view, moving no further than needed. */
export function scrollToRow(row: number, offset: number, view: number, rowHeight: number): number {
  const top = row * rowHeight;
  return Math.min(top, Math.max(offset, top + rowHeight - view));
}
