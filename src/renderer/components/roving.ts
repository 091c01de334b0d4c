import type { Attachment } from 'svelte/attachments';

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };
const CHOSEN = '[aria-selected=true], [aria-pressed=true], [aria-current]';

/**
 * Makes a list one stop of the Tab key: arrows, Home and End move along it. Attach it to what holds the items and say
 * which these are; `follow` also clicks the item that is reached. A list that `moves` by itself keeps its own arrows.
 */
export function roving(items: string, { follow = false, moves = false } = {}): Attachment<HTMLElement> {
  return (holder) => {
    let stop: HTMLElement | undefined;
    const all = () => [...holder.querySelectorAll<HTMLElement>(`:is(${items}):not(:disabled)`)];
    const chosen = () => holder.querySelector<HTMLElement>(`:is(${items}):is(${CHOSEN})`);

    /** Leaves one item in the way of the Tab key: the one with the keyboard, else the chosen one, else the last stop. */
    function mark() {
      const list = all();
      const here = list.find((item) => item === document.activeElement) ?? chosen();
      if (here) stop = here;
      if (!list.includes(stop!)) stop = list[0];
      for (const item of list) item.tabIndex = item === stop ? 0 : -1;
    }

    function onkeydown(event: KeyboardEvent) {
      if (event.defaultPrevented || event.ctrlKey || event.altKey || event.metaKey) return;
      const list = all();
      const step = STEPS[event.key];
      // From the ground of the list one comes to where it was left.
      const entered = event.target === holder;
      const at = list.indexOf(entered ? stop! : (event.target as HTMLElement));
      if (at < 0) return;
      const next = step ? list[Math.max(0, entered ? at : at + step)] : { Home: list[0], End: list.at(-1) }[event.key];
      if (!next && !step) return;
      event.preventDefault();
      next?.focus();
      if (follow) next?.click();
    }

    const onfocusin = ({ target }: FocusEvent) => all().includes(target as HTMLElement) && mark();
    const watch = new MutationObserver(() => mark());
    watch.observe(holder, { childList: true, subtree: true, attributeFilter: CHOSEN.match(/aria-\w+/g)! });
    if (!moves) holder.addEventListener('keydown', onkeydown);
    holder.addEventListener('focusin', onfocusin);
    mark();
    return () => {
      watch.disconnect();
      holder.removeEventListener('keydown', onkeydown);
      holder.removeEventListener('focusin', onfocusin);
    };
  };
}
