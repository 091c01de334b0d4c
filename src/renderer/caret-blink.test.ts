import { afterEach, expect, test, vi } from 'vitest';
import { blinkCaret } from './caret-blink.ts';

afterEach(() => vi.useRealTimers());

test('carets blink while somebody is there, and rest in sight', () => {
  vi.useFakeTimers();
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  const away = () => document.documentElement.hasAttribute('data-caret-away');
  const key = () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }));
  blinkCaret();

  vi.advanceTimersByTime(600);
  expect(away()).toBe(true);
  key();
  expect(away()).toBe(false);
  vi.advanceTimersByTime(1_100);
  expect(away()).toBe(false);

  vi.advanceTimersByTime(15_000);
  expect([away(), vi.getTimerCount()]).toEqual([false, 0]);
  key();
  vi.advanceTimersByTime(600);
  expect(away()).toBe(true);
});
