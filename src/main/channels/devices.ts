import type { deviceMirror, deviceRecording, devices, mirrorWindow } from '../../shared/channels/devices.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

export function deviceHandlers(): Handlers<typeof devices> {
  return {
    startDevice: cannotYet('start devices'),
    stopDevice: cannotYet('stop devices'),
    setEmulatorsInside: notYet(undefined),
    emulatorProfiles: notYet([]),
    createEmulator: cannotYet('make emulators'),
    captureDevice: cannotYet('take screenshots of devices'),
    saveCapture: cannotYet('save screenshots'),
    copyCapture: notYet(false),
    revealCapture: notYet(undefined),
    selectDevice: notYet(undefined),
    selectVariant: notYet(undefined),
  };
}

export function deviceRecordingHandlers(): Handlers<typeof deviceRecording> {
  return {
    start: cannotYet('record a device'),
    stop: (deviceId) => ({ deviceId, ok: false, error: 'That device is not being recorded.' }),
  };
}

export function deviceMirrorHandlers(): Handlers<typeof deviceMirror> {
  return {
    start: cannotYet('show the screen of a device'),
    stop: notYet(undefined),
    refresh: notYet(undefined),
    touch: notYet(undefined),
    scroll: notYet(undefined),
    tap: notYet(undefined),
    swipe: notYet(undefined),
    key: notYet(undefined),
    text: notYet(undefined),
  };
}

export function mirrorWindowHandlers(): Handlers<typeof mirrorWindow> {
  return {
    open: notYet(undefined),
    dock: notYet(undefined),
    fit: notYet(undefined),
    close: notYet(undefined),
    setOnTop: notYet(false),
  };
}
