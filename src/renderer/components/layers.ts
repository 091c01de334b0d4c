/**
 * What lies over the page. Menus, dialogs and sheets go to the browser's top layer: there no pane can clip them,
 * and the newest is always in front.
 */

/** Attach to an element with `popover="manual"`. */
export function showOnTop(node: HTMLElement): void {
  node.showPopover();
}

const waiting = new Set<() => void>();
const showWaiting = () => waiting.forEach((show) => show());
addEventListener('close', showWaiting, true);

/**
 * Attach to a card with `popover="manual"` that comes up by itself. While a dialog is open it lies below, as what was
 * there before does: above, one would see buttons that nobody can press.
 */
export function showWhenFree(node: HTMLElement): () => void {
  const show = () => {
    const isFree = document.querySelector('dialog:modal') === null;
    node.popover = isFree ? 'manual' : null;
    if (!isFree) return;
    waiting.delete(show);
    node.showPopover();
  };
  waiting.add(show);
  show();
  return () => void waiting.delete(show);
}

/** Remembers who has the keyboard. Call the answer when a layer has gone: it gives back what went with it. */
export function keepKeyboard(): () => void {
  const before = document.activeElement;
  const isPassedBy = isClickedInFrame(before);
  return () => {
    if (isPassedBy && document.activeElement === before) before.blur();
    const lost = !document.activeElement || document.activeElement === document.body;
    if (!lost || !(before instanceof HTMLElement && before.isConnected)) return;
    if (!isPassedBy) before.focus({ preventScroll: true });
    // What had the keyboard in the layer may have gone before it: nobody else tells that it is free.
    else before.dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
  };
}

/**
 * Nobody goes on typing in a button of the toolbar, or in the cross of a tab: without it the keyboard goes to where the
 * person was before.
 */
export function isClickedInFrame(element: Element | null): element is HTMLButtonElement {
  const isPointing = document.documentElement.hasAttribute('data-pointing');
  return isPointing && element instanceof HTMLButtonElement && !element.closest('[data-place-body], dialog, [popover]');
}

const open: HTMLDialogElement[] = [];

/** Attach to a `dialog`: everything else is out of reach while it is shown, and gets the focus back after it. */
export function showModal(node: HTMLDialogElement): () => void {
  const giveBack = keepKeyboard();
  node.showModal();
  open.push(node);
  return () => {
    open.splice(open.indexOf(node), 1);
    giveBack();
    // Once it has gone.
    queueMicrotask(showWaiting);
  };
}

/** Whether no newer dialog lies over this one. */
export function isFrontmost(node: HTMLDialogElement | undefined): boolean {
  return open.at(-1) === node;
}

/** Moves the keyboard along the rows of an open menu; answers whether the key was one for that. */
export function walkMenu({ key }: KeyboardEvent, menu: HTMLElement): boolean {
  const step = { ArrowDown: 1, ArrowUp: -1 }[key];
  if (!step) return false;
  const rows = [...menu.querySelectorAll<HTMLElement>('.item:enabled')];
  const at = rows.indexOf(document.activeElement as HTMLElement);
  rows.at(at < 0 && step < 0 ? -1 : (at + step) % rows.length)?.focus();
  return true;
}
