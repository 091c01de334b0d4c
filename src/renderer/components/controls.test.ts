import { flushSync, mount, unmount, type Component } from 'svelte';
import { afterEach, expect, test, vi } from 'vitest';
import ConfirmDialog from './ConfirmDialog.svelte';
import Dropdown from './Dropdown.svelte';
import GlassGroup from './GlassGroup.svelte';
import Icon from './Icon.svelte';
import PromptDialog from './PromptDialog.svelte';
import './testing.ts';

let shown: object | undefined;
afterEach(() => shown && unmount(shown));

function show<Props extends Record<string, any>>(component: Component<Props>, props: Props) {
  shown = mount(component, { target: document.body, props });
  flushSync();
}

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;

function press(key: string, target: Element = document.activeElement!) {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
  target.dispatchEvent(event);
  flushSync();
  return event;
}

const FRUIT = ['Alpha', 'Apple', 'Beta'].map((label) => ({ label, value: label.toLowerCase() }));

test.each([
  ['the letter goes round', 'beta', ['a', 'a', 'Enter'], 'apple'],
  ['the last stays the last', 'beta', ['ArrowDown', 'ArrowDown', 'Enter'], null],
  ['End and Home', 'apple', ['End', 'Home', 'Enter'], 'alpha'],
  ['what is chosen already is no news', 'apple', ['Enter'], null],
  ['no option of that value: the first', 'gone', ['Enter'], 'alpha'],
  ['Escape takes nothing', 'apple', ['ArrowDown', 'Escape'], null],
])('a dropdown: %s', (_, value, keys, chosen) => {
  const onchange = vi.fn();
  show(Dropdown, { options: FRUIT, value, onchange, label: 'Fruit' });
  find('.trigger').focus();
  press('ArrowDown');
  expect(find('.trigger').getAttribute('aria-expanded')).toBe('true');
  keys.forEach((key) => press(key));
  expect(find('.trigger').getAttribute('aria-expanded')).toBe('false');
  expect(onchange.mock.calls).toEqual(chosen === null ? [] : [[chosen]]);
});

test('a dropdown keeps its Escape from what lies around it, and does not open with nothing to choose', () => {
  const outside = vi.fn();
  window.addEventListener('keydown', outside);
  show(Dropdown, { options: FRUIT, value: 'beta', onchange: vi.fn(), label: 'Fruit' });
  find('.trigger').click();
  flushSync();
  press('Escape', find('.trigger'));
  expect(outside).not.toHaveBeenCalled();
  window.removeEventListener('keydown', outside);
  void unmount(shown!);
  show(Dropdown, { options: [], value: '', onchange: vi.fn(), label: 'Fruit' });
  find('.trigger').click();
  flushSync();
  expect(find('[role=option]')).toBeNull();
});

test('the safe answer of a question has the keyboard, and only the other one confirms', () => {
  const [onConfirm, onClose] = [vi.fn(), vi.fn()];
  show(ConfirmDialog, { title: 'Close?', detail: 'It works.', confirmLabel: 'Close', onConfirm, onClose });
  expect(document.activeElement?.textContent).toContain('Cancel');
  press('Escape');
  find('.scrim').click();
  find('.dialog').click();
  expect([onConfirm.mock.calls.length, onClose.mock.calls.length]).toEqual([0, 2]);
  find('.btn.danger').click();
  expect([onConfirm.mock.calls.length, onClose.mock.calls.length]).toEqual([1, 3]);
});

test('a prompt confirms what is typed, without its blanks, and never blanks alone', () => {
  const [onConfirm, onClose] = [vi.fn(), vi.fn()];
  show(PromptDialog, { title: 'Name', label: 'Name', value: 'old', onConfirm, onClose });
  const field = find('#prompt-field') as HTMLInputElement;
  const type = (text: string) => {
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    flushSync();
    press('Enter', field);
  };
  type('  ');
  expect(onConfirm).not.toHaveBeenCalled();
  type(' new name ');
  expect(onConfirm.mock.calls).toEqual([['new name']]);
  expect(onClose).toHaveBeenCalledOnce();
});

test('an unknown icon is a page, an agent has its own mark, and a folded group is out of reach', () => {
  show(Icon as Component<any>, { name: 'no such icon' });
  expect(find('svg').classList.contains('lucide-file')).toBe(true);
  void unmount(shown!);
  show(Icon, { name: 'claude' });
  expect(find('svg').classList.contains('mark')).toBe(true);
  void unmount(shown!);
  show(GlassGroup as Component<any>, {
    icon: 'phone',
    label: 'Keys',
    open: false,
    onopen: vi.fn(),
    children: () => {},
  });
  expect([find('.face').inert, find('.tray').inert]).toEqual([false, true]);
});
