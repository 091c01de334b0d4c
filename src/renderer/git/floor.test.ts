import { expect, test, vi } from 'vitest';
import { Floor } from './floor.ts';

test('requests within the interval become one run; a later one runs at once', () => {
  vi.useFakeTimers();
  vi.advanceTimersByTime(10_000);
  const runs: number[] = [];
  const floor = new Floor(1_000, () => runs.push(performance.now()));
  floor.request(9_700);
  vi.advanceTimersByTime(500);
  floor.request(10_400);
  vi.advanceTimersByTime(5_000);
  expect(runs).toEqual([10_700]);

  // Somebody sets the clock back: the next run is due as it was.
  vi.setSystemTime(Date.now() - 3_600_000);
  floor.request(15_000);
  expect(floor.pending).toBe(true);
  floor.request(0);
  vi.advanceTimersByTime(5_000);
  expect(runs).toEqual([10_700, 15_500]);
  expect(floor.pending).toBe(false);

  // In a repository where one run takes two seconds, the machine is not busy with them alone.
  floor.request(performance.now(), 2_000);
  vi.advanceTimersByTime(7_000);
  expect(runs).toHaveLength(2);
  vi.advanceTimersByTime(1_000);
  expect(runs).toHaveLength(3);
  vi.useRealTimers();
});
