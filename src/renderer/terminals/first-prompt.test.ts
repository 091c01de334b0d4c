import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useBridge } from '../state/testing.ts';
import { firstPrompt } from './first-prompt.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<[string, { awaits: unknown }[], doneAfter: number]>([
  [
    'however long its files take, and whatever they ask',
    [{ awaits: null }, { awaits: 'key' }, { awaits: 'line' }],
    8_000,
  ],
  ['where nothing tells that from a question, until nobody has answered', [{ awaits: 'unsure' }], 2_000],
  ['unless it has ended', [{ awaits: null }], 4_000],
])('a new shell is waited for until it has a prompt, %s', async (_, states, doneAfter) => {
  const begun = performance.now();
  // Each for four seconds.
  const now = () => states[Math.floor((performance.now() - begun) / 4_000)];
  useBridge({ terminal: { activity: async () => (now() ? [{ id: 't', ...now() }] : []) } });
  let isDone = false;
  void firstPrompt('t').then(() => (isDone = true));
  await vi.advanceTimersByTimeAsync(doneAfter - 100);
  expect(isDone).toBe(false);
  await vi.advanceTimersByTimeAsync(400);
  expect(isDone).toBe(true);
});
