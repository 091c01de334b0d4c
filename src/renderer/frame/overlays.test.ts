import '../state/testing.ts';
import { flushSync, mount, unmount } from 'svelte';
import { expect, test, vi } from 'vitest';
import { app } from '../state/app.ts';
import Overlays from './Overlays.svelte';

test('a search that breaks closes, and opens again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const overlays = mount(Overlays, { target: document.body });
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
  await unmount(overlays);
});
