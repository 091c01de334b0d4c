import { afterEach, expect, test, vi } from 'vitest';
import { pulse } from './pulse.ts';

afterEach(() => vi.useRealTimers());

test('what pulses does so together, only where it is seen, and no clock goes on after it', () => {
  vi.useFakeTimers({ now: 0 });
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(false);
  const [one, other, unseen] = [true, true, false].map((isSeen) =>
    Object.assign(document.createElement('i'), { checkVisibility: () => isSeen }),
  ) as [HTMLElement, HTMLElement, HTMLElement];
  const shown = () => [one, other, unseen].map(({ style }) => style.opacity);
  const [end, endOther, endUnseen] = [one, other, unseen].map((element) => pulse(element) as () => void);

  vi.advanceTimersByTime(800);
  expect(shown()).toEqual(['0.4', '0.4', '']);
  isHidden.mockReturnValue(true);
  vi.advanceTimersByTime(800);
  expect(shown()).toEqual(['0.4', '0.4', '']);
  end!();
  expect([shown(), vi.getTimerCount()]).toEqual([['', '0.4', ''], 1]);
  endOther!();
  endUnseen!();
  expect(vi.getTimerCount()).toBe(0);
});
