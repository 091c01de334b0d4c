/** Dragging tabs between panes, and files from the project tree into them. */
import { app } from '../state/app.ts';
import { edgeAt, type DropSpot, type Edge } from './layout-tree.ts';
import type { DragPayload } from './panes.svelte.ts';

/** A press that moves less than this stays a click. */
const THRESHOLD = 4;
/** The click that a browser sends after a drag comes within this time. */
const TAIL_MS = 250;

class DragState {
  payload = $state.raw<DragPayload | null>(null);
  spot = $state.raw<DropSpot | null>(null);
  x = $state(0);
  y = $state(0);
  endedAt = -Infinity;

  get active(): boolean {
    return this.payload !== null;
  }

  /** Where in this pane a release would land. */
  edgeFor(groupId: string): Edge | null {
    return this.spot?.groupId === groupId ? this.spot.edge : null;
  }

  finish(): void {
    this.payload = null;
    this.spot = null;
    this.endedAt = performance.now();
  }

  /** For click handlers on what can be dragged: true when the click is only the end of a drag. */
  consumedClick(): boolean {
    return performance.now() - this.endedAt < TAIL_MS;
  }
}

export const drag = new DragState();

/** Call it from `onpointerdown`; nothing happens until the pointer has moved. */
export function startDrag(event: PointerEvent, payload: DragPayload): void {
  if (event.button !== 0) return;
  const source = event.currentTarget as HTMLElement;
  const [startX, startY] = [event.clientX, event.clientY];
  const ending = new AbortController();
  const { signal } = ending;

  const arm = (pointerId: number) => {
    drag.payload = payload;
    source.style.cursor = 'grabbing';
    try {
      source.setPointerCapture(pointerId);
    } catch {
      // The window hears the moves of a pointer that cannot be captured too.
    }
  };
  const move = (next: PointerEvent) => {
    const [x, y] = [next.clientX, next.clientY];
    if (!drag.active) {
      if (Math.abs(x - startX) <= THRESHOLD && Math.abs(y - startY) <= THRESHOLD) return;
      arm(next.pointerId);
    }
    next.preventDefault();
    drag.x = x;
    drag.y = y;
    const spot = hitTest(x, y);
    const same =
      spot?.groupId === drag.spot?.groupId && spot?.edge === drag.spot?.edge && spot?.index === drag.spot?.index;
    if (!same) drag.spot = spot;
  };
  const end = (drop: boolean) => {
    ending.abort();
    source.style.cursor = '';
    if (!drag.active) return;
    const { spot } = drag;
    drag.finish();
    if (drop && spot) app.panes.applyDrop(payload, spot);
  };

  addEventListener('pointermove', move, { signal });
  addEventListener('pointerup', () => end(true), { signal });
  addEventListener('pointercancel', () => end(false), { signal });
  addEventListener(
    'keydown',
    (key) => {
      if (key.key !== 'Escape') return;
      key.preventDefault();
      key.stopImmediatePropagation();
      end(false);
    },
    { signal, capture: true },
  );
}

/** The place under the pointer, told by the marks that every pane carries. */
function hitTest(x: number, y: number): DropSpot | null {
  const under = document.elementFromPoint(x, y);
  const pane = under?.closest<HTMLElement>('[data-pane-group]');
  const groupId = pane?.dataset.paneGroup;
  if (!under || !pane || !groupId) return null;
  const strip = under.closest<HTMLElement>('[data-pane-tabs]');
  if (strip?.dataset.paneTabs === groupId) return { groupId, edge: 'center', index: tabIndexAt(strip, x, y) };
  const body = pane.querySelector('[data-pane-body]') ?? pane;
  return { groupId, edge: edgeAt(x, y, body.getBoundingClientRect()) };
}

/** What a row of tabs has free above and below them. */
const ROW_MARGIN = 4;

/** Before which tab of a strip the pointer stands; in a strip of several rows, in the row it points at. */
function tabIndexAt(strip: HTMLElement, x: number, y: number): number {
  const tabs = [...strip.querySelectorAll<HTMLElement>('[data-tab-index]')];
  const before = tabs.find((tab) => {
    const { left, width, top, bottom } = tab.getBoundingClientRect();
    return y < top - ROW_MARGIN || (y <= bottom + ROW_MARGIN && x < left + width / 2);
  });
  return before ? Number(before.dataset.tabIndex ?? 0) : tabs.length;
}
