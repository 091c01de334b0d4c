import '../components/testing.ts';
import { flushSync, mount, unmount } from 'svelte';
import { expect, test, vi } from 'vitest';
import type { FileBox, FromDialogs, Listing, ToDialogs } from '../../shared/dialogs.ts';
import type { Line } from '../../shared/wire.ts';
import Dialogs from './Dialogs.svelte';

const ASK: FileBox = { title: 'Open Folder', button: 'Open', pick: 'folder', folder: '/home/kim' };
const listing = (folder: string): Listing => ({ asked: folder, folder, parent: '/', entries: [] });

test.each(['before', 'after'])('a path typed %s the first folder is listed is the one that opens', async (when) => {
  const said: FromDialogs[] = [];
  const line = { post: (message: FromDialogs) => said.push(message), receive: null } as unknown as Line;
  const dialogs = mount(Dialogs, { target: document.body, props: { line } });
  flushSync();
  const hear = (message: ToDialogs) => {
    line.receive!(message);
    flushSync();
  };
  hear({ question: { box: 'file', dark: true, ask: ASK }, id: 1 });
  const field = document.querySelector<HTMLInputElement>('[aria-label=Folder]')!;
  // As the browser does: at the caret, and instead of what is selected.
  const type = (text: string) => {
    field.setRangeText(text, field.selectionStart!, field.selectionEnd!, 'end');
    field.dispatchEvent(new Event('input', { bubbles: true }));
    flushSync();
  };
  field.focus();
  if (when === 'before') type('/work/shop');
  hear({ listing: listing(ASK.folder) });
  if (when === 'after') type('/work/shop');
  document.querySelector<HTMLButtonElement>('.answers button:last-child')!.click();
  hear({ listing: listing('/work/shop') });
  expect(said).toEqual([
    { list: ASK.folder },
    { list: '/work/' },
    { list: '/work/shop' },
    { answer: ['/work/shop'], id: 1 },
  ]);
  await unmount(dialogs);
});

test.each([
  ['/work', '/work', 'INPUT'],
  ['sho', '/home/kim', 'DIV'],
])('what is typed while the dialog opens is not lost: %s', async (letters, path, focused) => {
  const line = { post: () => {}, receive: null } as unknown as Line;
  const dialogs = mount(Dialogs, { target: document.body, props: { line } });
  flushSync();
  const press = (keys: string) => {
    for (const key of keys) document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  };
  press(letters.slice(0, 2));
  line.receive!({ question: { box: 'file', dark: true, ask: ASK }, id: 1 } satisfies ToDialogs);
  flushSync();
  press(letters.slice(2));
  const entries = ['apps', 'sea', 'shop'].map((name) => ({ name, folder: true }));
  line.receive!({ listing: { ...listing(ASK.folder), entries } } satisfies ToDialogs);
  await vi.waitFor(() => expect(document.activeElement!.tagName).toBe(focused));
  flushSync();
  expect(document.querySelector<HTMLInputElement>('[aria-label=Folder]')!.value).toBe(path);
  if (focused === 'DIV') expect(document.activeElement!.textContent).toContain('shop');
  await unmount(dialogs);
});

