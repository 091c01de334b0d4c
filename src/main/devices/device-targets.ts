/** What other services need to reach one device: its screen, its recordings, its traffic. */
import { runToEnd } from '../../core/tasks/guarded.ts';
import { existsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Outcome } from '../../shared/outcome.ts';
import type { RunTarget } from '../../shared/workspace.ts';
import { findAndroidTool } from './android-cli.ts';
import { type Devices, NOT_LISTED, simulatorUdid } from './devices.ts';

export interface AndroidTarget {
  adb: string;
  serial: string;
  name: string;
}

export interface SimulatorTarget {
  udid: string;
  name: string;
}

/** For the program that streams the screens of Apple devices. */
export interface StreamedTarget extends SimulatorTarget {
  helper: string;
  /** Empty for real hardware. */
  developerDir: string;
  physical?: true;
}

export type DeviceRoute =
  | ({ kind: 'android' } & AndroidTarget)
  | ({ kind: 'simulator' } & SimulatorTarget)
  | { kind: 'none'; name: string; error: string; device?: 'simulator' };

export type InspectTarget =
  | ({ kind: 'simulator' } & SimulatorTarget)
  | ({ kind: 'android'; cli: string | null; sdk: string | null } & AndroidTarget);

type Found<T> = Outcome<{ target: T }>;

const refuse = (error: string) => ({ ok: false, error }) as const;
/** Between two questions (ms) to a device that does not answer. */
const PAUSE_MS = 500;
const XCODE = '/Applications/Xcode.app/Contents/Developer';
const NOT_BUILT = 'is not built. Run "npm run build" on a Mac with Xcode installed.';

export class DeviceTargets {
  constructor(
    private devices: Pick<Devices, 'findDevice' | 'lookAgain' | 'androidInstallation'>,
    private programs: { simulatorHelper: string; xcodeSelect: string },
  ) {}

  /**
   * An Android device that is up, and where it is at this moment: a moment later another emulator may be there.
   * @param patience how long (ms) one is asked again that does not answer
   */
  async mirrorTarget(deviceId: string, patience = 0): Promise<Found<AndroidTarget>> {
    const device = await this.devices.findDevice(deviceId);
    if (!device) return refuse(NOT_LISTED);
    if (device.providerId !== 'android') return refuse('Screen mirroring is for Android devices.');
    let now = await this.devices.lookAgain(device);
    for (const until = performance.now() + patience; now.state === 'unknown' && performance.now() < until; ) {
      await sleep(PAUSE_MS);
      now = await this.devices.lookAgain(device);
    }
    const { name, kind, state, metadata } = now;
    if (state === 'unknown') return refuse(`${name} does not answer.`);
    if (state !== 'online' || !metadata?.serial) {
      return refuse(
        kind === 'device' ? `${name} is not connected. Plug it in and unlock it.` : `${name} is not running.`,
      );
    }
    const adb = (await this.devices.androidInstallation())?.tools['adb'];
    if (!adb) return refuse('adb was not found. Install the Android SDK platform-tools.');
    return { ok: true, target: { adb, serial: metadata.serial, name } };
  }

  /** An Apple device whose screen can be streamed; null for any other. */
  async simulatorTarget(deviceId: string): Promise<Found<StreamedTarget> | null> {
    const device = await this.devices.findDevice(deviceId);
    if (device?.providerId !== 'apple') return null;
    const { name, kind, state, metadata } = device;
    const { simulatorHelper: helper } = this.programs;
    const target = { helper, udid: simulatorUdid(device), name };
    if (kind === 'device') {
      if (metadata?.platform !== 'iOS') return refuse('Only an iPhone or iPad can be shown in Tarvik.');
      if (!existsSync(helper)) return refuse(`The iPhone helper ${NOT_BUILT}`);
      return { ok: true, target: { ...target, developerDir: '', physical: true } };
    }
    if (state !== 'online') return refuse(`${name} is not running.`);
    if (!existsSync(helper)) return refuse(`The simulator helper ${NOT_BUILT}`);
    return { ok: true, target: { ...target, developerDir: await this.#developerDir() } };
  }

  async recordingTarget(deviceId: string): Promise<Found<AndroidTarget | SimulatorTarget>> {
    const device = await this.devices.findDevice(deviceId);
    return device?.providerId === 'apple' ? simulatorOf(device) : this.mirrorTarget(deviceId);
  }

  /** For looking at an app's views; the Android tool and SDK are named where there are any. */
  async inspectTarget(deviceId: string): Promise<Outcome<{ value: InspectTarget }>> {
    const found = await this.recordingTarget(deviceId);
    if (!found.ok) return refuse(found.error);
    const { target } = found;
    if (!('adb' in target)) return { ok: true, value: { kind: 'simulator', ...target } };
    const [cli, installation] = await Promise.all([findAndroidTool(true), this.devices.androidInstallation()]);
    return { ok: true, value: { kind: 'android', ...target, cli, sdk: installation?.rootPath ?? null } };
  }

  /** How a device's traffic can be led here. Only what runs on this machine reaches a port that is open here alone. */
  async proxyRoute(deviceId: string): Promise<DeviceRoute> {
    const device = await this.devices.findDevice(deviceId);
    if (!device) return { kind: 'none', name: deviceId, error: NOT_LISTED };
    const { name } = device;
    if (device.providerId === 'apple') {
      const found: Found<SimulatorTarget> =
        device.kind === 'device' ? refuse('Proxy works with simulators and Android devices.') : simulatorOf(device);
      if (found.ok) return { kind: 'simulator', ...found.target };
      return { kind: 'none', name, error: found.error, device: 'simulator' };
    }
    const found = await this.mirrorTarget(deviceId);
    return found.ok ? { kind: 'android', ...found.target } : { kind: 'none', name, error: found.error };
  }

  async #developerDir(): Promise<string> {
    const { code, stdout } = await runToEnd(this.programs.xcodeSelect, ['-p'], { limit: 5_000 });
    return (code === 0 && String(stdout).trim()) || XCODE;
  }
}

function simulatorOf(device: RunTarget): Found<SimulatorTarget> {
  const { name, kind, state } = device;
  if (kind === 'device') return refuse(`${name} is an iPhone. Screenshots and recordings are for simulators.`);
  return state === 'online'
    ? { ok: true, target: { udid: simulatorUdid(device), name } }
    : refuse(`${name} is not running.`);
}
