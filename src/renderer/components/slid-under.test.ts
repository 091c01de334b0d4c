import './testing.ts';
import { expect, test, vi } from 'vitest';
import { onceItCanBeRead, UNREAD } from './slid-under.ts';

test('whoever goes on pressing where a question has come up answers it only after a pause', () => {
  vi.useFakeTimers();
  const press = (button?: HTMLElement) => {
    dispatchEvent(new MouseEvent('pointerdown', { clientX: 5, clientY: 5 }));
    button?.dispatchEvent(new MouseEvent('click', { detail: 1 }));
  };
  press();
  vi.advanceTimersByTime(100);
  const button = document.createElement('button');
  const answered = vi.fn();
  const letGo = onceItCanBeRead(button);
  button.addEventListener('click', answered);
  for (let at = 0; at < 3 * UNREAD; at += 200) {
    press(button);
    vi.advanceTimersByTime(200);
  }
  expect(answered).not.toHaveBeenCalled();
  vi.advanceTimersByTime(500);
  press(button);
  expect(answered).toHaveBeenCalledOnce();
  letGo();
  vi.useRealTimers();
});
