import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { Dialogs } from './dialogs.ts';

test('a question that comes before the window can show it waits for the window', async () => {
  const asked: string[] = [];
  const page = { whenGone() {}, ask: async (duty: string) => void asked.push(duty) };
  let shown: typeof page | null = null;
  let arrive = () => {};
  const arrival = new Promise<void>((resolve) => (arrive = resolve));
  const server = { upgrade() {}, origin: () => 'http://dialogs' };
  const dialogs = new Dialogs(
    server as never,
    () => shown as never,
    () => false,
    arrival,
  );
  const answer = dialogs.message({ message: 'Move?', buttons: ['Move', 'Not Now'], standard: 0, cancel: 1 });
  expect(await Promise.race([answer, sleep(50, 'waits')])).toBe('waits');
  shown = page;
  arrive();
  await expect.poll(() => asked).toEqual(['showDialogs']);
});
