/** In less room beside the pane's buttons (px), names of tabs could not be told apart. */
const NARROW = 200;
/** And in less than this nothing of them could be read (px). */
const LEAST = 120;

/**
 * The pane's buttons lie over the end of the first row of tabs, and only that row makes room for them. Where no name
 * could be read beside them, or more tabs are in sight that way, they have a row of their own. Attach it to the strip
 * that stands before the buttons.
 * @param hide told whether there are tabs that only scrolling brings into sight: then one more button lists them all
 */
export const makeRoom = (hide: (some: boolean) => void) => (strip: HTMLElement) => {
  const buttons = strip.nextElementSibling as HTMLElement;
  const bar = strip.parentElement!;
  const tabsIn = () => [...strip.querySelectorAll<HTMLElement>('.tab')];
  const fits = () => strip.scrollHeight <= strip.clientHeight;

  function clear() {
    bar.classList.remove('stacked');
    for (const { style } of [strip, ...tabsIn()]) style.marginInlineEnd = '';
  }

  function fit() {
    const { scrollTop } = strip;
    clear();
    // The button that lists them all comes and goes with the answer, which must not depend on whether it is there.
    const [before, last] = [...buttons.children].slice(-2) as [HTMLElement, HTMLElement];
    const one = last.offsetLeft - before.offsetLeft;
    const room = buttons.offsetWidth - (buttons.querySelector('.all-tabs') ? one : 0);
    const fitsAll = shareFirstRow(room) || stack();
    if (!fitsAll) scroll(room + one);
    // What was tried may have had less to scroll.
    strip.scrollTop = scrollTop;
    hide(!fitsAll);
  }

  function shareFirstRow(room: number): boolean {
    const tabs = tabsIn();
    // The last one brings the room for the button behind it.
    const endOf = (tab: HTMLElement) =>
      tab.offsetLeft + tab.offsetWidth + parseFloat(getComputedStyle(tab).marginInlineEnd);
    const free = strip.clientWidth - room;
    const last = tabs.findLastIndex((tab) => tab.offsetTop === tabs[0]!.offsetTop && endOf(tab) <= free);
    if (last < tabs.length - 1) {
      if (last < 0) return false;
      tabs[last]!.style.marginInlineEnd = `${room}px`;
    }
    return fits();
  }

  function stack(): boolean {
    clear();
    bar.classList.add('stacked');
    return fits();
  }

  /** Any row may come to lie beside the buttons then. Begins stacked. */
  function scroll(room: number) {
    const free = strip.clientWidth - room;
    if (free < LEAST) return;
    const inSight = () => tabsIn().filter((tab) => tab.offsetTop + tab.offsetHeight <= strip.clientHeight).length;
    const stacked = { height: bar.offsetHeight, inSight: inSight() };
    clear();
    strip.style.marginInlineEnd = `${room}px`;
    // In a low pane a row more would be taken from what one works on. Else a wider one must not show fewer.
    const isLower = bar.offsetHeight < stacked.height;
    if (!isLower && (free < NARROW || inSight() < stacked.inSight)) stack();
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
