import type { Attachment } from 'svelte/attachments';

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/**
 * Makes a list one stop of the Tab key: arrows, Home and End move along it. Attach it to what holds the items and say
 * which these are; `follow` also clicks the item that is reached.
 */
export function roving(items: string, { follow = false } = {}): Attachment<HTMLElement> {
  return (holder) => {
    const all = () => [...holder.querySelectorAll<HTMLElement>(items)];
    const chosen = () => holder.querySelector<HTMLElement>(`${items}:is([aria-selected=true], [aria-current])`);

    /** Leaves one item in the way of the Tab key: the one that was there last, else the chosen one. */
    function mark(stop = all().find((item) => item.tabIndex === 0 && item.dataset.stop) ?? chosen()) {
      for (const [at, item] of all().entries()) {
        const isStop = stop ? item === stop : at === 0;
        item.tabIndex = isStop ? 0 : -1;
        if (isStop) item.dataset.stop = '';
        else delete item.dataset.stop;
      }
    }

    function onkeydown(event: KeyboardEvent) {
      const list = all();
      const at = list.indexOf(event.target as HTMLElement);
      if (at < 0 || event.ctrlKey || event.altKey || event.metaKey) return;
      const step = STEPS[event.key];
      const next = step ? list[Math.max(0, at + step)] : { Home: list[0], End: list.at(-1) }[event.key];
      if (!next && !step) return;
      event.preventDefault();
      next?.focus();
      if (follow) next?.click();
    }

    const onfocusin = ({ target }: FocusEvent) => all().includes(target as HTMLElement) && mark(target as HTMLElement);
    const watch = new MutationObserver(() => mark());
    watch.observe(holder, { childList: true, subtree: true, attributeFilter: ['aria-selected', 'aria-current'] });
    holder.addEventListener('keydown', onkeydown);
    holder.addEventListener('focusin', onfocusin);
    mark();
    return () => {
      watch.disconnect();
      holder.removeEventListener('keydown', onkeydown);
      holder.removeEventListener('focusin', onfocusin);
    };
  };
}
