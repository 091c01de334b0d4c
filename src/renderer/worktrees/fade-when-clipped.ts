/** A fraction of a pixel is no cut. */
const TOLERANCE = 0.5;

/** Attach to a name in a row: marks it with `data-clipped` while it is cut. */
export function fadeWhenClipped(name: HTMLElement): () => void {
  const row = name.closest('.worktree') ?? name;
  let frame = 0;
  const look = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      name.toggleAttribute('data-clipped', name.scrollWidth - name.clientWidth > TOLERANCE);
    });
  };
  look();
  const sizes = new ResizeObserver(look);
  sizes.observe(name);
  const texts = new MutationObserver(look);
  texts.observe(name, { childList: true, characterData: true, subtree: true });
  const pointed = ['pointerenter', 'pointerleave', 'focusin', 'focusout'];
  for (const event of pointed) row.addEventListener(event, look);
  return () => {
    cancelAnimationFrame(frame);
    sizes.disconnect();
    texts.disconnect();
    for (const event of pointed) row.removeEventListener(event, look);
  };
}
