import { expect, test, vi } from 'vitest';
import { AppLogFollower } from './app-log-follower.ts';

test('an app that starts between two looks at its device is not called stopped', async () => {
  const said: string[] = [];
  const readers = new Map<string, () => void>();
  const starts = [{ at: '01-02 03:04:05.000', pid: '100' }];
  let pid: string | null = '100';
  const host = {
    say: (text: string) => said.push(text.trim()),
    stream: (step: string, _: string, args: string[]) =>
      new Promise<{ code: number }>((resolve) => {
        readers.set(step, () => resolve({ code: 0 }));
        if (args.includes('-d')) resolve({ code: 0 });
      }),
    cancel: (step: string) => readers.get(step)?.(),
    find: async () => 'R5',
    stateOf: async () => ({ connected: true, pid }),
    startsOf: async () => {
      // It starts just after somebody has seen that it does not run.
      if (pid === null) starts.push({ at: '01-02 03:04:06.000', pid: (pid = '200') });
      return [...starts];
    },
  };
  const app = { adb: 'adb', serial: 'R5', device: 'Pixel 9', applicationId: 'dev.harbor', cwd: '/' };
  const follower = new AppLogFollower(app, host, 'run', { launched: { pid }, pollMs: 1 });
  await vi.waitFor(() => expect(said).toHaveLength(1));
  pid = null;
  // The one that runs now is read until somebody stops.
  await vi.waitFor(() => expect(readers.size).toBeGreaterThanOrEqual(3));
  follower.stop();
  await follower.done;
  expect(said).toEqual(['▸ Log for dev.harbor, process 100', '▸ Log for dev.harbor, process 200']);
});
