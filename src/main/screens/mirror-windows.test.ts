import { expect, test } from 'vitest';
import { fittedSize } from './mirror-windows.ts';

test('a window has no bars beside its picture, and keeps the side that was dragged', () => {
  const phone = { width: 1080, height: 2400 };
  const around = { width: 0, height: 44 };
  const screen = { width: 1440, height: 900 };
  const fit = (width: number, height: number, before: { width: number; height: number } | null = null) =>
    Object.values(fittedSize(phone, around, { page: { width, height }, screen }, before));
  expect(fit(380, 780)).toEqual([331, 780]);
  expect(fit(380, 100)).toEqual([54, 164]);
  expect(fit(380, 2000)).toEqual([385, 900]);
  expect(fit(250, 780, { width: 331, height: 780 })).toEqual([250, 600]);
  expect(fit(250, 600, { width: 331, height: 780 })).toEqual([250, 600]);
});
