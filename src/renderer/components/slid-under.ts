/** For how long (ms) what has moved or come up by itself takes no click: by then one can have read what is there. */
export const UNREAD = 700;
/** What moves so soon after the wheel (ms) was scrolled by the person, who looks at it. */
const SCROLLED = 200;

/** Less than that (px) is no other place: it may still be rising into its own. */
const NEAR = 6;

const STEPS = Array.from({ length: 21 }, (_, step) => step / 20);

let wheeledAt = -Infinity;
addEventListener('wheel', () => (wheeledAt = performance.now()), { capture: true, passive: true });

/** Presses in one place with less than that (ms) between them are one act: whoever goes on so has not looked. */
const SERIES = 500;
let series = { began: -Infinity, last: -Infinity, x: 0, y: 0 };
const press = ({ clientX: x, clientY: y }: PointerEvent) => {
  const now = performance.now();
  const goesOn = now - series.last < SERIES && Math.abs(x - series.x) <= NEAR && Math.abs(y - series.y) <= NEAR;
  series = { began: goesOn ? series.began : now, last: now, x, y };
};
addEventListener('pointerdown', press, { capture: true, passive: true });

/**
 * Attach to a button whose click has consequences, where lists grow and shrink by themselves or one view takes the place
 * of another: a click meant for what was there a moment ago does nothing.
 */
export const notJustSlidUnder = (button: HTMLElement): (() => void) => guard(button, -Infinity);

/** The same for an answer to a question that comes up by itself: it takes no click at first either. */
export const onceItCanBeRead = (button: HTMLElement): (() => void) => guard(button, performance.now());

/** How long (ms) a menu may take to rise into its place. */
const RISING = 300;

/**
 * The same in a menu whose list changes while it is open. Whoever has just opened it looks at it; what comes or moves from
 * then on may come below the pointer by itself.
 */
export function notSlidUnderInMenu(button: HTMLElement): () => void {
  if (button.closest(':popover-open')) return onceItCanBeRead(button);
  let letGo = () => {};
  const rising = setTimeout(() => (letGo = notJustSlidUnder(button)), RISING);
  return () => {
    clearTimeout(rising);
    letGo();
  };
}

function guard(button: HTMLElement, movedAt: number): () => void {
  const moved = () => {
    const now = performance.now();
    if (now - wheeledAt > SCROLLED) movedAt = now;
  };
  const click = (event: MouseEvent) => {
    // Enter and Space mean the button that has the keyboard.
    if (event.detail === 0) return;
    // The second half of a double click comes before anybody was told.
    if (watch.isElsewhere()) watch.again();
    const beganBefore = series.began < movedAt && series.last > movedAt;
    if (performance.now() - movedAt > UNREAD && !beganBefore) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const watch = whenMoved(button, moved);
  button.addEventListener('click', click, { capture: true });
  return () => {
    watch.end();
    button.removeEventListener('click', click, { capture: true });
  };
}

/** Tells when an element stands elsewhere on screen, whatever moved it: it is watched through a hole as large as itself. */
function whenMoved(element: HTMLElement, moved: () => void): { isElsewhere(): boolean; again(): void; end(): void } {
  let observer: IntersectionObserver;
  let place: DOMRect;
  const followInPlace = () => {
    place = element.getBoundingClientRect();
    const { top, right, bottom, left } = place;
    const gaps = [top, innerWidth - right, innerHeight - bottom, left];
    let isFirst = true;
    follow({ rootMargin: gaps.map((gap) => `${-Math.floor(gap)}px`).join(' '), threshold: STEPS }, (seen) => {
      // What stands above it may have got its height only now.
      if (!isFirst || (seen > 0 && isElsewhere())) {
        again();
      } else if (seen === 0) followOutOfSight();
      isFirst = false;
    });
  };
  const followOutOfSight = () => follow({}, (seen) => seen > 0 && again());
  const follow = (hole: IntersectionObserverInit, tell: (seen: number) => unknown) => {
    observer?.disconnect();
    observer = new IntersectionObserver((entries) => tell(entries.at(-1)!.intersectionRatio), hole);
    observer.observe(element);
  };
  const isElsewhere = () => {
    const { left, top } = element.getBoundingClientRect();
    return Math.abs(left - place.left) > NEAR || Math.abs(top - place.top) > NEAR;
  };
  const again = () => {
    moved();
    followInPlace();
  };
  followInPlace();
  // The hole is cut into the window: it grows with it, and the element may move inside.
  addEventListener('resize', again);
  const end = () => {
    removeEventListener('resize', again);
    observer.disconnect();
  };
  return { isElsewhere, again, end };
}
