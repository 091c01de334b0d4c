import './testing.ts';
import { flushSync, mount, unmount } from 'svelte';
import { expect, test, vi } from 'vitest';
import Tooltip from './Tooltip.svelte';

test('what comes under a resting pointer says nothing until one points at it', async () => {
  vi.useFakeTimers();
  document.body.innerHTML = '<button title="Push"><span class="cover" title=""></span></button>';
  const cover = document.querySelector('.cover')!;
  const tooltip = mount(Tooltip, { target: document.body });
  flushSync();
  const point = (type: string, clientX: number) => {
    cover.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX, clientY: 5 }));
    vi.advanceTimersByTime(1_000);
    flushSync();
    return document.querySelector('.tooltip')?.textContent ?? null;
  };
  expect(point('pointerover', 5)).toBe('Push');
  point('pointermove', 5);
  // A dialog came up over it, and closes.
  document.body.dispatchEvent(new MouseEvent('pointerover', { bubbles: true, clientX: 5, clientY: 5 }));
  expect(point('pointerover', 5)).toBeNull();
  expect(point('pointermove', 6)).toBe('Push');
  await unmount(tooltip);
  vi.useRealTimers();
});
