import type { EditCommand } from '../../shared/channels/app.ts';
import { editFocusedConsole } from '../ledgra/consoles.ts';
import { editFocusedTerminal } from '../terminals/sessions.ts';

/** The views with a selection of their own, asked in this order: the first that answers true took the command. */
const takers: ((command: EditCommand) => boolean)[] = [editFocusedTerminal, editFocusedConsole];

export function takeEditCommand(command: EditCommand): void {
  if (!takers.some((take) => take(command))) tarvik.edit.fallback(command);
}
