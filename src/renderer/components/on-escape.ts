import type { Attachment } from 'svelte/attachments';
import { on } from 'svelte/events';

/** Escape closes a bar from everywhere in it, also from a button that was just pressed. */
export const onEscape =
  (close: () => void): Attachment<HTMLElement> =>
  (bar) =>
    on(bar, 'keydown', (event) => {
      if (event.key !== 'Escape' || event.isComposing) return;
      event.preventDefault();
      event.stopPropagation();
      close();
    });
