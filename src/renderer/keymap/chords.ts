/**
 * Keyboard shortcuts as texts such as "shift+meta+o": which key press they mean, and how they read. For all keys but
 * letters the place on the keyboard counts.
 */
import { letterOrDigit } from '../../shared/pressed-key.ts';
import type { Platform } from '../platform.ts';
import type { ActionDefinition } from './actions.ts';

const MODIFIERS = ['ctrl', 'alt', 'shift', 'meta'] as const;
type Modifier = (typeof MODIFIERS)[number];

type ParsedChord = Record<Modifier, boolean> & { key: string };
export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>;
/** By action: the chords that replace its own. An empty list leaves the action without any. */
export type KeymapOverrides = Readonly<Record<string, readonly string[]>>;
/** A chord that several actions hold. */
type ChordClash = { chord: string; actionIds: string[] };

type Chorded = Pick<ActionDefinition, 'id' | 'mac' | 'win'>;

const MODIFIER_ALIASES: Readonly<Record<string, Modifier>> = {
  cmd: 'meta',
  meta: 'meta',
  command: 'meta',
  ctrl: 'ctrl',
  control: 'ctrl',
  alt: 'alt',
  opt: 'alt',
  option: 'alt',
  shift: 'shift',
};

const NAMED_KEYS: Readonly<Record<string, string>> = {
  Escape: 'escape',
  Enter: 'enter',
  NumpadEnter: 'enter',
  Space: 'space',
  Backspace: 'backspace',
  Delete: 'delete',
  Tab: 'tab',
  Insert: 'insert',
  ArrowLeft: 'left',
  ArrowRight: 'right',
  ArrowUp: 'up',
  ArrowDown: 'down',
  Home: 'home',
  End: 'end',
  PageUp: 'pageup',
  PageDown: 'pagedown',
  Backquote: 'backquote',
  Slash: 'slash',
  Backslash: 'backslash',
  BracketLeft: 'openbracket',
  BracketRight: 'closebracket',
  Comma: 'comma',
  Period: 'period',
  Minus: 'minus',
  Equal: 'equals',
  Semicolon: 'semicolon',
  Quote: 'quote',
};

const SIGNS: Readonly<Record<string, string>> = {
  backquote: '`',
  slash: '/',
  backslash: '\\',
  openbracket: '[',
  closebracket: ']',
  comma: ',',
  period: '.',
  minus: '-',
  equals: '=',
  semicolon: ';',
  quote: "'",
};
const SHARED_LABELS: Readonly<Record<string, string>> = { left: '←', right: '→', up: '↑', down: '↓', ...SIGNS };
const MAC_GLYPHS: Readonly<Record<string, string>> = {
  ...SHARED_LABELS,
  escape: '⎋',
  enter: '⏎',
  space: '␣',
  backspace: '⌫',
  delete: '⌦',
  tab: '⇥',
  home: '↖',
  end: '↘',
  pageup: '⇞',
  pagedown: '⇟',
};
const WIN_NAMES: Readonly<Record<string, string>> = {
  ...SHARED_LABELS,
  escape: 'Esc',
  enter: 'Enter',
  space: 'Space',
  backspace: 'Backspace',
  delete: 'Del',
  tab: 'Tab',
  insert: 'Insert',
  home: 'Home',
  end: 'End',
  pageup: 'PageUp',
  pagedown: 'PageDown',
};
const MAC_MODIFIERS: Record<Modifier, string> = { ctrl: '⌃', alt: '⌥', shift: '⇧', meta: '⌘' };
const WIN_MODIFIERS: Record<Modifier, string> = { ctrl: 'Ctrl', alt: 'Alt', shift: 'Shift', meta: 'Win' };

const MODIFIER_KEYS = new Set(['Shift', 'Control', 'Alt', 'Meta', 'AltGraph']);

/** The name of the key that was pressed. */
function keyToken({ code, key }: Pick<KeyPress, 'code' | 'key'>): string {
  if (/^F\d{1,2}$/.test(code)) return code.toLowerCase();
  return letterOrDigit({ code, key }) ?? NAMED_KEYS[code] ?? key.toLowerCase();
}

