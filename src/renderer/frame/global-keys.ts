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
}
