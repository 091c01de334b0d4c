/** In less room beside the pane's buttons (px), names of tabs could not be told apart. */
const NARROW = 200;

/**
 * The pane's buttons lie over the end of the first row of tabs, and only that row makes room for them. Where no name
 * could be read beside them they have a row of their own. Attach it to the strip that stands before the buttons.
 * @param hide told whether there are tabs that only scrolling brings into sight
 */
export const makeRoom = (hide: (some: boolean) => void) => (strip: HTMLElement) => {
  const buttons = strip.nextElementSibling as HTMLElement;
  const bar = strip.parentElement!;

  function fit() {
    arrange();
    hide(strip.scrollHeight > strip.clientHeight);
  }

  function arrange() {
    const tabs = [...strip.querySelectorAll<HTMLElement>('.tab')];
    const clear = () => {
      bar.classList.remove('stacked');
      for (const { style } of [strip, ...tabs]) style.marginInlineEnd = '';
    };
    clear();
    const free = strip.clientWidth - buttons.offsetWidth;
    const room = `${buttons.offsetWidth}px`;
    // The last one brings the room for the button behind it.
    const endOf = (tab: HTMLElement) =>
      tab.offsetLeft + tab.offsetWidth + parseFloat(getComputedStyle(tab).marginInlineEnd);
    const last = tabs.findLastIndex((tab) => tab.offsetTop === tabs[0]!.offsetTop && endOf(tab) <= free);
    if (last === tabs.length - 1) return;
    if (last >= 0) {
      tabs[last]!.style.marginInlineEnd = room;
      if (strip.scrollHeight <= strip.clientHeight) return;
      // Scrolled, any row may come to lie there.
      clear();
    }
    if (last < 0 || free < NARROW) bar.classList.add('stacked');
    else strip.style.marginInlineEnd = room;
  }

  const sizes = new ResizeObserver(fit);
  const names = new MutationObserver(fit);
  sizes.observe(strip);
  sizes.observe(buttons);
  names.observe(strip, { childList: true, characterData: true, subtree: true });
  return () => {
    sizes.disconnect();
    names.disconnect();
  };
};
