import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { core, type NativeCore } from '../../core/core.ts';
import { FakeTools } from '../../core/workspace/fake-tools.ts';
import { scratchProject } from '../../core/workspace/scratch-project.ts';
import { identify } from '../../desktop/lock.ts';
import { JsonFile } from '../profile/json-file.ts';
import { createTasks } from '../tasks/tasks.ts';
import { createAndroidEmulator } from '../setup/setup-steps.ts';
import { AndroidCli } from './android-cli.ts';
import { DeviceTargets } from './device-targets.ts';
import { Devices, keptEmulators, NOT_LISTED } from './devices.ts';

let tools: FakeTools;
let native: NativeCore;
let devices: Devices;

beforeEach(() => {
  tools = new FakeTools();
  // Nothing else that this machine has installed is to be found.
  const env = { ...tools.env, HOME: tools.folder, ANDROID_SDK_ROOT: '' };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  core.forgetToolchains();
  native = { ...core };
  devices = new Devices(() => native, {
    simulatorHelper: join(tools.folder, 'helper'),
    xcrun: join(tools.folder, 'bin/xcrun'),
  });
});
afterEach(async () => {
  await devices.stopInsideEmulators();
  tools.remove();
  vi.unstubAllEnvs();
});

const ANDROID = {
  'settings.gradle': "include ':app'",
  'app/build.gradle': "apply plugin: 'com.android.application'",
};

/** Devices are listed for the project in the window. */
async function open(files: Record<string, string>): Promise<void> {
  core.setWorkspace(await core.detectWorkspace(scratchProject(files), 2));
}

test('an emulator starts inside the window, aims the Android tasks and ends with Tarvik', async () => {
  await open(ANDROID);
  tools.defineEmulator('Pixel_9', 'hw.gpu.mode = auto\n');
  const [device] = await devices.getDevices();
  devices.setSelectedDevice(device!.id);
  expect(await devices.taskEnv({ providerId: 'android' })).toEqual({});
  expect(await devices.startDevice(device!.id, true)).toEqual({ ok: true });
  await expect.poll(async () => (await devices.getDevices())[0]!.state).toBe('online');
  // Whoever does not see it start clicks again.
  await devices.startDevice(device!.id, false);
  expect((await devices.getDevices())[0]).toMatchObject({ id: device!.id, inside: true, startable: false });
  expect(tools.calls()).toContain('emulator -avd Pixel_9 -no-snapshot-load -no-window -gpu host');
  expect(await devices.taskEnv({ providerId: 'android' })).toEqual({ ANDROID_SERIAL: 'emulator-5554' });
  expect(await devices.taskEnv({ providerId: 'node' })).toEqual({});
  vi.stubEnv('ANDROID_HOME', '');
  // Where its installer has put it: a project without local.properties is told too.
  const installed = join(tools.folder, 'Android/Sdk');
  mkdirSync(join(tools.folder, 'Android'));
  symlinkSync(join(tools.folder, 'sdk'), installed);
  expect(await devices.taskEnv({ providerId: 'android' })).toMatchObject({ ANDROID_HOME: installed });
  await devices.stopInsideEmulators();
  expect(tools.calls()).toContain('adb -s emulator-5554 emu kill');
  expect((await devices.getDevices())[0]).toMatchObject({ state: 'offline', startable: true });
});

test('an emulator without a window whose Tarvik was killed ends with the next one', async () => {
  await open(ANDROID);
  tools.defineEmulator('Pixel_9');
  const kept = new JsonFile(join(tools.folder, 'emulators.json'), keptEmulators);
  const begin = () => new Devices(() => native, { simulatorHelper: '', xcrun: '' }, kept);
  const killed = begin();
  await killed.getDevices();
  expect(await killed.startDevice('android:avd:Pixel_9', false)).toEqual({ ok: true });
  await expect.poll(async () => (await killed.getDevices())[0]!.state).toBe('online');

  expect(await kept.read()).toMatchObject([{ name: 'Pixel_9', owner: identify(process.pid) }]);
  await kept.update((all) => [
    ...all.map((one) => ({ ...one, owner: '1 1 ago' })),
    { name: 'Gone', process: '1 1 ago', adb: null, owner: '1 1 ago' },
  ]);
  const next = begin();
  await next.adoptEmulators();
  expect((await next.getDevices())[0]).toMatchObject({ state: 'online', inside: true });
  expect(await kept.read()).toMatchObject([{ name: 'Pixel_9', owner: identify(process.pid) }]);
  await next.stopInsideEmulators();
  expect(tools.calls()).toContain('adb -s emulator-5554 emu kill');
  expect(await kept.read()).toEqual([]);
});

test('a device that cannot be started or stopped says why', async () => {
  await open(ANDROID);
  tools.defineEmulator('Pixel_9');
  tools.connect('R5', { model: 'Pixel_9' });
  expect(await devices.startDevice('android:gone', false)).toEqual({
    ok: false,
    error: 'That device is no longer listed.',
  });
  expect(await devices.startDevice('android:R5', false)).toMatchObject({
    error: expect.stringContaining('Pixel 9 (R5) is a physical device.'),
  });
  expect(await devices.stopDevice('android:R5')).toEqual({
    ok: false,
    error: 'Tarvik does not switch off physical devices.',
  });
  expect(await devices.stopDevice('android:avd:Pixel_9')).toEqual({
    ok: false,
    error: 'That emulator is not running.',
  });
  tools.fail('emulator', 'PANIC: Cannot find AVD system path.');
  expect(await devices.startDevice('android:avd:Pixel_9', false)).toMatchObject({
    error: expect.stringContaining('The emulator ended at once.'),
  });
  native.androidEmulatorLaunch = async () => ({ command: '/no/emulator', args: [], cwd: '/' });
  expect(await devices.startDevice('android:avd:Pixel_9', false)).toMatchObject({ ok: false });
  expect((await devices.getDevices()).map((device) => device.inside)).toEqual([undefined, undefined]);
});

