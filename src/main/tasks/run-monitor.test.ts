import { expect, test } from 'vitest';
import { IDLE, RunMonitor } from './run-monitor.ts';

test('a run is followed through its phases, and nobody else’s', async () => {
  let now = 100;
  const monitor = new RunMonitor(() => now);
  monitor.output('tarvik:run', 'nobody runs\n');
  expect(monitor.tail(9)).toEqual({ lines: [], total: 0 });

  const waiting = monitor.waitForChange(monitor.version, 10_000);
  monitor.progress({ phase: 'starting', session: 'tarvik:run', device: 'Pixel' });
  expect(await waiting).toBe(true);
  monitor.output('tarvik:run', 'Building\nfailed');
  monitor.output('npm:build', 'another task\n');
  const version = monitor.version;
  monitor.progress({ phase: 'failed', session: 'worktree:a:tarvik:run', error: 'Not mine.' });
  expect(monitor.version).toBe(version);
  expect(await monitor.waitForChange(version, 0)).toBe(false);

  monitor.progress({ phase: 'running', session: 'tarvik:run', app: 'dev.app', error: 'passing' });
  monitor.progress({ phase: 'launching', session: 'tarvik:run' });
  expect(monitor.state).toMatchObject({ error: null, launched: true, endedAt: null });
  now = 200;
  monitor.progress({ phase: 'failed', session: 'tarvik:run', error: 'It fell.' });
  expect(monitor.state).toEqual({
    ...IDLE,
    phase: 'failed',
    session: 'tarvik:run',
    mode: 'run',
    device: 'Pixel',
    app: 'dev.app',
    launched: true,
    error: 'It fell.',
    startedAt: 100,
    endedAt: 200,
  });
  expect(monitor.tail(1, 'FAIL')).toEqual({ lines: ['failed'], total: 1 });
  monitor.progress({ phase: 'starting', session: 'tarvik:run', mode: 'build' });
  expect(monitor.state).toMatchObject({ mode: 'build', error: null, launched: false });
  expect(monitor.tail(9).total).toBe(0);
});
