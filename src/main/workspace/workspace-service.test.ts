import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { core, type NativeCore } from '../../core/core.ts';
import { FakeTools } from '../../core/workspace/fake-tools.ts';
import { scratchProject } from '../../core/workspace/scratch-project.ts';
import { createTasks } from '../tasks/tasks.ts';
import { AndroidCli, createAndroidEmulator } from './android-cli.ts';
import { DeviceTargets } from './device-targets.ts';
import { dependencyTasks } from './gradle-sync.ts';
import { NOT_LISTED } from './workspace-devices.ts';
import { WorkspaceService } from './workspace-service.ts';
import { WorkspaceTasks } from './workspace-tasks.ts';

let tools: FakeTools;
let native: NativeCore;
let service: WorkspaceService;

beforeEach(() => {
  tools = new FakeTools();
  // Nothing else that this machine has installed is to be found.
  const env = { ...tools.env, HOME: tools.folder, ANDROID_SDK_ROOT: '' };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  core.forgetToolchains();
  native = { ...core };
  service = new WorkspaceService(() => native, {
    simulatorHelper: join(tools.folder, 'helper'),
    xcrun: join(tools.folder, 'bin/xcrun'),
  });
});
afterEach(async () => {
  await service.stopInsideEmulators();
  tools.remove();
  vi.unstubAllEnvs();
});

const gradle = (flavours: string) => ({
  'settings.gradle': "include ':app'",
  'app/build.gradle': `apply plugin: 'com.android.application'\nandroid { flavorDimensions "tier"\nproductFlavors { ${flavours} } }`,
});

test('a cross-platform app is run through the native project that its variant came from', async () => {
  const root = scratchProject({
    'pubspec.yaml': 'dependencies:\n  flutter:\n    sdk: flutter',
    ...Object.fromEntries(Object.entries(gradle('')).map(([path, text]) => [`android/${path}`, text])),
    'tools/settings.gradle': "include ':app'",
    'tools/app/build.gradle': "apply plugin: 'com.android.library'",
  });
  const opened = await service.open(root);
  expect(opened.projects.map(({ id, kindLabel }) => [id, kindLabel])).toEqual([
    ['.', 'Flutter'],
    ['tools', 'Android'],
  ]);
  tools.connect('R5');
  expect(await service.planRun()).toEqual({ error: 'Choose a device to run on first.' });
  service.setSelectedDevice('android:R5');
  expect(await service.planRun()).toMatchObject({
    plan: {
      project: { rootPath: join(root, 'android') },
      target: { id: 'R5' },
      variant: { name: 'debug', runnable: true },
      installation: { rootPath: tools.env['ANDROID_HOME'] },
    },
  });
  native.workspaceVariants = () => Promise.reject(new Error('xcodebuild broke.'));
  await service.sync();
  expect(await service.planRun('build')).toEqual({ error: 'xcodebuild broke.' });
});

test('what is missing for a run is said in one sentence', async () => {
  await service.open(scratchProject({ 'notes.txt': '' }));
  expect(await service.planRun('build')).toEqual({ error: 'Nothing in this workspace is built this way.' });
  tools.connect('R5');
  await service.getRunningDevices();
  service.setSelectedDevice('android:R5');
  expect(await service.planRun()).toEqual({ error: 'This workspace has no Android project to run on that device.' });
  await service.open(scratchProject(gradle('')));
  Object.assign(process.env, { ANDROID_HOME: '/nowhere', PATH: join(tools.folder, 'bin') });
  core.forgetToolchains();
  expect(await service.planRun('build')).toEqual({ error: 'The Android SDK is not installed.' });
});

test('a sync keeps the chosen variant while it is there, and nothing of a folder that was left', async () => {
  const root = scratchProject(gradle('free { }\npaid { }'));
  await service.open(root);
  let scans = 0;
  native.workspaceVariants = () => ((scans += 1), core.workspaceVariants());
  const [variants] = await Promise.all([service.getVariants(), service.getVariantInfos(), service.getTasks()]);
  expect(scans).toBe(1);
  service.setSelectedVariant(variants.find((variant) => variant.name === 'paidRelease')!.id);
  expect(await service.sync()).toMatchObject({ ok: true, variants: 4 });
  expect((await service.getTasks())[0]!.description).toContain('assemblePaidRelease');
  writeFileSync(join(root, 'app/build.gradle'), gradle('free { }')['app/build.gradle']);
  expect(await service.sync()).toMatchObject({ ok: true, variants: 2 });
  expect(service.getSelectedVariantId()).toBeNull();

  const sync = service.sync();
  const other = scratchProject({ 'package.json': '{}' });
  await service.open(other);
  expect(await sync).toEqual({ ok: false, error: 'The folder changed while it was being synced.' });
  expect(service.getProjects().map((each) => each.rootPath)).toEqual([other]);
  native.detectWorkspace = () => Promise.reject(new Error('unreadable'));
  await expect(service.open(root)).rejects.toThrow('unreadable');
  expect(service.rootPath).toBe(other);
});

