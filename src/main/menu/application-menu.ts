import type { Desktop } from '../../desktop/desktop.ts';
import type { Menu, MenuItem } from '../../desktop/menu.ts';
import type { EditCommand } from '../../shared/channels/app.ts';
import { PROJECT_PAGE } from '../../shared/project-page.ts';

/**
 * The program's menus. The clipboard's four items act on nothing themselves: each is told to `route`, for only the
 * page knows whether a terminal or a console with a selection of its own is meant.
 */
export function applicationMenu(desktop: Desktop, route: (command: EditCommand) => void): Menu[] {
  const edit = (label: string, keys: string, command: EditCommand): MenuItem => ({
    label,
    keys,
    edits: true,
    click: () => route(command),
  });
  const separator = { separator: true } as const;
  return [
    {
      label: 'Edit',
      items: [
        { role: 'undo' },
        { role: 'redo' },
        separator,
        edit('Cut', 'CmdOrCtrl+X', 'cut'),
        edit('Copy', 'CmdOrCtrl+C', 'copy'),
        edit('Paste', 'CmdOrCtrl+V', 'paste'),
        edit('Select All', 'CmdOrCtrl+A', 'selectAll'),
      ],
    },
    {
      label: 'View',
      items: [
        { role: 'reload' },
        { role: 'toggleDevTools' },
        separator,
        { role: 'resetZoom' },
        { role: 'zoomIn' },
        { role: 'zoomOut' },
        separator,
        { role: 'toggleFullScreen' },
      ],
    },
    {
      label: 'Window',
      items: [
        { label: 'Minimize', click: () => void desktop.window?.minimize() },
        { label: 'Close', click: () => void desktop.close() },
      ],
    },
    { label: 'Help', items: [{ label: 'Tarvik on GitHub', click: () => void desktop.openLink(PROJECT_PAGE) }] },
  ];
}
