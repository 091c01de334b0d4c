import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import { actionShortcut } from '../keymap/keymap.svelte.ts';
import { findInTerminal, shellTerminal } from './sessions.ts';

/** What a right-click in a shell offers. Null: the click is for the program, which takes the mouse. */
export function terminalMenu(id: string, event: MouseEvent): ContextMenuItem[] | null {
  const shell = shellTerminal(id);
  if (!shell || shell.takesClick(event)) return null;
  const menu: ContextMenuItem[] = [
    { label: 'Paste', shortcut: actionShortcut('terminal.paste'), run: () => shell.paste() },
    {
      label: 'Find…',
      shortcut: actionShortcut('terminal.find'),
      separatorBefore: true,
      run: () => findInTerminal(id),
    },
  ];
  if (shell.terminal.hasSelection())
    menu.unshift({ label: 'Copy', shortcut: actionShortcut('terminal.copy'), run: () => shell.edit('copy') });
  // A full-screen program would have to draw itself anew.
  if (shell.terminal.buffer.active.type === 'normal') menu.push({ label: 'Clear', run: () => shell.clear() });
  return menu;
}
