/** The keys that work anywhere in the window. */
import { resolve } from '../keymap/chords.ts';
import { DoubleShift } from '../keymap/double-shift.ts';
import { globalActions } from '../keymap/global-actions.ts';
import { keymap } from '../keymap/keymap.svelte.ts';
import { app } from '../state/app.ts';

/** What lies over the window and closes with Escape; while one is open no other key works here. */
const overlays: { isOpen: () => boolean; close: () => void }[] = [
  { isOpen: () => app.settings.keymapHelpOpen, close: () => (app.settings.keymapHelpOpen = false) },
  { isOpen: () => app.settings.settingsOpen, close: () => (app.settings.settingsOpen = false) },
  { isOpen: () => app.search.paletteOpen, close: () => (app.search.paletteOpen = false) },
  { isOpen: () => app.search.findPopupOpen, close: () => (app.search.findPopupOpen = false) },
];

const openOverlay = () => overlays.find(({ isOpen }) => isOpen());

const doubleShift = new DoubleShift();

/** Sees every key before any view does. */
export function onEarlyKey(event: KeyboardEvent): void {
  if (openOverlay()) return;
  const field = textField(event.target);
  if (!doubleShift.press(event, field !== null && !field.closest('.monaco-editor, .xterm'))) return;
  event.preventDefault();
  app.search.openPalette('file');
}

/** Key presses that no view used. */
export function onGlobalKey(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing) return;
  const overlay = openOverlay();
  if (overlay) {
    if (event.key === 'Escape') overlay.close();
    return;
  }
  if (app.terminals.imagePreview) return;
  const action = resolve(globalActions, event, keymap.platform, keymap.overrides);
  // A field takes back its own letters.
  if (!action || (action.id === 'edit.undo' && textField(event.target))) return;
  event.preventDefault();
  void action.run?.();
}

const NO_TEXT = new Set(['button', 'checkbox', 'color', 'file', 'radio', 'range', 'reset', 'submit']);

function textField(target: EventTarget | null): HTMLElement | null {
  if (target instanceof HTMLInputElement) return NO_TEXT.has(target.type) ? null : target;
  if (target instanceof HTMLTextAreaElement) return target;
  return target instanceof HTMLElement && target.isContentEditable ? target : null;
}
