import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DaemonState } from '../../shared/runs.ts';
import type { SurveyedJvm } from '../../shared/tasks.ts';
import { DaemonService } from './daemon-service.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const daemon = (pid: number, more: Partial<SurveyedJvm> = {}): SurveyedJvm => ({
  pid,
  parent: 1,
  kind: 'gradle-daemon',
  detail: '8.7',
  memoryBytes: 2 ** 29,
  ageSeconds: 100,
  cpuSeconds: 10,
  stoppable: true,
  owner: 'us',
  ...more,
});

/** A machine with these processes, each growing older by itself. */
function machine(...running: SurveyedJvm[]) {
  const states: DaemonState[] = [];
  const stopped: number[][] = [];
  const began = Date.now();
  const core = {
    running,
    looks: 0,
    async buildJvms() {
      core.looks++;
      const since = (Date.now() - began) / 1_000;
      return core.running.map((jvm) => ({ ...jvm, ageSeconds: jvm.ageSeconds + since }));
    },
    async stopBuildJvms(pids: number[]) {
      stopped.push(pids);
      core.running = core.running.filter(({ pid }) => !pids.includes(pid));
      return pids.length;
    },
  };
  return {
    core,
    states,
    stopped,
    service: new DaemonService(
      () => core,
      (state) => states.push(state),
      'us',
    ),
  };
}

test('only the daemons of our own builds are ours, and only they are stopped', async () => {
  const theirs = daemon(2, { owner: 'another' });
  const { core, service, stopped } = machine(daemon(1), theirs, daemon(3, { kind: 'gradle-client', stoppable: false }));
  const { jvms, memoryBytes } = await service.refresh();
  expect(jvms.map(({ pid, own, busy }) => [pid, own, busy])).toEqual([
    [1, true, null],
    [2, false, null],
    [3, false, null],
  ]);
  expect(memoryBytes).toBe(3 * 2 ** 29);
  expect(await service.stop([2, 3, 99])).toBe(0);
  expect(await service.stopOwn()).toBe(1);

  core.running = [daemon(1)];
  await service.refresh();
  // Its id was given to another process since it was listed.
  core.running = [daemon(1, { ageSeconds: 1 })];
  expect(await service.stop([1])).toBe(0);
  expect(stopped).toEqual([[1]]);
});

test('of two idle daemons the one used last stays, and none goes while a build begins', async () => {
  const { core, service, stopped } = machine(daemon(1), daemon(2), daemon(3, { owner: 'another' }));
  await service.refresh();
  core.running[0]!.cpuSeconds += 5;
  await vi.advanceTimersByTimeAsync(1_000);
  await service.refresh();
  await service.refresh();
  core.running.push(daemon(4, { kind: 'gradle-client', stoppable: false }));
  await service.refresh();
  expect(stopped).toEqual([]);
  core.running.pop();
  await service.refresh();
  expect(stopped).toEqual([[2]]);
});

test('it looks while there is something to see, and after a build', async () => {
  const { core, service } = machine();
  let end = () => {};
  service.noteLaunch('/shop/gradlew-old', Promise.resolve());
  await vi.advanceTimersByTimeAsync(60_000);
  expect(core.looks).toBe(0);
  service.noteLaunch('/shop/gradlew', new Promise<void>((resolve) => (end = resolve)));
  await vi.advanceTimersByTimeAsync(1_000);
  end();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(core.looks).toBe(2);
  await vi.advanceTimersByTimeAsync(120_000);
  const { looks } = core;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(core.looks).toBe(looks);
  service.watch(true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(core.looks - looks).toBe(6);
  service.watch(false);

  // A build in a shell is seen while it runs, and said at each look at the shells.
  const before = core.looks;
  for (const builds of [false, true, true, false, false])
    (service.noteShells(builds), await vi.advanceTimersByTimeAsync(1));
  expect(core.looks - before).toBe(2);
});

test.each([
  [true, [[1]]],
  [false, []],
])('when it quits with "Stop on quit" %s, what still works for somebody stays', async (on, expected) => {
  const working = daemon(2, { detail: '8.8' });
  const compiler = daemon(3, { kind: 'kotlin-daemon', detail: undefined, parent: 2 });
  // Another terminal's build waits there, for a lock or a download.
  const waiting = daemon(5, { detail: '8.9', project: '/shop' });
  const theirs = daemon(4, { owner: 'another', detail: '9' });
  const { service, stopped } = machine(daemon(1), working, compiler, theirs, waiting);
  service.setStopOnQuit(on);
  const over = service.stopForQuit();
  await vi.advanceTimersByTimeAsync(500);
  working.cpuSeconds += 1;
  await vi.advanceTimersByTimeAsync(5_000);
  await over;
  expect(stopped).toEqual(expected);
});
