import { expect, test } from 'vitest';
import type { ChatEvent } from '../../shared/chats.ts';
import { ChatFeed } from './chat-feed.ts';

test('what holds an agent up is told once, and anew when something else did meanwhile', () => {
  const told: ChatEvent[] = [];
  const feed = new ChatFeed((events) => told.push(...events));
  feed.tell({ kind: 'thinking' });
  for (const reason of ['No network', 'No network', 'Busy', 'No network']) feed.tell({ kind: 'delay', reason });
  feed.tell({ kind: 'exit', error: null });
  const reasons = told.flatMap((event) => (event.kind === 'delay' ? event.reason : []));
  expect(reasons).toEqual(['No network', 'Busy', 'No network']);
});
