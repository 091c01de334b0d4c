import type { EditCommand } from '../../shared/channels/app.ts';
import { editFocusedConsole } from '../ledgra/consoles.ts';
import { editFocusedTerminal } from '../terminals/sessions.ts';

const FIELD = 'input:not([type=checkbox]), textarea, [contenteditable]';

/** All of a text that is only read: what can be scrolled around where it was clicked, and not the whole window. */
function selectRead(command: EditCommand): boolean {
  if (command !== 'selectAll' || document.activeElement?.matches(FIELD)) return false;
  const selection = getSelection()!;
  let region = selection.anchorNode?.parentElement;
  while (region && !/auto|scroll/.test(getComputedStyle(region).overflowY)) region = region.parentElement;
  if (region) selection.selectAllChildren(region);
  return true;
}

/** The views with a selection of their own, asked in this order: the first that answers true took the command. */
const takers: ((command: EditCommand) => boolean)[] = [editFocusedTerminal, editFocusedConsole, selectRead];

export function takeEditCommand(command: EditCommand): void {
  if (!takers.some((take) => take(command))) tarvik.edit.fallback(command);
}
