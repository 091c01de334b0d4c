/** Dragging a card, or the stack it stands in, to another place in its project's list. */
import { app } from '../state/app.ts';
import { blockOf, dropTarget, pinnedBlocks, type RowBlock } from './row-order.ts';

/** A press that moves less (in pixels) is a click. */
const DRAG_THRESHOLD = 4;
/** What is pressed for itself. */
const OWN_PRESS = '.row-actions, .pull-mark, input';

type Press = { blocks: RowBlock[]; from: number; x: number; y: number; card: HTMLElement };
type Drag = {
  from: number;
  /** The block in front of which it would land. */
  at: number;
  /** Where that is, below the top of the list. */
  line: number;
};

export class CardDrag {
  drag = $state.raw<Drag | null>(null);
  #press: Press | null = null;

  constructor(
    private list: () => HTMLElement,
    private repository: () => string | null,
  ) {}

  press(event: PointerEvent, blocks: RowBlock[], path: string): void {
    const { button, clientX: x, clientY: y, target, currentTarget } = event;
    if (button !== 0 || app.worktrees.busy || (target as Element).closest(OWN_PRESS)) return;
    const from = blockOf(blocks, path);
    const pinned = pinnedBlocks(blocks);
    if (from < pinned || blocks.length - pinned < 2) return;
    this.end();
    this.#press = { blocks, from, x, y, card: currentTarget as HTMLElement };
    addEventListener('pointermove', this.#move);
    addEventListener('pointerup', this.#drop);
    addEventListener('pointercancel', this.end);
    addEventListener('keydown', this.#key, true);
  }

  end = (): void => {
    this.#press = null;
    this.drag = null;
    removeEventListener('pointermove', this.#move);
    removeEventListener('pointerup', this.#drop);
    removeEventListener('pointercancel', this.end);
    removeEventListener('keydown', this.#key, true);
  };

  #move = (event: PointerEvent): void => {
    const press = this.#press!;
    if ((event.buttons & 1) === 0) return this.end();
    if (!this.drag) {
      if (Math.hypot(event.clientX - press.x, event.clientY - press.y) < DRAG_THRESHOLD) return;
      try {
        press.card.setPointerCapture(event.pointerId);
      } catch {
        // The window tells of its moves all the same.
      }
    }
    event.preventDefault();
    getSelection()?.removeAllRanges();
    this.drag = { from: press.from, ...this.#place(event.clientY, pinnedBlocks(press.blocks)) };
  };

  #place(y: number, pinned: number): Pick<Drag, 'at' | 'line'> {
    const list = this.list();
    const boxes = [...list.querySelectorAll('[data-block]')].map((block) => block.getBoundingClientRect());
    const below = boxes.findIndex((box) => box.top + box.height / 2 > y);
    const at = Math.max(pinned, below < 0 ? boxes.length : below);
    const { top } = list.getBoundingClientRect();
    const [before, after] = [boxes[at - 1], boxes[at]];
    const line =
      before && after ? (before.bottom + after.top) / 2 : after ? after.top - 1 : (before?.bottom ?? top) + 1;
    return { at, line: line - top };
  }

  #drop = (): void => {
    const { drag } = this;
    const press = this.#press!;
    this.end();
    if (!drag) return;
    const to = dropTarget(drag.from, drag.at);
    if (to !== drag.from) app.arrangement.moveBlock(press.blocks, this.repository(), drag.from, to);
    swallowClick();
  };

  #key = (event: KeyboardEvent): void => {
    if (event.key !== 'Escape' || !this.drag) return;
    event.preventDefault();
    event.stopPropagation();
    this.end();
    // The button is still down.
    addEventListener('pointerup', swallowClick, { once: true });
  };
}

/** Letting go of a card is no click on it. */
function swallowClick(): void {
  const swallow = (click: Event) => {
    click.preventDefault();
    click.stopPropagation();
  };
  addEventListener('click', swallow, { capture: true, once: true });
  setTimeout(() => removeEventListener('click', swallow, true));
}
