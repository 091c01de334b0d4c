import { expect, onTestFinished, test, vi } from 'vitest';
import { EDITOR_ACTIONS, GLOBAL_ACTIONS, type ActionDefinition } from './actions.ts';
import {
  canonicalChord,
  chordFromEvent,
  chordLabel,
  conflicts,
  parseChord,
  resolve,
  shortcutLabel,
  type KeyPress,
  usePrintedKeys,
} from './chords.ts';
import { DoubleShift } from './double-shift.ts';

/** A key press as the browser tells it: `held` are its modifiers. */
function pressed(code: string, key: string, held = ''): KeyPress {
  const [ctrlKey, altKey, shiftKey, metaKey] = ['ctrl', 'alt', 'shift', 'meta'].map((name) => held.includes(name));
  return { code, key, ctrlKey, altKey, shiftKey, metaKey } as KeyPress;
}

const action = (id: string, ...chords: string[]): ActionDefinition => ({
  id,
  title: id,
  category: 'Test',
  mac: chords,
  win: chords,
});

test.each([
  ['Cmd+Shift+P', 'shift+meta+p', '⇧⌘P', 'Shift+Win+P'],
  ['shift + meta + P', 'shift+meta+p', '⇧⌘P', 'Shift+Win+P'],
  ['ctrl+alt+shift+left', 'ctrl+alt+shift+left', '⌃⌥⇧←', 'Ctrl+Alt+Shift+←'],
  ['option+Backspace', 'alt+backspace', '⌥⌫', 'Alt+Backspace'],
  ['ctrl+pageup', 'ctrl+pageup', '⌃⇞', 'Ctrl+PageUp'],
  ['meta+comma', 'meta+comma', '⌘,', 'Win+,'],
  ['ctrl++', 'ctrl++', '⌃+', 'Ctrl++'],
  [' + ', '+', '+', '+'],
  ['a+b', 'b', 'B', 'B'],
])('the chord "%s" is %s and reads %s or %s', (text, canonical, mac, other) => {
  expect(canonicalChord(text)).toBe(canonical);
  expect(canonicalChord(canonical)).toBe(canonical);
  expect([chordLabel(text, 'mac'), chordLabel(text, 'other')]).toEqual([mac, other]);
});

test('a shortcut reads as the keys of this keyboard', () => {
  onTestFinished(() => usePrintedKeys(new Map()));
  usePrintedKeys(new Map(Object.entries({ Slash: '-', Minus: 'ß', BracketLeft: 'ü', KeyZ: 'y' })));
  const labels = ['ctrl+slash', 'ctrl+minus', 'ctrl+openbracket', 'ctrl+z', 'ctrl+comma'];
  expect(labels.map((chord) => chordLabel(chord, 'other'))).toEqual(['Ctrl+-', 'Ctrl+ß', 'Ctrl+Ü', 'Ctrl+Z', 'Ctrl+,']);
});

test.each([
  ['the letter counts, not its place', pressed('KeyQ', 'a', 'ctrl'), 'ctrl+a'],
  ['also where others have a sign', pressed('Semicolon', 'M', 'ctrl+shift'), 'ctrl+shift+m'],
  ['without Latin letters the place counts', pressed('KeyZ', 'я', 'ctrl'), 'ctrl+z'],
  ['a digit under another sign', pressed('Digit1', '&', 'shift'), 'shift+1'],
  ['the keypad is the same digit', pressed('Numpad1', '1', 'meta'), 'meta+1'],
  ['the keypad has its own plus', pressed('NumpadAdd', '+', 'ctrl'), 'ctrl++'],
  ['a key that only some layouts have', pressed('IntlBackslash', '<', 'ctrl'), 'ctrl+<'],
  ['a function key', pressed('F12', 'F12', 'alt'), 'alt+f12'],
  ['a modifier alone is no chord yet', pressed('ShiftLeft', 'Shift', 'shift'), null],
  ['nor is the third level', pressed('AltRight', 'AltGraph'), null],
])('a key press: %s', (_, event, chord) => {
  expect(chordFromEvent(event)).toBe(chord);
  if (chord) expect(resolve([action('other', 'f9'), action('it', chord)], event, 'other', {})?.id).toBe('it');
});

