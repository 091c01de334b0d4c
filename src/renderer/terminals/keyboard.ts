/** The keys that the page's terminals take before the program in them does. */
import type { Terminal } from '@xterm/xterm';
import { NEW_LINE } from '../../shared/agent-input.ts';
import { letterOrDigit } from '../../shared/pressed-key.ts';
import { inForeignBrowser } from '../foreign-browser.ts';
import { hasJustLedHere } from '../keyboard/held-down.ts';
import { keymap } from '../keymap/keymap.svelte.ts';
import { KeyboardSelection, type Move } from './keyboard-selection.ts';

type KeyHooks = {
  copy(text: string): void;
  paste(): void;
  /** Straight to the program. */
  send(text: string): void;
  /** The one text to a shell at its prompt, the other to a program in it; answers whether it was the shell. */
  sendToReader?(shell: string, program: string): Promise<boolean>;
  /** Opens the find bar. */
  find?(): void;
  /** Whether a coding agent runs there. */
  hasAgent?(): boolean;
  /** There is no program: the keys that the terminal itself does not take are the window's. */
  readOnly?: boolean;
};

type KeyAction =
  | { do: 'copy' | 'paste' | 'find' | 'selectAll' }
  /** Neither the terminal nor this keyboard: the window's own. */
  | { do: 'leaveToWindow' }
  | { do: 'send'; text: string }
  /** Only at a prompt: a program gets the key itself. */
  | { do: 'edit'; text: string }
  | { do: 'select'; move: Move };

type Key = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey' | 'isComposing'>;
type Platform = 'mac' | 'other';

const WORD_LEFT = '\x1bb';
const WORD_RIGHT = '\x1bf';
const LINE_START = '\x01';
const LINE_END = '\x05';
const ERASE_WORD = '\x17';
const ERASE_LINE = '\x15';
/**
 * Control characters that lie on no letter, by the sign that the key prints: on many keyboards that is reached with
 * AltGr, and the component would go by the letter on the same key.
 */
const CONTROL_SIGNS: Record<string, string> = {
  '2': '\0',
  '@': '\0',
  '[': '\x1b',
  '\\': '\x1c',
  ']': '\x1d',
  '^': '\x1e',
  '/': '\x1f',
  _: '\x1f',
  '?': '\x7f',
};

/** What a pressed key asks of the terminal itself; null leaves it to the program. */
export function keyAction(event: Key, platform: Platform): KeyAction | null {
  const { key, ctrlKey, altKey, shiftKey, metaKey } = event;
  const mac = platform === 'mac';
  if (key === 'Tab' && ctrlKey && !altKey && !metaKey) return { do: 'leaveToWindow' };
  // The keys that lead from pane to pane: whoever comes in by them must get out again.
  if (key.startsWith('Arrow') && ctrlKey && altKey && shiftKey) return { do: 'leaveToWindow' };

  const primary = mac ? metaKey && !ctrlKey && !altKey && !shiftKey : ctrlKey && shiftKey && !altKey;
  if (primary) {
    const letter = letterOrDigit(event);
    if (letter === 'c') return { do: 'copy' };
    if (letter === 'v') return { do: 'paste' };
    if (letter === 'f') return mac ? { do: 'find' } : null;
    if (letter === 'a') return mac ? { do: 'selectAll' } : null;
  }
  // Ctrl+Shift+F searches the project here, and Ctrl+F belongs to the shell.
  if (!mac && ctrlKey && altKey && !shiftKey && !metaKey && letterOrDigit(event) === 'f') return { do: 'find' };

  if (key === 'Enter') {
    const newLine = !event.isComposing && !metaKey && !ctrlKey && shiftKey !== altKey;
    return newLine ? { do: 'send', text: NEW_LINE } : null;
  }
  const control = ctrlKey && !altKey && !metaKey ? CONTROL_SIGNS[key] : undefined;
  if (control !== undefined) return { do: 'send', text: control };
  if (!shiftKey) return lineEditing(event, mac);
  const move = selectionMove(event, mac);
  return move ? { do: 'select', move } : null;
}

/**
 * Whether a key is the window's where the window has a use for it. Shells live by Control or Alt with a letter and by
 * bare function and page keys; a program that fills the screen has a use for all but Control and Alt together. Agents fill
 * it, too, and one works beside them all day: of Alt they only know letters and arrows.
 */
export function leftToWindow(event: Key, reader: 'shell' | 'fullScreen' | 'agent'): boolean {
  const { key, ctrlKey, altKey, shiftKey, metaKey } = event;
  if (ctrlKey && altKey) return true;
  // It hides a tool window. Pressed once more, a shell would take it for Escape, which stops an agent.
  if (key === 'Escape' && shiftKey) return true;
  if (reader === 'fullScreen') return false;
  const held = ctrlKey || altKey || shiftKey || metaKey;
  if (/^(?:F\d+|Page(?:Up|Down))$/.test(key)) return held;
  return altKey && (/^\d$/.test(letterOrDigit(event) ?? key) || (reader === 'shell' && key.startsWith('Arrow')));
}

