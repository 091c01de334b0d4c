import { expect, test, vi } from 'vitest';
import type { TarvikBridge } from '../shared/channels.ts';
import type { MirrorEvent } from '../shared/devices.ts';
import type { Line, Wire } from '../shared/wire.ts';
import { mirrorsOver } from './mirrors.ts';

test('an emulator sends no picture to a window that nobody sees, and the next one once it is seen', () => {
  let introduce: (line: Line, payload: unknown) => void = () => {};
  const wire = {
    listen: () => () => {},
    listenForLines: (_channel: string, listener: typeof introduce) => {
      introduce = listener;
      return () => {};
    },
  } as unknown as Wire;
  vi.stubGlobal('fetch', () => Promise.reject(new Error('No stream here.')));
  const heard: MirrorEvent[] = [];
  mirrorsOver(wire, {} as TarvikBridge['deviceMirror']).onEvent((event) => heard.push(event));
  const posted: unknown[] = [];
  const line: Line = { post: (message) => posted.push(message), receive: null, closed: null, close: () => {} };
  introduce(line, { mirrorId: 'a', pictures: '/' });
  const picture = { kind: 'frame', width: 1, height: 1, takenAt: 0, pixels: new Uint8Array(3) };
  const hidden = vi.spyOn(document, 'hidden', 'get');

  line.receive!(picture);
  expect(posted).toHaveLength(1);
  hidden.mockReturnValue(true);
  line.receive!(picture);
  expect([heard.length, posted.length]).toEqual([2, 1]);
  hidden.mockReturnValue(false);
  document.dispatchEvent(new Event('visibilitychange'));
  expect(posted).toEqual([{ kind: 'drawn' }, { kind: 'drawn' }]);
});
