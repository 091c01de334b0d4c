import type {
  deviceMirror,
  deviceRecording,
  devices as declared,
  mirrorWindow,
} from '../../shared/channels/devices.ts';
import type { Root } from '../root.ts';
import { createAndroidEmulator } from '../setup/setup-steps.ts';
import { isOn, textOf } from './arguments.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

export function deviceHandlers({ workspace, devices, androidCli, tasks, folder }: Root): Handlers<typeof declared> {
  return {
    startDevice: (deviceId, cold: unknown) => devices.startDevice(deviceId, isOn(cold)),
    stopDevice: (deviceId) => devices.stopDevice(deviceId),
    setEmulatorsInside: (on: unknown) => devices.setEmulatorsInside(isOn(on)),
    emulatorProfiles: () => androidCli.profiles(),
    createEmulator: (profile: unknown) =>
      createAndroidEmulator({ cli: androidCli, stream: tasks.stream }, folder.taskPrefix(), profile),
    captureDevice: cannotYet('take screenshots of devices'),
    saveCapture: cannotYet('save screenshots'),
    copyCapture: notYet(false),
    revealCapture: notYet(undefined),
    selectDevice: (deviceId: unknown) => devices.setSelectedDevice(textOf(deviceId)),
    selectVariant: (variantId: unknown) => workspace.setSelectedVariant(textOf(variantId)),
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
