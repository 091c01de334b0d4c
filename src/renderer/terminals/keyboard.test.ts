import { expect, test } from 'vitest';
import { keyAction, leftToWindow, programKey } from './keyboard.ts';
import { moved, type Move } from './keyboard-selection.ts';

/** "ctrl+shift+c"; a part in brackets is the physical key of a letter that is not Latin. */
function press(chord: string) {
  const parts = chord.split('+');
  const last = parts.pop()!;
  const [, key, code] = /^(.+?)(?:\[(\w+)\])?$/.exec(last)!;
  const held = (name: string) => parts.includes(name);
  return {
    key: key!,
    code: code ?? '',
    ctrlKey: held('ctrl'),
    altKey: held('alt'),
    shiftKey: held('shift'),
    metaKey: held('meta'),
    isComposing: held('composing'),
  };
}

const send = (text: string) => ({ do: 'send', text });
const edit = (text: string) => ({ do: 'edit', text });
const select = (move: Move) => ({ do: 'select', move });

test.each<[string, object | null, object | null]>([
  // chord, macOS, others
  ['meta+c', { do: 'copy' }, null],
  ['ctrl+shift+C', null, { do: 'copy' }],
  ['ctrl+shift+С[KeyC]', null, { do: 'copy' }],
  ['meta+v', { do: 'paste' }, null],
  ['ctrl+shift+V', null, { do: 'paste' }],
  ['meta+f', { do: 'find' }, null],
  ['ctrl+shift+F', null, null],
  ['ctrl+alt+f', null, { do: 'find' }],
  ['ctrl+shift+A', null, null],
  ['ctrl+c', null, null],
  ['ctrl+shift+Tab', { do: 'leaveToWindow' }, { do: 'leaveToWindow' }],
  ['ctrl+alt+shift+ArrowLeft', { do: 'leaveToWindow' }, { do: 'leaveToWindow' }],
  ['shift+Enter', send('\x1b\r'), send('\x1b\r')],
  ['alt+Enter', send('\x1b\r'), send('\x1b\r')],
  ['alt+shift+Enter', null, null],
  ['composing+shift+Enter', null, null],
  ['alt+ArrowLeft', send('\x1bb'), null],
  ['alt+ArrowUp', null, null],
  ['ctrl+ArrowRight', null, edit('\x1bf')],
  ['ctrl+Backspace', null, edit('\x17')],
  ['ctrl+/', send('\x1f'), send('\x1f')],
  ['ctrl+shift+^', send('\x1e'), send('\x1e')],
  ['ctrl+2', send('\0'), send('\0')],
  ['ctrl+@[KeyQ]', send('\0'), send('\0')],
  ['ctrl+\\[Minus]', send('\x1c'), send('\x1c')],
  ['ctrl+alt+2', null, null],
  ['meta+Backspace', send('\x15'), null],
  ['Home', edit('\x01'), edit('\x01')],
  ['shift+ArrowLeft', select('cellLeft'), select('cellLeft')],
  ['shift+alt+ArrowLeft', select('wordLeft'), select('cellLeft')],
  ['shift+ctrl+ArrowLeft', select('cellLeft'), select('wordLeft')],
  ['shift+meta+ArrowDown', select('bufferEnd'), select('rowDown')],
  ['shift+ctrl+Home', select('lineStart'), select('bufferStart')],
  ['shift+End', select('lineEnd'), select('lineEnd')],
  ['a', null, null],
])('%s', (chord, mac, other) => {
  expect([keyAction(press(chord), 'mac'), keyAction(press(chord), 'other')]).toEqual([mac, other]);
});

test.each([
  // chord, at a prompt, in a full-screen program, beside an agent
  ['ctrl+r', false, false, false],
  ['alt+b', false, false, false],
  ['F5', false, false, false],
  ['ctrl+alt+s', true, true, true],
  ['shift+F10', true, false, true],
  ['ctrl+F4', true, false, true],
  ['alt+1', true, false, true],
  ['alt+&[Digit1]', true, false, true],
  ['alt+é[Digit2]', true, false, true],
  ['alt+И[KeyB]', false, false, false],
  ['shift+Escape', true, true, true],
  ['Escape', false, false, false],
  ['alt+ArrowLeft', true, false, false],
  ['ctrl+ArrowLeft', false, false, false],
  ['ctrl+PageDown', true, false, true],
  ['PageDown', false, false, false],
])('%s may be the window’s: %s, %s, %s', (chord, ...expected) => {
  const readers = ['shell', 'fullScreen', 'agent'] as const;
  expect(readers.map((reader) => leftToWindow(press(chord), reader))).toEqual(expected);
});

test('a program is told of cursor keys as by every terminal', () => {
  const told = (chord: string, application = false) => programKey(press(chord), application);
  expect([told('Home'), told('End', true), told('shift+ArrowLeft'), told('ctrl+shift+End', true)]).toEqual([
    '\x1b[H',
    '\x1bOF',
    '\x1b[1;2D',
    '\x1b[1;6F',
  ]);
});

test.each<[Move, number, number, number, number]>([
  // move, from row and column, to row and column
  ['cellLeft', 1, 0, 0, 19],
  ['cellRight', 0, 20, 1, 1],
  ['cellLeft', 0, 0, 0, 0],
  ['cellRight', 2, 20, 2, 20],
  ['wordRight', 0, 0, 0, 5],
  ['wordRight', 0, 5, 0, 9],
  ['wordLeft', 0, 16, 0, 9],
  ['wordLeft', 1, 20, 1, 0],
  ['lineEnd', 0, 3, 0, 16],
  ['rowUp', 0, 4, 0, 4],
  ['bufferEnd', 0, 4, 2, 20],
])('%s from %i:%i', (move, row, column, toRow, toColumn) => {
  const lines = ['make all --force', '', 'x'];
  const grid = { columns: 20, lastRow: 2, text: (at: number) => lines[at]! };
  expect(moved({ row, column }, move, grid)).toEqual({ row: toRow, column: toColumn });
});
