import { useBridge } from '../state/testing.ts';
import { mount, unmount } from 'svelte';
import { expect, test } from 'vitest';
import { app } from '../state/app.ts';
import NotesView from './NotesView.svelte';

test('while the keyring asks for its password, nobody is told that there are no notes', async () => {
  let answer = (_notes: never[]) => {};
  useBridge({ notes: { list: () => new Promise((resolve) => (answer = resolve)) } });
  app.folder.workspace = { rootPath: '/work' } as never;
  const view = mount(NotesView, { target: document.body });
  const shown = () => document.body.textContent?.trim();
  await new Promise((resolve) => setTimeout(resolve));
  expect(shown()).toBe('');
  answer([]);
  await expect.poll(shown).toContain('No notes');
  await unmount(view);
});