test('one modifier more is another chord, and a text without a key is none', () => {
  const actions = [action('none', 'shift+', ''), action('it', 'shift+left')];
  expect(resolve(actions, pressed('ArrowLeft', 'ArrowLeft', 'shift'), 'mac', {})?.id).toBe('it');
  expect(resolve(actions, pressed('ArrowLeft', 'ArrowLeft', 'shift+alt'), 'mac', {})).toBeUndefined();
  expect(parseChord('ctrl+').key).toBe('');
});

test('of two actions with one chord the first runs, and overrides replace what a table says', () => {
  const actions = [action('first', 'ctrl+k'), action('second', 'ctrl+k', 'f5')];
  const k = pressed('KeyK', 'k', 'ctrl');
  expect(resolve(actions, k, 'other', {})?.id).toBe('first');
  expect(resolve(actions, k, 'other', { first: [] })?.id).toBe('second');
  expect(shortcutLabel(actions[0]!, 'other', { first: [] })).toBe('');
  expect(shortcutLabel(actions[1]!, 'other', {})).toBe('Ctrl+K / F5');
});

test('clashes go by meaning, not by writing', () => {
  const actions = [action('a', 'meta+alt+down', 'alt+meta+down'), action('b', 'f5'), action('c', 'alt+cmd+Down')];
  expect(conflicts(actions, 'mac', {})).toEqual([{ chord: 'alt+meta+down', actionIds: ['a', 'c'] }]);
});

test('what Tarvik ships clashes nowhere on a Mac, and in two places elsewhere', () => {
  const actions = [...GLOBAL_ACTIONS, ...EDITOR_ACTIONS];
  expect(conflicts(actions, 'mac', {})).toEqual([]);
  expect(conflicts(actions, 'other', {})).toEqual([
    { chord: 'ctrl+w', actionIds: ['file.close', 'editor.extendSelection'] },
    { chord: 'ctrl+shift+w', actionIds: ['pane.close', 'editor.shrinkSelection'] },
  ]);
});

test.each([
  [
    'twice in time',
    [
      [0, 'Shift'],
      [399, 'Shift'],
    ],
    [false, true],
  ],
  [
    'too late: a new first press',
    [
      [0, 'Shift'],
      [400, 'Shift'],
      [500, 'Shift'],
    ],
    [false, false, true],
  ],
  [
    'a third press begins anew',
    [
      [0, 'Shift'],
      [100, 'Shift'],
      [200, 'Shift'],
    ],
    [false, true, false],
  ],
  [
    'a capital letter in between',
    [
      [0, 'Shift'],
      [50, 'A'],
      [100, 'Shift'],
    ],
    [false, false, false],
  ],
  [
    'held down',
    [
      [0, 'Shift'],
      [50, 'Shift', { repeat: true }],
      [100, 'Shift'],
    ],
    [false, false, true],
  ],
  [
    'with Control',
    [
      [0, 'Shift'],
      [50, 'Shift', { ctrlKey: true }],
    ],
    [false, false],
  ],
  [
    'in a field',
    [
      [0, 'Shift'],
      [50, 'Shift', {}, true],
    ],
    [false, false],
  ],
] as [string, [number, string, KeyboardEventInit?, boolean?][], boolean[]][])(
  'double Shift: %s',
  (_, presses, expected) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const detector = new DoubleShift();
    const start = performance.now();
    const answers = presses.map(([at, key, init, inTextField = false]) => {
      vi.advanceTimersByTime(start + at - performance.now());
      return detector.press({ key, ...init } as KeyboardEvent, inTextField);
    });
    expect(answers).toEqual(expected);
  },
);
