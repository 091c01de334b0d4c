import { expect, test, vi } from 'vitest';
import { bringKept } from './keeper.ts';
import { readText, removeText, writeText } from './storage.ts';
import { useBridge } from './testing.ts';

test('what our browser still has is handed over once, and what moves is in its new place before it leaves the old', async () => {
  const told: unknown[][] = [];
  const keeper = {
    texts: async (brought: Record<string, string>) => (told.push([brought]), { ...brought, 'tarvik.review:x': '{}' }),
    keep: async (...kept: unknown[]) => void told.push(kept),
    drop: async (...dropped: unknown[]) => void told.push(dropped),
  };
  useBridge({ keeper });
  localStorage.setItem('tarvik.chats.draft.a', 'half a');
  localStorage.setItem('tarvik.theme', 'dark');
  await bringKept();
  expect([told.splice(0), { ...localStorage }]).toEqual([
    [[{ 'tarvik.chats.draft.a': 'half a' }]],
    { 'tarvik.theme': 'dark' },
  ]);
  expect([readText('tarvik.chats.draft.a'), readText('tarvik.review:x')]).toEqual(['half a', '{}']);

  writeText('tarvik.chats.draft.a', 'half a s');
  writeText('tarvik.chats.draft.b', 'half a s');
  removeText('tarvik.chats.draft.a');
  expect(told.splice(0)).toEqual([['tarvik.chats.draft.b', 'half a s'], ['tarvik.chats.draft.a']]);
  for (const text of ['o', 'on', 'one']) writeText('tarvik.chats.draft.a', text);
  await vi.waitFor(() => expect(told).toEqual([['tarvik.chats.draft.a', 'one']]));
});
