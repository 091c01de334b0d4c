/** In less room beside the pane's buttons (px), too little of a name could be read between a tab's icon and its cross. */
const LEAST = 140;
/** One row of tabs (px). */
const ROW = 36;

/**
 * The pane's buttons lie over the end of the first row of tabs, and only that row makes room for them. Where no name
 * could be read beside them, or more tabs are in sight that way, they have a row of their own. Where not all tabs have
 * room, those around the front one are in sight that fill the rows best. Attach it to the strip that stands before the
 * buttons.
 * @param hide told whether there are tabs that only scrolling brings into sight: then one more button lists them all
 */
export const makeRoom = (hide: (some: boolean) => void) => (strip: HTMLElement) => {
  const buttons = strip.nextElementSibling as HTMLElement;
  const bar = strip.parentElement!;
  const tabsIn = () => [...strip.querySelectorAll<HTMLElement>('.tab')];
  const fits = () => strip.scrollHeight <= strip.clientHeight;
  const widthOf = (tab: HTMLElement) => tab.offsetWidth + parseFloat(getComputedStyle(tab).marginInlineEnd);

  /** Somebody has scrolled to find another tab than that in front. */
  let isScrolled = false;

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
    if (isScrolled || strip.querySelector('.tab:not(.active) :focus')) strip.scrollTop = scrollTop;
    hide(!fitsAll);
  }

  function shareFirstRow(room: number): boolean {
    const tabs = tabsIn();
    // The last one brings the room for the button behind it.
    const endOf = (tab: HTMLElement) => tab.offsetLeft + widthOf(tab);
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
    const stacked = { height: bar.offsetHeight, ...fullest() };
    clear();
    strip.style.marginInlineEnd = `${room}px`;
    const beside = fullest();
    // In a low pane a row more would be taken from what one works on.
    const isLower = bar.offsetHeight < stacked.height;
    if (strip.clientWidth >= LEAST && (isLower || beside.count > stacked.count)) return beginWith(beside.first);
    stack();
    beginWith(stacked.first);
  }

  /**
   * The most tabs that can be in sight together with the front one. Where rows happen to break does not count: a wider
   * pane could show fewer then.
   */
  function fullest(): { first: number; count: number } {
    const widths = tabsIn().map(widthOf);
    const front = tabsIn().findIndex((tab) => tab.matches('.active'));
    const style = getComputedStyle(strip);
    const gap = parseFloat(style.columnGap);
    const row = strip.clientWidth - parseFloat(style.paddingInlineStart);
    /** The first tab after those that have room from there on. */
    const endFrom = (first: number) => {
      let rows = Math.round(strip.clientHeight / ROW);
      let free = 0;
      for (let at = first; at < widths.length; at++) {
        if (widths[at]! > free) {
          if (rows-- === 0) return at;
          free = row;
        }
        free -= widths[at]! + gap;
      }
      return widths.length;
    };
    let best = { first: 0, count: 0 };
    for (let first = 0; first <= front; first++) {
      const end = endFrom(first);
      if (end > front && end - first > best.count) best = { first, count: end - first };
    }
    return best;
  }

  function beginWith(first: number) {
    const tabs = tabsIn();
    const before = tabs[first - 1];
    // It fills its row, but for what may be lost in rounding.
    if (before) before.style.marginInlineEnd = `${strip.clientWidth - before.offsetLeft - before.offsetWidth - 1}px`;
    strip.scrollTop = tabs[first]!.offsetTop - tabs[0]!.offsetTop;
  }

  /** What is in sight stays where it is: somebody may have pressed there, and press again. */
  function showFront() {
    const front = strip.querySelector<HTMLElement>('.tab.active');
    const top = front ? front.offsetTop - strip.scrollTop : 0;
    if (top < 0 || top > strip.clientHeight - ROW / 2) fitAnew();
  }

  function fitAnew() {
    isScrolled = false;
    fit();
  }

  const pane = new ResizeObserver(fit);
  pane.observe(bar.parentElement!);
  // What is fitted may change them again, which the browser takes for an endless loop within one frame.
  const names = new ResizeObserver(() => requestAnimationFrame(fit));
  const observe = () => [buttons, ...tabsIn()].forEach((element) => names.observe(element));
  observe();
  const tabs = new MutationObserver(() => {
    observe();
    fit();
  });
  tabs.observe(strip.querySelector('.list')!, { childList: true });
  const front = new MutationObserver(showFront);
  front.observe(strip, { attributeFilter: ['aria-selected'], subtree: true });
  strip.onwheel = () => (isScrolled = true);
  strip.onmouseleave = () => isScrolled && fitAnew();
  return () => [pane, names, tabs, front].forEach((observer) => observer.disconnect());
};
