/** For how long (ms) what has slid under a resting pointer takes no click. */
const UNREAD = 700;

let pointer: { x: number; y: number } | null = null;
addEventListener('pointermove', ({ clientX: x, clientY: y }) => (pointer = { x, y }), { capture: true, passive: true });

/**
 * Attach to a button whose click has consequences, where lists grow and shrink by themselves or one view takes the place
 * of another: a click meant for what was there a moment ago does nothing.
 */
export function notJustSlidUnder(button: HTMLElement): () => void {
  let slidAt = -Infinity;
  const enter = ({ clientX, clientY }: PointerEvent) => {
    // A pointer that came here by itself has moved since it was last heard of.
    if (pointer?.x === clientX && pointer.y === clientY) slidAt = performance.now();
  };
  const click = (event: MouseEvent) => {
    // Enter and Space mean the button that has the keyboard.
    if (event.detail === 0 || performance.now() - slidAt > UNREAD) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  button.addEventListener('pointerenter', enter);
  button.addEventListener('click', click, { capture: true });
  return () => {
    button.removeEventListener('pointerenter', enter);
    button.removeEventListener('click', click, { capture: true });
  };
}
