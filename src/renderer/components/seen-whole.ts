import { UNREAD } from './slid-under.ts';

/** Less than that (px) hides no line. */
const NEAR = 4;
/** So much (px) of what was in sight stays there when it is scrolled on. */
const KEPT = 36;

/**
 * Attach to a button that agrees to what stands above it in the same question: until all of that has been in sight, a
 * press shows more of it instead.
 */
export function onceSeenWhole(button: HTMLElement): () => void {
  const question = button.closest<HTMLElement>('[role="group"], [role="alertdialog"]')!;
  /** When the end of what scrolls there came into sight. */
  const ended = new Map<Element, number>();
  /** When a press has shown more. */
  let shown = -Infinity;
  const look = ({ target }: Event) => {
    if (target instanceof Element && !ended.has(target) && !hidesMore(target)) ended.set(target, performance.now());
  };
  const click = (event: MouseEvent) => {
    // Whoever presses twice at once has not read what the first press has shown.
    const isUnseen = (box: Element) =>
      box.scrollHeight - box.clientHeight > NEAR &&
      getComputedStyle(box).overflowY === 'auto' &&
      performance.now() - (ended.get(box) ?? Infinity) < UNREAD;
    const unseen = [...question.querySelectorAll('div, pre, p')].find(isUnseen);
    if (!unseen) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (performance.now() - shown < UNREAD) return;
    shown = performance.now();
    unseen.scrollBy({ top: unseen.clientHeight - KEPT });
  };
  question.addEventListener('scroll', look, { capture: true, passive: true });
  button.addEventListener('click', click, { capture: true });
  return () => {
    question.removeEventListener('scroll', look, { capture: true });
    button.removeEventListener('click', click, { capture: true });
  };
}

const hidesMore = (box: Element) => box.scrollHeight - box.clientHeight - box.scrollTop > NEAR;
