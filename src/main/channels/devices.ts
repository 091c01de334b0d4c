import type {
  deviceMirror,
  deviceRecording,
  devices as declared,
  mirrorWindow,
} from '../../shared/channels/devices.ts';
import type { TouchPhase } from '../../shared/devices.ts';
import type { Root } from '../root.ts';
import { createAndroidEmulator } from '../setup/setup-steps.ts';
import { isOn, textOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

export function deviceHandlers(root: Root): Handlers<typeof declared> {
  const { desktop, workspace, devices, androidCli, tasks, folder, screenshots, captures, recordings, proxy } = root;
  return {
    startDevice: (deviceId, cold: unknown) => devices.startDevice(deviceId, isOn(cold)),
    async stopDevice(deviceId) {
      await Promise.all([proxy.letGo(deviceId), recordings.release(deviceId)]);
      return devices.stopDevice(deviceId);
    },
    setEmulatorsInside: (on: unknown) => devices.setEmulatorsInside(isOn(on)),
    emulatorProfiles: () => androidCli.profiles(),
    createEmulator: (profile: unknown) =>
      createAndroidEmulator({ cli: androidCli, stream: tasks.stream }, folder.taskPrefix(), profile),
    captureDevice: (deviceId) => screenshots.capture(deviceId),
    saveCapture: (png: unknown) => screenshots.saveFrame(png),
    copyCapture: (target: unknown) => screenshots.copy(target),
    async revealCapture(target: unknown) {
      const own = await captures.own(target);
      if (own) desktop.reveal(own);
    },
    selectDevice: (deviceId: unknown) => devices.setSelectedDevice(textOf(deviceId)),
    selectVariant: (variantId: unknown) => workspace.setSelectedVariant(textOf(variantId)),
  };
}

export function deviceRecordingHandlers({ deviceTargets, recordings }: Root): Handlers<typeof deviceRecording> {
  return {
    async start(deviceId) {
      const found = await deviceTargets.recordingTarget(deviceId);
      return found.ok ? recordings.start(deviceId, found.target) : found;
    },
    stop: (deviceId) => recordings.stop(deviceId),
  };
}

const PHASES: unknown[] = ['down', 'move', 'up'] satisfies TouchPhase[];

/** A mirror's id is known to its page alone; one that no road holds is passed over. */
export function deviceMirrorHandlers({ screens }: Root): Handlers<typeof deviceMirror> {
  const { android, apple } = screens;
  return {
    start(deviceId) {
      return screens.start(deviceId, this.page);
    },
    stop: (id) => screens.stop(id),
    refresh: (id) => (apple.has(id) ? apple : android).refresh(id),
    touch: (id, x, y, phase) => void (PHASES.includes(phase) && apple.touch(id, Number(x), Number(y), phase)),
    scroll: (id, x, y, dy) => apple.scroll(id, Number(x), Number(y), Number(dy)),
    tap: (id, x, y) => android.input(id, { kind: 'tap', x, y }),
    swipe: (id, x1, y1, x2, y2, milliseconds) =>
      android.input(id, { kind: 'swipe', from: [x1, y1], to: [x2, y2], milliseconds }),
    key: (id, key) => (apple.has(id) ? apple.key(id, key) : android.input(id, { kind: 'key', key })),
    text: (id, text) =>
      apple.has(id) ? apple.text(id, String(text)) : android.input(id, { kind: 'text', text: String(text) }),
  };
}

/** They act on the window whose page asks, and on no other. */
export function mirrorWindowHandlers({ mirrorWindows }: Root): Handlers<typeof mirrorWindow> {
  return {
    open(deviceId: unknown, name: unknown) {
      if (textOf(deviceId)) mirrorWindows.open(String(deviceId), textOf(name) || 'Device');
    },
    dock() {
      void mirrorWindows.dock(this.page);
    },
    fit(width, height, extraWidth, extraHeight) {
      const [picture, around] = [
        { width: Number(width), height: Number(height) },
        { width: Number(extraWidth), height: Number(extraHeight) },
      ];
      void mirrorWindows.fit(this.page, picture, around);
    },
    close() {
      void mirrorWindows.close(this.page);
    },
    setOnTop(onTop: unknown) {
      return mirrorWindows.setOnTop(this.page, isOn(onTop));
    },
  };
}
