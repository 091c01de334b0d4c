import { afterEach, expect, test } from 'vitest';
import { roving } from './roving.ts';

const ends: (() => void)[] = [];
afterEach(() => ends.splice(0).forEach((end) => end()));

function list(html: string, ...lists: Parameters<typeof roving>[]) {
  document.body.innerHTML = `<div tabindex="-1">${html}</div>`;
  const holder = document.body.firstElementChild as HTMLElement;
  for (const options of lists) ends.push(roving(...options)(holder) as () => void);
  return holder;
}
const stops = () => [...document.querySelectorAll<HTMLElement>('button, input')].filter((one) => one.tabIndex === 0);
const names = () => stops().map(({ id }) => id);
const press = (key: string) => {
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  return document.activeElement!.id;
};
const changed = () => new Promise((resolve) => setTimeout(resolve));

test('each column of a list is one stop, and arrows move within it', async () => {
  const rows = [1, 2, 3].map((row) => `<input id="box${row}" type="checkbox"><button id="name${row}"></button>`);
  const holder = list(rows.join(''), ['button'], ['input']);
  expect(names()).toEqual(['box1', 'name1']);
  holder.focus();
  expect(['ArrowDown', 'ArrowDown', 'End', 'ArrowDown', 'ArrowUp'].map(press)).toEqual([
    'name1',
    'name2',
    'name3',
    'name3',
    'name2',
  ]);
  expect(names()).toEqual(['box1', 'name2']);
  holder.focus();
  expect(press('ArrowUp')).toBe('name2');
  // What comes and goes while one scrolls leaves a way in.
  holder.focus();
  document.querySelector('#name2')!.remove();
  await changed();
  expect(names()).toEqual(['box1', 'name1']);
});

test('a list that moves by itself is left at what it has chosen', async () => {
  list('<button id="a"></button><button id="b" aria-pressed="true"></button>', ['button', { moves: true }]);
  expect(names()).toEqual(['b']);
  document.querySelector('#b')!.setAttribute('aria-pressed', 'false');
  document.querySelector('#a')!.setAttribute('aria-pressed', 'true');
  await changed();
  expect(names()).toEqual(['a']);
  document.querySelector<HTMLElement>('#a')!.focus();
  expect(press('ArrowDown')).toBe('a');
});
