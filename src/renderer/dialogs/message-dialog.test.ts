import '../components/testing.ts';
import { flushSync, mount, tick, unmount } from 'svelte';
import { expect, test, vi } from 'vitest';
import MessageDialog from './MessageDialog.svelte';

test.each([
  { what: 'that comes up by itself is answered only once it can have been read', unasked: true, early: [] },
  { what: 'that the person brought up is answered at once', unasked: false, early: [0] },
])('a question $what', async ({ unasked, early }) => {
  vi.useFakeTimers();
  const given: number[] = [];
  const ask = { message: 'Switch?', buttons: ['Switch', 'Stay'], standard: 0, cancel: 1, unasked };
  const box = mount(MessageDialog, { target: document.body, props: { ask, answer: (button) => given.push(button) } });
  flushSync();
  for (const _ of [1, 2]) await tick();
  // Enter presses what has the keyboard.
  expect(document.activeElement!.localName).toBe(unasked ? 'div' : 'button');
  const click = (on: string) => {
    const event = new MouseEvent('click', { bubbles: true, detail: 1 });
    document.querySelector(on)!.dispatchEvent(event);
  };
  click('.answers button:last-child');
  expect(given).toEqual(early);
  const presses = (repeat: boolean) => {
    const enter = new KeyboardEvent('keydown', { key: 'Enter', repeat, bubbles: true, cancelable: true });
    return document.querySelector('.answers button')!.dispatchEvent(enter);
  };
  vi.advanceTimersByTime(1_000);
  expect([presses(true), presses(false)]).toEqual([false, true]);
  click('dialog');
  click('.answers button:last-child');
  expect(given).toEqual(unasked ? [0] : [0, 1, 0]);
  // The end of a command that somebody had begun: its Enter is a click without a pointer.
  const before = given.length;
  document.querySelector('dialog')!.dispatchEvent(new KeyboardEvent('keydown', { key: 's', bubbles: true }));
  document.querySelector<HTMLElement>('.answers button:last-child')!.click();
  expect(given.slice(before)).toEqual(early);
  await unmount(box);
  vi.useRealTimers();
});
