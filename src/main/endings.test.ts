import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { Endings } from './endings.ts';

test('what was started ends newest first, once, and neither a failure nor a hanging end holds up the rest', async () => {
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
  const endings = new Endings();
  const ended: string[] = [];
  endings.own('the oldest', () => void ended.push('oldest'));
  endings.own('a broken one', () => {
    throw new Error('gone already');
  });
  endings.own('a hanging one', () => (ended.push('hanging'), new Promise(() => {})), 1);
  const newest = endings.own('the newest', async () => (await setImmediate(), void ended.push('newest')));
  endings.own('what needs them gone', () => void ended.push('last'), 1_000, [newest]);

  await Promise.all([endings.endAll(), endings.endAll()]);

  expect(ended).toEqual(['hanging', 'oldest', 'newest', 'last']);
  expect(complaint).toHaveBeenCalledExactlyOnceWith('Tarvik could not stop a broken one:', expect.any(Error));
  complaint.mockRestore();
});