test('a project that comes or changes later has its tasks at once', async () => {
  const root = scratchProject({ 'notes.txt': '' });
  await service.open(root);
  expect(await service.getTasks()).toEqual([]);
  const manifest = join(root, 'package.json');
  for (const name of ['dev', 'start']) {
    writeFileSync(manifest, JSON.stringify({ scripts: { [name]: 'x' } }));
    service.noteChanges({ paths: [manifest], bulk: false, count: 1 });
    expect((await service.getTasks()).map((task) => task.name)).toEqual([name]);
  }
});

test('variants are read again once their files have changed', async () => {
  const root = scratchProject(gradle('free { }'));
  await service.open(root);
  expect(await service.getVariants()).toHaveLength(2);
  const script = join(root, 'app/build.gradle');
  writeFileSync(script, gradle('free { }\npaid { }')['app/build.gradle']);
  expect(await service.getVariants()).toHaveLength(2);
  service.noteChanges({ paths: [script], bulk: false, count: 1 });
  expect(await service.getVariants()).toHaveLength(4);
});

test('an emulator starts inside the window, aims the Android tasks and ends with Tarvik', async () => {
  await service.open(scratchProject(gradle('')));
  tools.defineEmulator('Pixel_9', 'hw.gpu.mode = auto\n');
  const [device] = await service.getDevices();
  service.setSelectedDevice(device!.id);
  expect(await service.taskEnv({ providerId: 'android' })).toEqual({});
  expect(await service.startDevice(device!.id, true)).toEqual({ ok: true });
  await expect.poll(async () => (await service.getDevices())[0]!.state).toBe('online');
  // Whoever does not see it start clicks again.
  await service.startDevice(device!.id, false);
  expect((await service.getDevices())[0]).toMatchObject({ id: device!.id, inside: true, startable: false });
  expect(tools.calls()).toContain('emulator -avd Pixel_9 -no-snapshot-load -no-window -gpu host');
  expect(await service.taskEnv({ providerId: 'android' })).toEqual({ ANDROID_SERIAL: 'emulator-5554' });
  expect(await service.taskEnv({ providerId: 'node' })).toEqual({});
  vi.stubEnv('ANDROID_HOME', '');
  // Known since before: a project without local.properties is told too.
  expect(await service.taskEnv({ providerId: 'android' })).toMatchObject({ ANDROID_HOME: tools.env['ANDROID_HOME'] });
  await service.stopInsideEmulators();
  expect(tools.calls()).toContain('adb -s emulator-5554 emu kill');
  expect((await service.getDevices())[0]).toMatchObject({ state: 'offline', startable: true });
});

test('a device that cannot be started or stopped says why', async () => {
  await service.open(scratchProject(gradle('')));
  tools.defineEmulator('Pixel_9');
  tools.connect('R5', { model: 'Pixel_9' });
  expect(await service.startDevice('android:gone', false)).toEqual({
    ok: false,
    error: 'That device is no longer listed.',
  });
  expect(await service.startDevice('android:R5', false)).toMatchObject({
    error: expect.stringContaining('Pixel 9 is a physical device.'),
  });
  expect(await service.stopDevice('android:R5')).toEqual({
    ok: false,
    error: 'Tarvik does not switch off physical devices.',
  });
  expect(await service.stopDevice('android:avd:Pixel_9')).toEqual({
    ok: false,
    error: 'That emulator is not running.',
  });
  tools.fail('emulator', 'PANIC: Cannot find AVD system path.');
  expect(await service.startDevice('android:avd:Pixel_9', false)).toMatchObject({
    error: expect.stringContaining('The emulator ended at once.'),
  });
  native.androidEmulatorLaunch = async () => ({ command: '/no/emulator', args: [], cwd: '/' });
  expect(await service.startDevice('android:avd:Pixel_9', false)).toMatchObject({ ok: false });
  expect((await service.getDevices()).map((device) => device.inside)).toEqual([undefined, undefined]);
});

