import { useBridge } from '../state/testing.ts';
import { flushSync, mount, unmount } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { app } from '../state/app.ts';
import Overlays from './Overlays.svelte';

let overlays: object;
beforeEach(() => void (overlays = mount(Overlays, { target: document.body })));
afterEach(() => unmount(overlays));

/** Presses Escape where a shell would hear it, and answers whether it did. */
function escapeInShell(): boolean {
  const shell = document.body.appendChild(document.createElement('textarea'));
  const heard = vi.fn();
  shell.addEventListener('keydown', heard);
  shell.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
  shell.remove();
  flushSync();
  return heard.mock.calls.length > 0;
}

test('a search that breaks closes, and opens again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  app.documents.recentFiles = null as never;
  app.search.openPalette('recent');
  flushSync();
  expect([app.search.paletteOpen, app.notice.statusMessage]).toEqual([
    false,
    'Search hit an error and closed. Open it again.',
  ]);

  app.documents.recentFiles = [];
  app.search.openPalette('recent');
  await expect.poll(() => document.querySelector('input')).not.toBeNull();
});

test('Escape closes the card of a file, and reaches the agent in the shell only after that', () => {
  const target = { path: '/shop/src/cart.ts', relative: 'src/cart.ts' };
  const mention = { text: 'cart.ts:7', path: 'cart.ts', index: 0, line: 7 };
  app.mentions.showFileCard(new MouseEvent('click'), mention, [target], { x: 0, y: 0 });
  flushSync();
  expect(document.querySelector('[aria-label="File"]')?.textContent).toContain('cart.ts:7');
  expect([escapeInShell(), document.querySelector('[aria-label="File"]')]).toEqual([false, null]);
  expect(escapeInShell()).toBe(true);
});

test('a picture named by a program opens over the window, and Escape gives the window back', async () => {
  useBridge({ images: { preview: async (path: string) => ({ path, name: 'shot.png', url: 'about:blank' }) } });
  await app.terminals.previewLinkedImage('/shop/shot.png');
  flushSync();
  expect(document.querySelector('dialog img')?.getAttribute('alt')).toBe('shot.png');
  escapeInShell();
  expect([app.terminals.imagePreview, document.querySelector('dialog')]).toEqual([null, null]);
});
