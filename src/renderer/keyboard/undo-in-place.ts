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