test('a device is reached for its screen, its recordings and its traffic, or the reason is told', async () => {
  await service.open(scratchProject({ ...gradle(''), 'App.xcodeproj/project.pbxproj': '' }));
  tools.connect('R5', { model: 'Pixel_9' });
  tools.defineEmulator('Off');
  const simulator = { udid: 'A-1', name: 'iPhone 16', state: 'Booted' };
  const watch = { hardwareProperties: { udid: 'W', platform: 'watchOS' }, deviceProperties: { name: 'Watch' } };
  const runtime = 'com.apple.CoreSimulator.SimRuntime.iOS-18-2';
  tools.write('simulators.json', JSON.stringify({ devices: { [runtime]: [simulator] } }));
  tools.write('hardware.json', JSON.stringify({ result: { devices: [watch] } }));
  const helper = join(tools.folder, 'helper');
  const targets = new DeviceTargets(service, {
    simulatorHelper: helper,
    xcodeSelect: join(tools.folder, 'bin/xcode-select'),
  });

  const phone = { adb: join(tools.env['ANDROID_HOME']!, 'platform-tools/adb'), serial: 'R5', name: 'Pixel 9' };
  expect(await targets.mirrorTarget('android:R5')).toEqual({ ok: true, target: phone });
  expect(await targets.mirrorTarget('android:avd:Off')).toEqual({ ok: false, error: 'Off is not running.' });
  expect(await targets.proxyRoute('android:R5')).toEqual({ kind: 'android', ...phone });
  expect(await targets.inspectTarget('android:R5')).toEqual({
    ok: true,
    value: { kind: 'android', ...phone, cli: join(tools.folder, 'bin/android'), sdk: tools.env['ANDROID_HOME'] },
  });

  expect(await targets.simulatorTarget('android:R5')).toBeNull();
  expect(await targets.simulatorTarget('apple:A-1')).toMatchObject({ ok: false });
  tools.write('helper', '');
  expect(await targets.simulatorTarget('apple:A-1')).toEqual({
    ok: true,
    target: { helper, developerDir: `${tools.folder}/Xcode.app/Contents/Developer`, udid: 'A-1', name: 'iPhone 16' },
  });
  expect(await targets.simulatorTarget('apple:W')).toEqual({
    ok: false,
    error: 'Only an iPhone or iPad can be shown in Tarvik.',
  });
  expect(await targets.proxyRoute('apple:W')).toMatchObject({ kind: 'none', device: 'simulator' });
  expect(await targets.proxyRoute('apple:gone')).toMatchObject({ name: 'apple:gone', error: NOT_LISTED });
});

test('an emulator is made by the tool that knows its kinds', async () => {
  const { stream } = createTasks(() => core, { push: () => {} });
  stream.pump();
  const maker = { cli: new AndroidCli(), stream, taskPrefix: '' };
  expect(await maker.cli.profiles()).toEqual([
    { id: 'medium_phone', label: 'Medium phone' },
    { id: 'pixel_tablet', label: 'Pixel tablet' },
  ]);
  expect(await createAndroidEmulator(maker, 'phone')).toMatchObject({ ok: false });
  expect(await createAndroidEmulator(maker, 'medium_phone')).toEqual({ ok: true });
  expect(tools.calls()).toContain('android emulator create --profile=medium_phone');
  tools.fail('android', 'no room');
  expect(await createAndroidEmulator(maker, 'medium_phone')).toMatchObject({
    error: 'The emulator could not be made. What the android tool said is in the Run console.',
  });
  await stream.stop();
});

test('a window that moved to another worktree runs none of the first one’s tasks', async () => {
  await service.open(scratchProject({ 'package.json': '{"scripts":{"build":"true"}}' }));
  const { runner } = createTasks(() => core, { push: () => {} });
  let prefix = '';
  const tasks = new WorkspaceTasks(service, runner, () => prefix);
  const [build] = await tasks.list();
  prefix = 'worktree:topic:';
  expect(await tasks.run(build!.id)).toEqual({ ok: false, error: 'That task belongs to another worktree.' });
  expect((await tasks.list())[0]!.id).toBe(`worktree:topic:${build!.id}`);
  expect(await tasks.run('worktree:topic:gradle-sync')).toEqual({ ok: false, error: 'That task no longer exists.' });
});

test('each Gradle wrapper downloads its dependencies once', () => {
  const task = (command: string, cwd: string, providerId = 'android') =>
    ({ id: 'x', name: 'x', group: 'build', providerId, cwd, command, args: ['a'] }) as const;
  const tasks = [
    task('./gradlew', '/a'),
    task('/a/gradlew.bat', '/a'),
    task('./gradlew', '/b', 'node'),
    task('gradlew', '/c'),
  ];
  const found = dependencyTasks(tasks as never, 'worktree:x:');
  expect(found.map(({ id, cwd, args }) => [id, cwd, args])).toEqual([
    ['worktree:x:gradle-sync', '/a', ['dependencies']],
    ['worktree:x:gradle-sync-2', '/c', ['dependencies']],
  ]);
});
