import { expect, test, vi } from 'vitest';
import type { MirrorStart } from '../../shared/devices.ts';
import { Mirror } from './mirror.svelte.ts';
import { ScreenInput } from './screen-input.ts';

test('whoever types while a device is still being reached has it all there, and on no device that comes next', async () => {
  const starts: ((started: MirrorStart) => void)[] = [];
  const heard: string[] = [];
  vi.stubGlobal('tarvik', {
    deviceMirror: {
      start: () => new Promise((resolve) => starts.push(resolve)),
      stop: () => {},
      refresh: () => {},
      onEvent: () => () => {},
      key: (id: string, key: string) => heard.push(`${id} <${key}>`),
      text: (id: string, text: string) => heard.push(`${id} ${text}`),
    },
  });
  const mirror = new Mirror(() => {});
  const input = new ScreenInput(mirror, () => {});
  const type = (...keys: string[]) => {
    for (const key of keys) input.key(new KeyboardEvent('keydown', { key }));
  };
  const reach = async (deviceId: string, started: MirrorStart, ...keys: string[]) => {
    const start = mirror.start(deviceId);
    type(...keys);
    starts.at(-1)!(started);
    await start;
  };
  await reach('android:R5', { ok: true, mirrorId: 'a', name: 'R5' }, 'x', ' ', 'Enter');
  type('y');
  expect(heard).toEqual(['a x', 'a  ', 'a <enter>', 'a y']);

  await reach('android:R6', { ok: false, error: 'R6 does not answer.' }, 'p');
  type('q');
  await reach('android:R5', { ok: true, mirrorId: 'b', name: 'R5' });
  await reach('apple:phone', { ok: true, mirrorId: 'c', name: 'phone', viewOnly: true }, 'z', 'Tab');
  expect(heard.slice(4)).toEqual([]);
  mirror.stop();
});
