import { once } from '../keyboard/held-down.ts';
import { platform } from '../platform.ts';
import { app } from '../state/app.ts';

const isMac = platform === 'mac';

/**
 * What the keys do while the tree has the keyboard; answers whether this one did something.
 * @param page how many rows are in sight
 */
export function takeTreeKey(event: KeyboardEvent, page: number): boolean {
  // With Alt a key belongs to the window.
  if (event.altKey) return false;
  const command = isMac ? event.metaKey : event.ctrlKey;
  if (command && !event.shiftKey && takeCommand(event.key.toLowerCase())) return true;
  return (!event.ctrlKey && !event.metaKey && takeLetter(event)) || takeKey(event, command, page);
}

/** Who mistypes a name and goes back does not mean to delete a file. */
function takeLetter({ key, timeStamp }: KeyboardEvent): boolean {
  const letter = key === 'Backspace' ? '' : key;
  return [...letter].length <= 1 && app.tree.typeName(letter, timeStamp);
}

function takeCommand(key: string): boolean {
  const path = app.tree.selectedPath;
  if (key === 'v') once(() => app.files.pasteFiles())();
  else if (path === null) return false;
  else if (key === 'c') app.files.copyFiles([path]);
  else if (key === 'x') app.files.cutFiles([path]);
  else if (key === 'd') once(() => app.files.duplicate(path))();
  else return false;
  return true;
}

function takeKey({ key, shiftKey }: KeyboardEvent, command: boolean, page: number): boolean {
  const path = app.tree.selectedPath;
  switch (key) {
    case 'ArrowDown':
    case 'ArrowUp':
      app.tree.moveSelection(key === 'ArrowDown' ? 1 : -1);
      return true;
    case 'PageDown':
    case 'PageUp':
      app.tree.moveSelection(key === 'PageDown' ? page : -page);
      return true;
    case 'Home':
    case 'End':
      app.tree.moveToEnd(key === 'End');
      return true;
    case 'ArrowRight':
      void app.tree.expandSelection();
      return true;
    case 'ArrowLeft':
      app.tree.collapseSelection();
      return true;
    case 'Enter':
    case 'F4':
      void app.tree.activateSelection();
      return true;
    case 'F2':
    case 'F6':
      if (path === null || (key === 'F6' && !shiftKey)) return false;
      app.files.beginRename(path);
      return true;
    case 'Backspace':
    case 'Delete':
      if (path === null || (key === 'Backspace' && isMac && !command)) return false;
      void app.files.confirmTrash(path, app.tree.selectedRow?.isDirectory ?? false);
      return true;
    case 'Escape':
      // Whatever else Escape closes may close too.
      app.tree.selectedPath = null;
      return false;
    default:
      return false;
  }
}
