import '../state/testing.ts';
import { beforeEach, expect, test } from 'vitest';
import { ALL_ACTIONS, isFixed, KeymapState } from './keymap.svelte.ts';

const KEY = 'tarvik.keymap';
const byId = (id: string) => ALL_ACTIONS.find((action) => action.id === id)!;
const saveAll = byId('file.saveAll');

beforeEach(() => localStorage.clear());

test.each([
  [
    '{"file.saveAll":["f5"],"run.run":"f6","run.stop":[7],"gone.since":[]}',
    { 'file.saveAll': ['f5'], 'gone.since': [] },
  ],
  ['[["f5"]]', {}],
  ['null', {}],
  ['{"file.saveAll":', {}],
])('a stored keymap keeps what makes sense: %s', (stored, overrides) => {
  localStorage.setItem(KEY, stored);
  expect(new KeymapState('other').overrides).toEqual(overrides);
});

test('an action is moved, cleared and put back, and a reload finds it so', () => {
  const keymap = new KeymapState('mac');
  keymap.rebind(saveAll, ['Cmd+Shift+S']);
  expect(JSON.parse(localStorage.getItem(KEY)!)).toEqual({ 'file.saveAll': ['shift+meta+s'] });
  expect(new KeymapState('mac').label(saveAll)).toBe('⇧⌘S');

  keymap.rebind(saveAll, []);
  expect([keymap.label(saveAll), keymap.rebound(saveAll), keymap.changed]).toEqual(['', true, 1]);
  keymap.reset(saveAll);
  expect([keymap.label(saveAll), keymap.rebound(saveAll), keymap.changed]).toEqual(['⌘S', false, 0]);

  keymap.rebind(saveAll, ['f5']);
  keymap.resetAll();
  expect(localStorage.getItem(KEY)).toBe('{}');
});

test('only what can be moved clashes', () => {
  const keymap = new KeymapState('mac');
  keymap.rebind(byId('run.run'), ['meta+r']);
  keymap.rebind(byId('run.stop'), ['enter']);
  keymap.rebind(byId('run.build'), ['meta+b']);
  expect(keymap.clashes).toEqual([{ chord: 'meta+r', actionIds: ['run.run', 'editor.replace'] }]);
  expect(ALL_ACTIONS.filter(isFixed).map((action) => action.category)).toEqual([
    ...Array(4).fill('Project View'),
    ...Array(10).fill('Terminal'),
  ]);
});
