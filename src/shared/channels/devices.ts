import type {
  Capture,
  DeviceInfo,
  EmulatorProfile,
  MirrorEvent,
  MirrorStart,
  RecordingEnd,
  TouchPhase,
} from '../devices.ts';
import type { Outcome } from '../outcome.ts';
import { direct, event, message, request } from './kinds.ts';

type DeviceId = DeviceInfo['id'];

export const devices = {
  startDevice: request<(deviceId: DeviceId, cold?: boolean) => Outcome>('device:start', (deviceId, cold) => [
    deviceId,
    cold === true,
  ]),
  stopDevice: request<(deviceId: DeviceId) => Outcome>('device:stop'),
  setEmulatorsInside: message<(on: boolean) => void>('device:inside', (on) => [on === true]),
  emulatorProfiles: request<() => EmulatorProfile[]>('device:profiles'),
  createEmulator: request<(profile: string) => Outcome>('device:create'),
  captureDevice: request<(deviceId: DeviceId) => Capture>('device:capture'),
  saveCapture: request<(png: Uint8Array) => Capture>('device:saveCapture'),
  copyCapture: request<(target: string) => boolean>('device:copyCapture'),
  revealCapture: message<(target: string) => void>('device:revealCapture'),
  selectDevice: request<(deviceId: DeviceId | null) => void>('device:select'),
  selectVariant: request<(variantId: string | null) => void>('variant:select'),
};

export const deviceRecording = {
  start: request<(deviceId: DeviceId) => Outcome<{ startedAt: number }>>('device:record:start'),
  stop: request<(deviceId: DeviceId) => RecordingEnd>('device:record:stop'),
  onEnded: event<(end: RecordingEnd) => void>('device:recording'),
};

/**
 * Input of a mirror goes over the mirror's own line when it has one and on the channel otherwise; `size` and
 * `rotate` mean something only to a mirror with a line.
 */
export const deviceMirror = {
  start: request<(deviceId: DeviceId) => MirrorStart>('device:mirror:start'),
  stop: message<(mirrorId: string) => void>('device:mirror:stop'),
  refresh: message<(mirrorId: string) => void>('device:mirror:refresh'),
  touch: message<(mirrorId: string, x: number, y: number, phase: TouchPhase) => void>('device:mirror:touch'),
  scroll: message<(mirrorId: string, x: number, y: number, dy: number) => void>('device:mirror:scroll'),
  tap: message<(mirrorId: string, x: number, y: number) => void>('device:mirror:tap'),
  swipe:
    message<(mirrorId: string, x1: number, y1: number, x2: number, y2: number, milliseconds: number) => void>(
      'device:mirror:swipe',
    ),
  key: message<(mirrorId: string, key: string) => void>('device:mirror:key'),
  text: message<(mirrorId: string, text: string) => void>('device:mirror:text'),
  size: direct<(mirrorId: string, width: number, height: number) => void>(),
  rotate: direct<(mirrorId: string, turn: 1 | -1) => void>(),
  onEvent: event<(event: MirrorEvent) => void>('device:mirror'),
};

/**
 * Brings the line of a mirror whose frames do not pass the main process; its payload is `{ mirrorId, pictures }`, the
 * latter an address from which a page that can do so reads them.
 */
export const MIRROR_LINE = 'device:stream';

export const mirrorWindow = {
  open: message<(deviceId: DeviceId, name: string) => void>('mirrorWindow:open'),
  dock: message<() => void>('mirrorWindow:dock'),
  fit: message<(width: number, height: number, extraWidth: number, extraHeight: number) => void>('mirrorWindow:fit'),
  close: message<() => void>('mirrorWindow:close'),
  setOnTop: request<(onTop: boolean) => boolean>('mirrorWindow:onTop'),
  onDocked: event<(deviceId: DeviceId) => void>('mirrorWindow:docked'),
  onClosed: event<(deviceId: DeviceId) => void>('mirrorWindow:closed'),
};