test('an emulator is found by what it is, whoever has its port by now', async () => {
  await open(ANDROID);
  for (const name of ['Tablet', 'Phone']) tools.defineEmulator(name);
  const targets = new DeviceTargets(devices, { simulatorHelper: '', xcodeSelect: '' });
  const serialOf = async (name: string) => {
    const found = await targets.mirrorTarget(`android:avd:${name}`);
    return found.ok ? found.target.serial : found.error;
  };
  tools.connect('emulator-5554', { avd: 'Tablet' });
  await devices.getDevices();
  devices.setSelectedDevice('android:avd:Tablet');
  tools.disconnect('emulator-5554');
  tools.connect('emulator-5554', { avd: 'Phone' });
  expect([await serialOf('Tablet'), await serialOf('Phone')]).toEqual(['Tablet is not running.', 'emulator-5554']);
  expect(await devices.taskEnv({ providerId: 'android' })).toEqual({});
  expect(await devices.stopDevice('android:avd:Tablet')).toEqual({ ok: false, error: 'That emulator is not running.' });
  tools.connect('emulator-5556', { avd: 'Tablet' });
  expect([await serialOf('Tablet'), await serialOf('Phone')]).toEqual(['emulator-5556', 'emulator-5554']);

  // Busy, it does not say who it is, and then it is nobody that was there before.
  await devices.getDevices();
  tools.disconnect('emulator-5556');
  tools.connect('emulator-5556', { avd: 'Third' });
  tools.write('busy-emulator-5556', '');
  expect((await devices.getRunningDevices()).map(({ id }) => id)).toEqual([
    'android:avd:Phone',
    'android:emulator-5556',
  ]);
  expect(await devices.stopDevice('android:avd:Tablet')).toEqual({ ok: false, error: 'Tablet does not answer.' });
  expect(tools.calls().filter((call) => call.endsWith('emu kill'))).toEqual([]);

  // Whoever wants to see it is patient.
  const found = targets.mirrorTarget('android:avd:Tablet', 60_000);
  let asked = 0;
  const ask = () => (asked += tools.calls().filter((call) => call.endsWith('-5556 emu avd name')).length);
  await expect.poll(ask).toBeGreaterThan(1);
  tools.connect('emulator-5556', { avd: 'Tablet' });
  rmSync(join(tools.folder, 'busy-emulator-5556'));
  expect(await found).toMatchObject({ ok: true, target: { serial: 'emulator-5556' } });
});

test('two phones of one model have names of their own, also once only one is left', async () => {
  await open(ANDROID);
  const names = async () => (await devices.getDevices()).map(({ name }) => name);
  tools.connect('R5');
  expect(await names()).toEqual(['Pixel 9']);
  tools.connect('R6');
  expect(await names()).toEqual(['Pixel 9 (R5)', 'Pixel 9 (R6)']);
  tools.disconnect('R5');
  expect(await names()).toEqual(['Pixel 9 (R6)']);
});

test('a device is reached for its screen, its recordings and its traffic, or the reason is told', async () => {
  await open({ ...ANDROID, 'App.xcodeproj/project.pbxproj': '' });
  tools.connect('R5', { model: 'Pixel_9' });
  tools.defineEmulator('Off');
  const simulator = { udid: 'A-1', name: 'iPhone 16', state: 'Booted' };
  const watch = { hardwareProperties: { udid: 'W', platform: 'watchOS' }, deviceProperties: { name: 'Watch' } };
  const runtime = 'com.apple.CoreSimulator.SimRuntime.iOS-18-2';
  tools.write('simulators.json', JSON.stringify({ devices: { [runtime]: [simulator] } }));
  tools.write('hardware.json', JSON.stringify({ result: { devices: [watch] } }));
  const helper = join(tools.folder, 'helper');
  const targets = new DeviceTargets(devices, {
    simulatorHelper: helper,
    xcodeSelect: join(tools.folder, 'bin/xcode-select'),
  });

  const phone = { adb: join(tools.env['ANDROID_HOME']!, 'platform-tools/adb'), serial: 'R5', name: 'Pixel 9' };
  expect(await targets.mirrorTarget('android:R5')).toEqual({ ok: true, target: phone });
  expect(await targets.mirrorTarget('android:avd:Off')).toEqual({ ok: false, error: 'Off is not running.' });
  // Somebody else started it, and whoever reads what runs is the first to know.
  tools.connect('emulator-5554', { avd: 'Off' });
  await devices.getRunningDevices();
  expect(await targets.mirrorTarget('android:avd:Off')).toMatchObject({ ok: true });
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
  // In an app's project, which may be on the PATH, a folder has the tool's name.
  tools.write('app/android/build.gradle', '');
  vi.stubEnv('PATH', `${tools.folder}/app:${process.env['PATH']}`);
  const maker = { cli: new AndroidCli(), stream };
  expect(await maker.cli.profiles()).toEqual([
    { id: 'medium_phone', label: 'Medium phone' },
    { id: 'pixel_tablet', label: 'Pixel tablet' },
  ]);
  expect(await createAndroidEmulator(maker, '', 'phone')).toMatchObject({ ok: false });
  expect(await createAndroidEmulator(maker, '', 'medium_phone')).toEqual({ ok: true });
  expect(tools.calls()).toContain('android emulator create --profile=medium_phone');
  tools.fail('android', 'no room');
  expect(await createAndroidEmulator(maker, '', 'medium_phone')).toMatchObject({
    error: 'The emulator could not be made. What the android tool said is in the Run console.',
  });
  await stream.stop();
});
