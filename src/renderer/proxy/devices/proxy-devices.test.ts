import { flushSync } from 'svelte';
import { beforeEach, expect, test, vi } from 'vitest';
import type { DeviceInfo } from '../../../shared/devices.ts';
import type { ProxyStatus } from '../../../shared/proxy.ts';
import { newApp } from '../../state/testing.ts';

const device = (id: string, given: Partial<DeviceInfo> = {}) =>
  ({ id, name: id, kind: 'device', state: 'online', providerId: 'android', physical: true, ...given }) as DeviceInfo;

function appWith(...devices: DeviceInfo[]) {
  const targets = vi.fn(async (ids: Iterable<string>): Promise<ProxyStatus> => {
    const pointed = [...ids].map((deviceId) => ({ deviceId, name: deviceId, kind: 'android' as const }));
    return { running: true, port: 9090, recording: true, targets: pointed };
  });
  const stop = async (): Promise<ProxyStatus> => ({ running: false, port: null, recording: true, targets: [] });
  const app = newApp({ proxy: { start: targets, setTargets: targets, stop, appTrust: async () => null } });
  app.devices.devices = devices;
  return { app, targets };
}

beforeEach(() => localStorage.clear());

test('a start leads here what was picked, else what the app runs on, else the only one', async () => {
  const { app } = appWith(device('a'), device('b'), device('off', { state: 'offline' }));
  const { proxyDevices } = app;
  expect(proxyDevices.targetIds).toEqual([]);
  app.devices.selectedDeviceId = 'b';
  expect(proxyDevices.targetIds).toEqual(['b']);
  await proxyDevices.toggle('a');
  expect(proxyDevices.targetIds).toEqual(['b', 'a']);
  await proxyDevices.toggle('b');
  expect(appWith(device('a'), device('b')).app.proxyDevices.targetIds).toEqual(['a']);
  app.devices.devices = [device('b')];
  expect(proxyDevices.targetIds).toEqual(['b']);
});

test('a start leads here what runs, also before anybody has listed it', async () => {
  const { app } = appWith();
  vi.spyOn(tarvik, 'getRunningDevices').mockResolvedValue([device('a')]);
  await app.proxyDevices.startProxy();
  expect(app.proxy.status.targets.map(({ deviceId }) => deviceId)).toEqual(['a']);
});

test('a device that is led here and no longer there keeps its chip, in its place', async () => {
  const { app } = appWith(device('a'));
  const chips = () => app.proxyDevices.chips.map(({ id }) => id);
  expect(chips()).toEqual(['a']);
  await app.proxyDevices.startProxy();
  app.devices.devices = [device('b')];
  expect(chips()).toEqual(['a', 'b']);
});

test('the device of a run comes along once it is up, and not again when it was dropped', async () => {
  const { app, targets } = appWith(device('a'));
  app.proxyDevices.start();
  await app.proxyDevices.startProxy();
  app.runs.lastRun = { deviceId: 'new', at: 1 };
  flushSync();
  expect(targets.mock.calls).toEqual([[['a']]]);
  app.devices.devices = [device('a'), device('new')];
  flushSync();
  await vi.waitFor(() => expect(app.proxy.status.targets.map(({ deviceId }) => deviceId)).toEqual(['a', 'new']));
  await app.proxyDevices.toggle('new');
  app.devices.devices = [device('a'), device('new'), device('c')];
  flushSync();
  expect(app.proxy.status.targets.map(({ deviceId }) => deviceId)).toEqual(['a']);
});

test('no phone is left on a proxy that nobody can see: it stops with the last project', async () => {
  const { app } = appWith(device('a'));
  await app.proxyDevices.startProxy();
  app.moves.leaveForWelcome();
  await vi.waitFor(() => expect(app.proxy.status.running).toBe(false));
});