test('while a path is typed its folder is listed, and no list changes the field or what opens', async () => {
  const said: FromDialogs[] = [];
  const line = { post: (message: FromDialogs) => said.push(message), receive: null } as unknown as Line;
  const dialogs = mount(Dialogs, { target: document.body, props: { line } });
  flushSync();
  const hear = (message: ToDialogs) => {
    line.receive!(message);
    flushSync();
  };
  const rows = () => [...document.querySelectorAll('[role=option]')].map((row) => row.textContent!.trim());
  const open = () => document.querySelector<HTMLButtonElement>('.answers button:last-child')!.click();
  hear({ question: { box: 'file', dark: true, ask: ASK }, id: 1 });
  hear({ listing: listing(ASK.folder) });
  const field = document.querySelector<HTMLInputElement>('[aria-label=Folder]')!;
  const type = (text: string) => {
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    flushSync();
  };
  const entries = ['shop', 'store'].map((name) => ({ name, folder: true }));
  type('/work/');
  hear({ listing: { ...listing('/work'), asked: '/work/', entries } });
  expect([field.value, rows()]).toEqual(['/work/', ['shop', 'store']]);
  type('/work/st');
  // There is no such folder yet: what is listed is not opened in its place.
  open();
  hear({ listing: { ...listing('/work/st'), error: 'This folder does not exist.' } });
  expect(field.value).toBe('/work/st');
  expect(said.filter((message) => 'answer' in message)).toEqual([]);
  type('/work/');
  hear({ listing: { ...listing('/work'), asked: '/work/', entries } });
  // What is clicked counts from then on.
  document.querySelectorAll<HTMLElement>('[role=option]')[1]!.click();
  flushSync();
  open();
  expect(said.at(-1)).toEqual({ answer: ['/work/store'], id: 1 });
  await unmount(dialogs);
});

test('in a folder without anything a path is typed in its place, and a new file is named and written with one Enter', async () => {
  const said: FromDialogs[] = [];
  const line = { post: (message: FromDialogs) => said.push(message), receive: null } as unknown as Line;
  const dialogs = mount(Dialogs, { target: document.body, props: { line } });
  flushSync();
  line.receive!({
    question: { box: 'file', dark: true, ask: { ...ASK, pick: 'new file' } },
    id: 1,
  } satisfies ToDialogs);
  flushSync();
  line.receive!({ listing: listing(ASK.folder) } satisfies ToDialogs);
  flushSync();
  const [folder, name] = document.querySelectorAll('input');
  await expect.poll(() => document.activeElement).toBe(folder);
  expect([folder!.selectionStart, folder!.selectionEnd]).toEqual([0, ASK.folder.length]);
  name!.value = 'a.har';
  name!.dispatchEvent(new Event('input', { bubbles: true }));
  name!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(said.at(-1)).toEqual({ answer: ['/home/kim/a.har'], id: 1 });
  await unmount(dialogs);
});

test('a name typed in the list leads to that folder, not to another that begins alike', async () => {
  const line = { post: () => {}, receive: null } as unknown as Line;
  const dialogs = mount(Dialogs, { target: document.body, props: { line } });
  flushSync();
  const entries = ['node', 'shop', 'site', 'store'].map((name) => ({ name, folder: true }));
  for (const message of [
    { question: { box: 'file', dark: true, ask: ASK }, id: 1 },
    { listing: { ...listing(ASK.folder), entries } },
  ]) {
    line.receive!(message as ToDialogs);
    flushSync();
  }
  const rows = [...document.querySelectorAll<HTMLElement>('[role=option]')];
  rows[0]!.focus();
  for (const key of 'sto') document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  expect(document.activeElement).toBe(rows[3]);
  await unmount(dialogs);
});

test("a file's whole path and Enter choose it", async () => {
  const said: FromDialogs[] = [];
  const line = { post: (message: FromDialogs) => said.push(message), receive: null } as unknown as Line;
  const dialogs = mount(Dialogs, { target: document.body, props: { line } });
  flushSync();
  line.receive!({ question: { box: 'file', dark: true, ask: { ...ASK, pick: 'file' } }, id: 1 } satisfies ToDialogs);
  flushSync();
  const field = document.querySelector<HTMLInputElement>('[aria-label=Folder]')!;
  field.value = '/logs/b.har';
  field.dispatchEvent(new Event('input', { bubbles: true }));
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  const entries = ['a.har', 'b.har'].map((name) => ({ name, folder: false }));
  line.receive!({ listing: { ...listing('/logs'), asked: '/logs/b.har', entries } } satisfies ToDialogs);
  flushSync();
  expect(said.at(-1)).toEqual({ answer: ['/logs/b.har'], id: 1 });
  await unmount(dialogs);
});
