/**
 * The browser has one history for all fields of a page. Where a field's own part ends, the next undo would lead the keyboard
 * to the text that was written in before, and the one after it would take back words there.
 */
addEventListener(
  'beforeinput',
  (event) => {
    const isHistory = event.inputType === 'historyUndo' || event.inputType === 'historyRedo';
    if (isHistory && event.target !== document.activeElement) event.preventDefault();
  },
  true,
);

/**
 * A text has a history of its own. What the browser has noted of the letters typed there would lie for good over that of the
 * fields in which one wrote before; it forgets it for what leaves its place.
 */
addEventListener('focusout', ({ target }) => {
  if (!(target instanceof HTMLTextAreaElement && target.matches('.monaco-editor .inputarea'))) return;
  setTimeout(() => {
    // Who only looks into another program goes on typing there.
    if (document.activeElement !== target) target.parentElement?.insertBefore(target, target.nextSibling);
  });
});
