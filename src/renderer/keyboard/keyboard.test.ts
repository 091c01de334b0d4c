import { newApp } from '../state/testing.ts';
import { expect, test, vi } from 'vitest';
import { paneOf } from './keyboard.svelte.ts';

const app = newApp();
const pane = app.sections.focusedGroupId;
document.body.innerHTML = `
  <section data-place="${paneOf(pane)}"><div data-place-body tabindex="-1"><textarea id="shell"></textarea></div></section>
  <section data-place="commit">
    <div data-place-body tabindex="-1"><button id="card"></button><i id="gap"></i><textarea id="message"></textarea></div>
  </section>
  <footer id="footer"><button id="frame"></button></footer>
  <div popover="manual"><input id="filter" /></div>`;
app.keyboard.start();

const at = (id: string) => document.getElementById(id)!;
let x = 0;
const press = (id: string) => {
  // Each in another place: else it would be the second half of a double click.
  at(id).dispatchEvent(new MouseEvent('pointerdown', { bubbles: true, clientX: (x += 100) }));
  if (at(id).matches('button, textarea')) at(id).focus();
};
const write = (id: string, key = 'a') => {
  at(id).focus();
  at(id).dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
};

test.for<[act: string, hasGoneOn: boolean, act: (asked: number) => void]>([
  ['nothing', false, () => {}],
  ['a click into a text', true, () => press('message')],
  ['a click on the ground, there or elsewhere', false, () => (press('gap'), press('footer'))],
  ['the second half of a double click', false, () => ((x -= 100), press('card'))],
  ['a click on a button of the frame', false, () => press('frame')],
  ['what one writes in a menu', false, () => write('filter')],
  ['a letter', true, () => write('message')],
  ['a letter of an input method', true, () => write('message', 'Process')],
  ['a bare modifier', false, () => write('message', 'Shift')],
  ['a letter where no text is', false, () => write('card')],
  ['the Tab key that leads on', true, () => (write('card', 'Tab'), at('message').focus())],
  ['a shortcut that leads elsewhere', true, () => app.keyboard.give('commit')],
  [
    'what one clicks and writes in what is shown ahead',
    false,
    (asked) => (app.keyboard.givePane(pane, asked), press('shell'), write('shell')),
  ],
  [
    'a click between two steps of the way',
    true,
    (asked) => (app.keyboard.givePane(pane, asked), press('message'), app.keyboard.givePane(pane, asked)),
  ],
])('%s: has gone on is %s', async ([, hasGoneOn, act]) => {
  press('card');
  await new Promise((resolve) => setTimeout(resolve, 2));
  const asked = performance.now();
  await new Promise((resolve) => setTimeout(resolve, 2));
  act(asked);
  expect(app.keyboard.hasGoneOn(asked)).toBe(hasGoneOn);
});

test('who wrote before they agreed to a move has not gone on, whatever they answered before', () => {
  vi.useFakeTimers();
  const dialog = document.body.appendChild(document.createElement('dialog'));
  for (const [pause, isAsked] of [
    [60_000, false],
    [100, true],
  ] as const) {
    dialog.dispatchEvent(new Event('close'));
    vi.advanceTimersByTime(pause);
    write('message');
    if (isAsked) dialog.dispatchEvent(Object.assign(new Event('beforetoggle'), { newState: 'open' }));
    vi.advanceTimersByTime(1_000);
    const asked = app.keyboard.answeredAt;
    expect(app.keyboard.hasGoneOn(asked)).toBe(false);
  }
  dialog.remove();
  vi.useRealTimers();
});
