import { editFocusedConsole } from '../consoles/consoles.ts';
import { editFocusedTerminal } from '../terminals/sessions.ts';

/** Menu commands for text (cut, copy, paste, select all) that a view with a selection of its own takes itself. */
type EditCommand = Parameters<Parameters<typeof tarvik.edit.onCommand>[0]>[0];

/** Asked in this order; the first that answers true had the focus and took the command. */
const takers: ((command: EditCommand) => boolean)[] = [editFocusedTerminal, editFocusedConsole];

export function takeEditCommand(command: EditCommand): void {
  if (!takers.some((take) => take(command))) tarvik.edit.fallback(command);
}
