/**
 * What a menu belongs to stays marked while the menu is open: in a list of branches or worktrees nobody has to remember
 * which one "Delete" means.
 */
const OWNERS = '.list-row, .head, .tab, .item, .chip';

let pressed: Element | null = null;
for (const press of ['contextmenu', 'click']) {
  addEventListener(press, ({ target }) => (pressed = target instanceof Element ? target.closest(OWNERS) : null), true);
}

/** Marks what was pressed last; the answer takes the mark away. */
export function markOwner(): () => void {
  const owner = pressed;
  owner?.setAttribute('data-menu', '');
  return () => owner?.removeAttribute('data-menu');
}