/** The chords of text fields, in the bytes that shells know them by. */
function lineEditing({ key, ctrlKey, altKey, metaKey }: Key, mac: boolean): KeyAction | null {
  const held = [ctrlKey && 'ctrl', altKey && 'alt', metaKey && 'meta'].filter(Boolean).join('+');
  // No other program knows a Mac's chords by sequences of their own.
  const always = mac && MAC_EDITING[held]?.[key];
  if (always) return { do: 'send', text: always };
  const atPrompt = (mac && held !== '' ? undefined : EDITING[held])?.[key];
  return atPrompt ? { do: 'edit', text: atPrompt } : null;
}

const MAC_EDITING: Record<string, Record<string, string>> = {
  alt: { ArrowLeft: WORD_LEFT, ArrowRight: WORD_RIGHT, Backspace: ERASE_WORD },
  meta: { ArrowLeft: LINE_START, ArrowRight: LINE_END, Backspace: ERASE_LINE },
};
const EDITING: Record<string, Record<string, string>> = {
  '': { Home: LINE_START, End: LINE_END },
  ctrl: { ArrowLeft: WORD_LEFT, ArrowRight: WORD_RIGHT, Backspace: ERASE_WORD },
};

const CURSOR_KEYS: Record<string, string> = {
  ArrowUp: 'A',
  ArrowDown: 'B',
  ArrowRight: 'C',
  ArrowLeft: 'D',
  Home: 'H',
  End: 'F',
};

/** A key as every terminal tells it to a program; `application`: the program has asked for the other form. */
export function programKey({ key, ctrlKey, altKey, shiftKey, metaKey }: Key, application: boolean): string {
  if (key === 'Backspace') return '\b';
  const modifiers = 1 + Number(shiftKey) + 2 * Number(altKey) + 4 * Number(ctrlKey) + 8 * Number(metaKey);
  if (modifiers > 1) return `\x1b[1;${modifiers}${CURSOR_KEYS[key]}`;
  return `\x1b${application ? 'O' : '['}${CURSOR_KEYS[key]}`;
}

function selectionMove({ key, ctrlKey, altKey, metaKey }: Key, mac: boolean): Move | undefined {
  if (mac && metaKey) {
    const move = { ArrowLeft: 'lineStart', ArrowRight: 'lineEnd', ArrowUp: 'bufferStart', ArrowDown: 'bufferEnd' }[key];
    if (move) return move as Move;
  }
  const byWord = mac ? altKey : ctrlKey;
  switch (key) {
    case 'ArrowLeft':
      return byWord ? 'wordLeft' : 'cellLeft';
    case 'ArrowRight':
      return byWord ? 'wordRight' : 'cellRight';
    case 'ArrowUp':
      return 'rowUp';
    case 'ArrowDown':
      return 'rowDown';
    case 'Home':
      return ctrlKey && !mac ? 'bufferStart' : 'lineStart';
    case 'End':
      return ctrlKey && !mac ? 'bufferEnd' : 'lineEnd';
    default:
      return undefined;
  }
}

/** Answers how to let go of the terminal again. */
export function attachKeyboard(terminal: Terminal, hooks: KeyHooks): () => void {
  const platform: Platform = tarvik.platform === 'darwin' ? 'mac' : 'other';
  const selection = new KeyboardSelection(terminal);

  const take = (event: KeyboardEvent): boolean => {
    const action = keyAction(event, platform);
    const toReader = async (text: string) =>
      (await hooks.sendToReader?.(text, programKey(event, terminal.modes.applicationCursorKeysMode))) ?? true;
    switch (action?.do) {
      case 'copy': {
        const text = terminal.getSelection();
        if (text) hooks.copy(text);
        // Elsewhere the browser has another use for this chord.
        return terminal.hasSelection() || platform === 'other';
      }
      case 'paste':
        hooks.paste();
        return true;
      case 'find':
        hooks.find?.();
        return hooks.find !== undefined;
      case 'selectAll':
        selection.selectAll();
        return true;
      case 'send':
        selection.clear();
        hooks.send(action.text);
        return true;
      case 'edit':
        selection.clear();
        void toReader(action.text);
        return true;
      case 'select':
        void toReader('').then((isShell) => isShell && selection.move(action.move));
        return true;
    }
    if (!selection.exists) return false;
    const types = event.key.length === 1 && !event.metaKey && !event.ctrlKey;
    if (event.key === 'Escape' || types) selection.clear();
    return event.key === 'Escape';
  };

  terminal.attachCustomKeyEventHandler((event) => {
    if (event.type !== 'keydown') return true;
    const fullScreen = terminal.buffer.active.type === 'alternate';
    const reader = hooks.hasAgent?.() ? 'agent' : fullScreen ? 'fullScreen' : 'shell';
    if (leftToWindow(event, reader) && keymap.actionFor(event)) return false;
    // It would answer what the agent asks, or stop its work.
    if (reader === 'agent' && hasJustLedHere(event)) {
      event.preventDefault();
      return false;
    }
    const wanted = keyAction(event, platform)?.do;
    if (wanted === 'leaveToWindow' || (wanted === 'paste' && inForeignBrowser)) return false;
    if (!take(event)) return !hooks.readOnly;
    event.preventDefault();
    event.stopPropagation();
    return false;
  });

  const forget = () => selection.forget();
  terminal.element?.addEventListener('mousedown', forget, true);
  return () => terminal.element?.removeEventListener('mousedown', forget, true);
}
