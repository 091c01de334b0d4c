import { app } from '../state/app.ts';

/** What lies over the window and closes with Escape; while one is open no other key works here. */
const overlays: { isOpen: () => boolean; close: () => void }[] = [
  { isOpen: () => app.keymapHelpOpen, close: () => (app.keymapHelpOpen = false) },
  { isOpen: () => app.settingsOpen, close: () => (app.settingsOpen = false) },
  { isOpen: () => app.paletteOpen, close: () => (app.paletteOpen = false) },
  { isOpen: () => app.findPopupOpen, close: () => (app.findPopupOpen = false) },
];

/** Key presses that no view used. */
export function onGlobalKey(event: KeyboardEvent): void {
  if (event.defaultPrevented) return;
  const overlay = overlays.find(({ isOpen }) => isOpen());
  if (overlay) {
    if (event.key === 'Escape') overlay.close();
    return;
  }
  if (app.imagePreview) return;
  if (isUndo(event) && !inTextField(event)) {
    event.preventDefault();
    void app.undo();
  }
}

function isUndo({ key, metaKey, ctrlKey, shiftKey, altKey }: KeyboardEvent): boolean {
  const [command, other] = tarvik.platform === 'darwin' ? [metaKey, ctrlKey] : [ctrlKey, metaKey];
  return key.toLowerCase() === 'z' && command && !other && !shiftKey && !altKey;
}

/** Editors and shells type into a field too, and have an undo of their own. */
function inTextField({ target }: KeyboardEvent): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
}