export function parseChord(text: string): ParsedChord {
  const chord: ParsedChord = { ctrl: false, alt: false, shift: false, meta: false, key: '' };
  // The plus key stands last, behind the plus that joins it to the rest.
  const plus = /^(.*\+)?\s*\+\s*$/.exec(text);
  const parts = (plus ? (plus[1] ?? '') : text).toLowerCase().split('+');
  for (const part of parts.map((part) => part.trim()).filter(Boolean)) {
    const modifier = MODIFIER_ALIASES[part];
    if (modifier) chord[modifier] = true;
    else chord.key = part;
  }
  if (plus) chord.key = '+';
  return chord;
}

function formatChord(chord: ParsedChord): string {
  return [...MODIFIERS.filter((modifier) => chord[modifier]), chord.key].join('+');
}

/** The one way to write a chord; two texts mean the same keys when these are equal. */
export function canonicalChord(text: string): string {
  return formatChord(parseChord(text));
}

/** The chord that was pressed; null while only modifiers are held. */
export function chordFromEvent(event: KeyPress): string | null {
  if (MODIFIER_KEYS.has(event.key)) return null;
  const { ctrlKey: ctrl, altKey: alt, shiftKey: shift, metaKey: meta } = event;
  return formatChord({ ctrl, alt, shift, meta, key: keyToken(event) });
}

function chordMatches(chord: ParsedChord, event: KeyPress): boolean {
  return (
    chord.ctrl === event.ctrlKey &&
    chord.alt === event.altKey &&
    chord.shift === event.shiftKey &&
    chord.meta === event.metaKey &&
    chord.key === keyToken(event)
  );
}

/** What the keys of this keyboard print, by their place; empty where the browser does not tell. */
let printed: ReadonlyMap<string, string> = new Map();

export function usePrintedKeys(keys: ReadonlyMap<string, string>): void {
  printed = keys;
}

function keyLabel(token: string, platform: Platform): string {
  // A sign has its name from where it is on a US keyboard: on others another one stands on that key.
  const place = token in SIGNS && Object.keys(NAMED_KEYS).find((code) => NAMED_KEYS[code] === token);
  const sign = place && printed.get(place);
  if (sign) return sign.toUpperCase().length === 1 ? sign.toUpperCase() : sign;
  return (platform === 'mac' ? MAC_GLYPHS : WIN_NAMES)[token] ?? token.toUpperCase();
}

export function chordLabel(text: string, platform: Platform): string {
  const chord = parseChord(text);
  const names = platform === 'mac' ? MAC_MODIFIERS : WIN_MODIFIERS;
  const held = MODIFIERS.filter((modifier) => chord[modifier]).map((modifier) => names[modifier]);
  return [...held, keyLabel(chord.key, platform)].filter(Boolean).join(platform === 'mac' ? '' : '+');
}

export function isRebound(action: Pick<ActionDefinition, 'id'>, overrides: KeymapOverrides): boolean {
  return Object.hasOwn(overrides, action.id);
}

export function chordsFor(action: Chorded, platform: Platform, overrides: KeymapOverrides): readonly string[] {
  if (isRebound(action, overrides)) return overrides[action.id]!;
  return platform === 'mac' ? action.mac : action.win;
}

export function shortcutLabel(action: Chorded, platform: Platform, overrides: KeymapOverrides): string {
  return chordsFor(action, platform, overrides)
    .map((chord) => chordLabel(chord, platform))
    .join(' / ');
}

/** Every chord that more than one of the actions holds, in the order in which they are met. */
export function conflicts(actions: readonly Chorded[], platform: Platform, overrides: KeymapOverrides): ChordClash[] {
  const holders = new Map<string, Set<string>>();
  for (const action of actions) {
    for (const chord of chordsFor(action, platform, overrides).map(canonicalChord)) {
      holders.set(chord, (holders.get(chord) ?? new Set()).add(action.id));
    }
  }
  return [...holders].filter(([, ids]) => ids.size > 1).map(([chord, ids]) => ({ chord, actionIds: [...ids] }));
}

/** The action that a key press means: of several with its chord, the first. */
export function resolve<Action extends Chorded>(
  actions: readonly Action[],
  event: KeyPress,
  platform: Platform,
  overrides: KeymapOverrides,
): Action | undefined {
  return actions.find((action) =>
    chordsFor(action, platform, overrides).some((chord) => chordMatches(parseChord(chord), event)),
  );
}
