import '../state/testing.ts';
import { flushSync, mount, unmount } from 'svelte';
import { beforeEach, expect, test } from 'vitest';
import { keymap } from './keymap.svelte.ts';
import KeymapPage from './KeymapPage.svelte';

beforeEach(() => {
  keymap.resetAll();
  const page = mount(KeymapPage, { target: document.body, props: { filter: 'save all' } });
  flushSync();
  return () => unmount(page);
});

const keys = () => document.querySelector<HTMLButtonElement>('.row .keys')!;
const click = (element: HTMLElement) => {
  element.click();
  flushSync();
};
const tool = (name: string) =>
  [...document.querySelectorAll<HTMLElement>('.row .tool')].find((button) => button.textContent?.trim() === name);

/** Answers whether the rest of the window saw the key. */
function press(init: KeyboardEventInit): boolean {
  let seen = false;
  const see = () => (seen = true);
  window.addEventListener('keydown', see);
  keys().dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init }));
  window.removeEventListener('keydown', see);
  flushSync();
  return seen;
}

test('new keys are pressed, not written', () => {
  const before = keys().textContent;
  click(keys());
  expect(press({ key: 'Shift', code: 'ShiftLeft', shiftKey: true })).toBe(false);
  expect(keys().textContent).toContain('Press a shortcut…');
  // Whoever only wants to go on from here keeps the keys that there were.
  press({ key: 'Tab', code: 'Tab' });
  expect(press({ key: 'Escape', code: 'Escape' })).toBe(false);
  expect(keys().textContent).toBe(before);

  click(keys());
  // A bare letter would run the action whenever somebody types it.
  press({ key: 'K', code: 'KeyK', shiftKey: true });
  expect(keys().textContent).toContain('Shift+K types. Press it again to use it.');
  press({ key: 'K', code: 'KeyK', shiftKey: true });
  expect(keys().textContent?.trim()).toBe('Shift+K');
  expect(press({ key: 'j', code: 'KeyJ' })).toBe(true);

  click(tool('Clear')!);
  expect([keys().textContent?.trim(), tool('Clear'), keymap.changed]).toEqual(['None', undefined, 1]);
  expect(document.activeElement).toBe(keys());
  click(tool('Reset')!);
  expect([keys().textContent, keymap.changed]).toEqual([before, 0]);
});

test('a chord that is taken says by whom', () => {
  click(keys());
  press({ key: 'E', code: 'KeyE', ctrlKey: true });
  expect(document.querySelector('.row .clash')?.textContent).toBe('Ctrl+E also runs Recent Files');
});
