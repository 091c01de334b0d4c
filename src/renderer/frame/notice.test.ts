import { afterEach, expect, test, vi } from 'vitest';
import { Notice } from './notice.svelte.ts';

afterEach(() => vi.useRealTimers());

test('what nobody should miss passes only once somebody is there', () => {
  vi.useFakeTimers();
  const notice = new Notice();
  notice.announce('All shells ended.');
  vi.advanceTimersByTime(3_600_000);
  expect(notice.statusMessage).toBe('All shells ended.');
  dispatchEvent(new Event('pointerdown'));
  vi.advanceTimersByTime(1_000);
  expect(notice.statusMessage).toBe('All shells ended.');
  vi.advanceTimersByTime(2_000);
  expect(notice.statusMessage).toBe('');

  notice.announce('Again.');
  notice.flash('Something newer');
  dispatchEvent(new Event('keydown'));
  vi.advanceTimersByTime(3_000);
  expect(notice.statusMessage).toBe('');
});

test('a refusal stands until the next act, says that it is one, and can be read again', () => {
  vi.useFakeTimers();
  const notice = new Notice();
  notice.refuse('Unpin the tab to close it.');
  vi.advanceTimersByTime(60_000);
  expect([notice.statusMessage, notice.isRefusal]).toEqual(['Unpin the tab to close it.', true]);
  notice.flash('Saved a.ts');
  expect(notice.isRefusal).toBe(false);

  notice.refuse('Nothing to undo.');
  notice.refuse('Unpin the tab to close it.');
  const kept = notice.refusals.map(({ message }) => message);
  expect(kept).toEqual(['Unpin the tab to close it.', 'Nothing to undo.']);
});
