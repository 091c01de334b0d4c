import { afterEach, expect, test, vi } from 'vitest';
import type { DeviceInfo } from '../../shared/devices.ts';
import { devicesToShow, hiddenScreens, mirrorable, stoppedScreens } from '../devices/device-lists.ts';
import { newApp } from '../state/testing.ts';
import { cornerRadius, cornerStyle } from './corners.ts';
import { addAlpha } from './raw-painter.ts';
import { fittedWidth, hideScreen, reopened, showScreen, widthFor } from './screen-column.ts';

const device = (id: string, rest: Partial<DeviceInfo> = {}): DeviceInfo => ({
  id,
  name: id,
  kind: 'emulator',
  state: 'online',
  providerId: 'android',
  providerLabel: 'Android',
  physical: false,
  startable: false,
  ...rest,
});
afterEach(() => vi.useRealTimers());

const ids = (devices: DeviceInfo[]) => devices.map(({ id }) => id).join(' ');

test('what can be shown, and in which order it is offered', () => {
  const [phone, other] = [device('phone', { physical: true }), device('other', { physical: true })];
  const [a, b] = [device('a', { inside: true }), device('b', { inside: true })];
  const none = new Set<string>();
  expect(ids(devicesToShow([phone, a, b], none, 'phone'))).toBe('a b phone');
  expect(ids(devicesToShow([phone, other, a], new Set(['a']), 'other'))).toBe('other phone');
  expect(ids(hiddenScreens([phone, a, b], none, 'b'))).toBe('b a');
  const apple = (description: string) => device('x', { providerId: 'apple', physical: true, description });
  expect(['iOS 18.1', 'iPadOS 18', 'watchOS 11'].map((os) => mirrorable(apple(os)))).toEqual([true, true, false]);
  expect(mirrorable({ ...a, state: 'offline' })).toBe(false);
});

test('a screen stays while its device is missing for a moment', () => {
  const at = (now: number, running: string[], missing: ReadonlyMap<string, number>) =>
    stoppedScreens(['a', 'b'], new Set(running), missing, now);
  const first = at(0, ['b'], new Map());
  expect(first).toEqual({ stopped: [], missing: new Map([['a', 0]]) });
  expect(at(9_999, ['b'], first.missing).stopped).toEqual([]);
  expect(at(10_000, ['b'], first.missing)).toEqual({ stopped: ['a'], missing: new Map() });
  expect(at(5_000, ['a', 'b'], first.missing).missing).toEqual(new Map());
});

test('a screen whose device went away is there again with it, unless somebody has seen to the column since', async () => {
  vi.useFakeTimers();
  const phone = device('android:R5', { physical: true });
  let running = [phone];
  const app = newApp({ getRunningDevices: async () => running, getDevices: async () => running });
  const unplug = async () => {
    running = [];
    for (let reading = 0; reading < 2; reading++) {
      await app.devices.refreshRunningDevices();
      vi.advanceTimersByTime(10_000);
    }
    await app.devices.refreshRunningDevices();
    running = [phone];
  };
  await app.devices.refreshDevices();
  app.screens.open(phone.id);
  await unplug();
  expect(app.screens.column).toEqual({ screens: [], open: false });
  await app.devices.refreshDevices();
  expect(app.screens.column).toEqual({ screens: [phone.id], open: true });

  await unplug();
  await app.screens.toggle();
  await app.screens.toggle();
  await app.devices.refreshRunningDevices();
  expect(app.screens.column.open).toBe(false);
});

test('a device that comes up, or runs the app, brings no window to the front: somebody may be typing', async () => {
  const opened: string[] = [];
  const tablet = device('android:avd:Tablet', { inside: true });
  let devices: DeviceInfo[] = [{ ...tablet, state: 'offline' }];
  const app = newApp({
    getDevices: async () => devices,
    mirrorWindow: { open: (id: string) => void opened.push(id) },
  });
  await app.devices.refreshDevices();
  app.screens.float(tablet.id);
  devices = [tablet];
  await app.devices.refreshDevices();
  app.screens.reveal(tablet.id);
  expect([opened.splice(0), app.screens.column.open]).toEqual([[tablet.id], false]);
  app.screens.open(tablet.id);
  expect(opened).toEqual([tablet.id]);
});

test('the column keeps its screens and their width', () => {
  const one = showScreen({ screens: [], open: false }, 'a');
  expect(hideScreen(one, 'a')).toEqual({ screens: ['a'], open: false });
  expect(hideScreen(showScreen(one, 'b'), 'a')).toEqual({ screens: ['b'], open: true });
  expect(reopened(['a', 'b'], new Set(['b', 'c']), ['c', 'b'])).toEqual(['b', 'c']);
  expect([widthFor(400, 1, 2), widthFor(400, 2, 1), widthFor(null, 1, 2), widthFor(400, 0, 1)]).toEqual([
    800,
    220,
    null,
    400,
  ]);
  const picture = { width: 1080, height: 2400 };
  expect(fittedWidth(picture, { height: 800, chrome: 20, most: 1000 })).toBe(380);
  expect(fittedWidth(picture, { height: 0, chrome: 20, most: 1000 })).toBe(360);
});

test('pixels get their alpha, wherever their bytes lie', () => {
  const bytes = Uint8Array.from({ length: 1 + 6 * 3 }, (_, at) => 250 - at);
  for (const offset of [0, 1]) {
    const pixels = bytes.subarray(offset, offset + 18);
    const words = new Uint32Array(6);
    addAlpha(pixels, words);
    const wanted = Array.from({ length: 6 }, (_, at) => [...pixels.subarray(at * 3, at * 3 + 3), 255]).flat();
    expect([...new Uint8Array(words.buffer)]).toEqual(wanted);
  }
});

test('corners as round as the device has them', () => {
  expect([
    cornerRadius(1179, 2556),
    cornerRadius(2556, 1179),
    cornerRadius(1640, 2360, 'iPad (A16)'),
    cornerRadius(1640, 2360),
  ]).toEqual([165, 165, 44, 38]);
  expect(
    [cornerRadius(585, 1266), cornerRadius(1080, 2400), cornerRadius(1440, 2560), cornerRadius(1000, 1000)].map(
      Math.round,
    ),
  ).toEqual([71, 140, 0, 22]);
  expect([cornerStyle(1179, 2556), cornerStyle(750, 1334)]).toEqual(['13.99% / 6.46%', null]);
});
