import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { afterAll, expect, test } from 'vitest';
import { buildJvms, stopBuildJvms } from './build-jvms.ts';

const started: ChildProcess[] = [];
afterAll(() => started.forEach((child) => child.kill('SIGKILL')));

/** Looks to the system like `java` running a main class; says when it stands. */
async function jvm(args: string[], argv0 = 'java', script = '', owner = ''): Promise<number> {
  const code = `${script}; setInterval(() => {}, 1000); console.log('up')`;
  const child = spawn(process.execPath, ['-e', code, '--', ...args], {
    argv0,
    env: { ...process.env, TARVIK_BUILD_OWNER: owner },
    cwd: tmpdir(),
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  started.push(child);
  await new Promise((resolve) => child.stdout.once('data', resolve));
  return child.pid!;
}

test('build processes are known by their main class, and only they are stopped', async () => {
  const daemon = await jvm(['org.gradle.launcher.daemon.bootstrap.GradleDaemon', '8.7'], 'java', '', 'us');
  const kotlin = await jvm(
    ['org.jetbrains.kotlin.daemon.KotlinCompileDaemon'],
    'java',
    "process.on('SIGTERM', () => {})",
  );
  const client = await jvm(['org.gradle.wrapper.GradleWrapperMain', 'build']);
  const wrapper = await jvm(['-jar', '/shop/gradle/wrapper/gradle-wrapper.jar', 'build']);
  const other = await jvm(['com.example.Server']);
  const reader = await jvm(['org.gradle.launcher.daemon.bootstrap.GradleDaemon'], 'less');

  const mine = async () => (await buildJvms()).filter((each) => each.parent === process.pid);
  const before = await mine();
  expect(
    before.map(({ pid, kind, stoppable, owner, detail, project }) => [pid, kind, stoppable, owner, detail, project]),
  ).toEqual([
    [daemon, 'gradle-daemon', true, 'us', '8.7', realpathSync(tmpdir())],
    [kotlin, 'kotlin-daemon', true, '', undefined, undefined],
    [client, 'gradle-client', false, '', undefined, undefined],
    [wrapper, 'gradle-client', false, '', undefined, undefined],
  ]);
  expect(before[0]!.memoryBytes).toBeGreaterThan(10_000_000);
  expect(before[0]!.cpuSeconds).toBeGreaterThan(0);
  expect(before[0]!.ageSeconds).toBeLessThan(60);

  expect(await stopBuildJvms([daemon, daemon, kotlin, client, other, reader, 1], 300)).toBe(2);
  await expect.poll(async () => (await mine()).map((each) => each.pid)).toEqual([client, wrapper]);
  const alive = () => started.filter((child) => child.signalCode === null).map((child) => child.pid);
  await expect.poll(alive).toEqual([client, wrapper, other, reader]);
});
