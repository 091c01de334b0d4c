/** The keys that work anywhere in the window. */
import { resolve } from '../keymap/chords.ts';
import { DoubleShift } from '../keymap/double-shift.ts';
import { globalActions } from '../keymap/global-actions.ts';
import { keymap } from '../keymap/keymap.svelte.ts';
import { app } from '../state/app.ts';

/** A dialog has the keys to itself: what they do must not happen behind it. */
const inDialog = () => document.querySelector('dialog:modal') !== null;

const doubleShift = new DoubleShift();

/** Sees every key before any view does. */
export function onEarlyKey(event: KeyboardEvent): void {
  if (inDialog()) return;
  const field = textField(event.target);
  if (!doubleShift.press(event, field !== null && !field.closest('.monaco-editor, .xterm'))) return;
  event.preventDefault();
  app.search.openPalette('file');
}

/** Key presses that no view used. */
export function onGlobalKey(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing || inDialog()) return;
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
