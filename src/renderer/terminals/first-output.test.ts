import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useBridge } from '../state/testing.ts';
import { firstOutput } from './first-output.ts';

const listeners = new Set<(id: string, data: string) => void>();
const print = (id: string) => listeners.forEach((listener) => listener(id, '$ '));

beforeEach(() => {
  vi.useFakeTimers();
  const onData = (listener: (id: string, data: string) => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  useBridge({ terminal: { onData } });
});
afterEach(() => void vi.useRealTimers());

test.each([
  ['its own prompt', ['other', 'mine', 'mine'], 0],
  ['its time, when it stays silent', ['other'], 2_000],
])('a shell that was just opened is waited for until %s', async (_, prints, rest) => {
  let done = false;
  const waiting = firstOutput('mine', 2_000).then(() => (done = true));
  await vi.advanceTimersByTimeAsync(300);
  expect(done).toBe(false);
  prints.forEach(print);
  await vi.advanceTimersByTimeAsync(rest);
  await waiting;
  expect([listeners.size, vi.getTimerCount()]).toEqual([0, 0]);
});
