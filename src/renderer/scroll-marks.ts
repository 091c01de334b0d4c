const QUIET_MS = 900;
const timers = new WeakMap<Element, ReturnType<typeof setTimeout>>();

/** Marks what scrolls, and until a moment after: only then is its thumb drawn. */
function onScroll({ target }: Event): void {
  const element = target instanceof Element ? target : document.documentElement;
  element.setAttribute('data-scrolling', '');
  clearTimeout(timers.get(element));
  timers.set(
    element,
    setTimeout(() => element.removeAttribute('data-scrolling'), QUIET_MS),
  );
}

export function showScrollbarsWhileScrolling(): void {
  document.addEventListener('scroll', onScroll, { capture: true, passive: true });
}
