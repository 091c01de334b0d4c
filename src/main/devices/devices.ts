import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { NativeCore } from '../../core/core.ts';
import { identify } from '../../desktop/lock.ts';
import type { DeviceInfo } from '../../shared/devices.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { labelOf } from '../../shared/project-kinds.ts';
import { isRecord } from '../../shared/is-record.ts';
import { isRecent } from '../../shared/recent.ts';
import type { EmulatorLaunch, RunTarget, Task } from '../../shared/workspace.ts';
import type { JsonFile } from '../profile/json-file.ts';
import { avdGpuMode, emulatorArgs } from './emulator-args.ts';
import { endsQuietly } from './ends-quietly.ts';

export const NOT_LISTED = 'That device is no longer listed.';
/** How old a listing may be when an Android task needs the address of the chosen device. */
const FRESH_MS = 5_000;
/** An emulator that cannot run, for want of virtualisation or of its system image, ends within this time. */
const EARLY_END_MS = 1_000;

/** An emulator without a window of its own: Tarvik must end it, for nobody else can. */
interface InsideEmulator {
  /** As `identify` names it. */
  process: string;
  adb: string | null;
  serial: string | null;
}

/** What is written down of one, for a Tarvik that comes after a crash. */
type KeptEmulator = Pick<InsideEmulator, 'process' | 'adb'> & { name: string; owner: string };

interface DevicePrograms {
  /** Shows a simulator's screen; there only where simulators are. */
  simulatorHelper: string;
  xcrun: string;
}

/**
 * Emulators, simulators and phones: those that the open project can run on, and whatever runs at all. They are told
 * apart by their provider's id, a colon and their own.
 */
export class Devices {
  /** The last listing of the project's devices. */
  #listed = new Map<string, RunTarget>();
  /** Every device seen since launch: a window that moves on to another project still knows the one it shows. */
  #seen = new Map<string, RunTarget>();
  /** What their tools call them: two phones of one model have one name there. */
  #names = new Map<string, Pick<RunTarget, 'id' | 'name' | 'kind'>>();
  #listedAt = -Infinity;
  #showInside = true;
  #insideEmulators = new Map<string, InsideEmulator>();
  #insideSimulators = new Set<string>();
  #selected: string | null = null;

  /** @param kept without it, emulators that a crash left behind run on */
  constructor(
    private native: () => NativeCore,
    private programs: DevicePrograms,
    private kept?: JsonFile<KeptEmulator[]>,
  ) {}

  /** Emulators whose Tarvik was killed are this one's now. */
  async adoptEmulators(): Promise<void> {
    const me = identify(process.pid)!;
    const kept = await this.kept?.update((all) => {
      const [owned, left] = [all.filter((one) => isAlive(one.owner)), all.filter((one) => !isAlive(one.owner))];
      if (left.length === 0) return all;
      return [...owned, ...left.filter((one) => isAlive(one.process)).map((one) => ({ ...one, owner: me }))];
    });
    for (const { name, process, adb, owner } of kept ?? []) {
      if (owner === me) this.#insideEmulators.set(name, { process, adb, serial: null });
    }
  }

  /** Before it starts to matter: a crash leaves no time. */
  async #keep(): Promise<void> {
    const owner = identify(process.pid)!;
    const mine = [...this.#insideEmulators].map(([name, { process, adb }]) => ({ name, process, adb, owner }));
    // Without it everything works but for what a crash leaves behind.
    await this.kept
      ?.update((all) => {
        const others = all.filter((one) => one.owner !== owner);
        return mine.length === 0 && others.length === all.length ? all : [...others, ...mine];
      })
      .catch(() => {});
  }

  async getDevices(): Promise<DeviceInfo[]> {
    const targets = this.#toldApart(await this.native().workspaceDevices());
    this.#listedAt = Date.now();
    this.#listed = new Map(targets.map((target) => [deviceId(target), target]));
    return targets.map((target) => this.deviceInfo(target));
  }

  /** Whatever runs now, on any platform. */
  async getRunningDevices(): Promise<DeviceInfo[]> {
    return this.#toldApart(await this.native().runningDevices()).map((target) => this.deviceInfo(target));
  }

  #toldApart(targets: RunTarget[]): RunTarget[] {
    for (const target of targets) this.#names.set(deviceId(target), target);
    const all = [...this.#names.values()];
    return targets.map((target) => {
      const isNamesake = ({ id, name, kind }: Pick<RunTarget, 'id' | 'name' | 'kind'>) =>
        name === target.name && id !== target.id && (target.kind === 'device' || kind !== 'device');
      return all.some(isNamesake) ? { ...target, name: `${target.name} (${markOf(target)})` } : target;
    });
  }

  /** As it was last seen, which may be later than the last listing. */
  async findDevice(id: string): Promise<RunTarget | null> {
    if (!this.#listed.has(id)) await this.getDevices();
    return this.#seen.get(id) ?? null;
  }

  /**
   * A device as it is at this moment, for whoever is about to act on it. Since the last listing it may have been
   * unlocked or closed, and another emulator may have begun where it was.
   */
  async lookAgain(target: RunTarget): Promise<RunTarget> {
    if (target.providerId === 'android') return this.native().androidDeviceNow(target);
    await this.getDevices();
    return this.#listed.get(deviceId(target)) ?? target;
  }

  getSelectedDeviceId(): string | null {
    return this.#selected;
  }

  setSelectedDevice(id: string | null): void {
    this.#selected = id;
  }

  setEmulatorsInside(on: boolean): void {
    this.#showInside = on;
  }

  /** Answers once the device is on its way; it may take a minute to be usable. */
  async startDevice(id: string, cold: boolean): Promise<Outcome> {
    const target = await this.findDevice(id);
    return target ? this.bootTarget(target, cold) : { ok: false, error: NOT_LISTED };
  }

  async bootTarget(target: RunTarget, cold = false): Promise<Outcome> {
    if (target.kind === 'device') {
      return { ok: false, error: `${target.name} is a physical device. Connect and unlock it, then try again.` };
    }
    if (target.providerId === 'apple') {
      const udid = simulatorUdid(target);
      if (!this.#showsSimulators) {
        this.#insideSimulators.delete(udid);
        return this.native().bootSimulator(udid);
      }
      const booted = await this.native().bootSimulatorHidden(udid);
      if (booted.ok) this.#insideSimulators.add(udid);
      return booted;
    }
    const name = target.metadata?.avdName;
    if (!name) return { ok: false, error: 'This emulator has no AVD that Tarvik can start.' };
    const launch = await this.native().androidEmulatorLaunch(name);
    if (!launch) {
      return {
        ok: false,
        error: 'The Android emulator is not installed. Install it with: sdkmanager --install emulator',
      };
    }
    return this.#startEmulator(name, launch, cold);
  }

  async stopDevice(id: string): Promise<Outcome> {
    const target = await this.findDevice(id);
    if (!target) return { ok: false, error: NOT_LISTED };
    if (target.kind === 'device') return { ok: false, error: 'Tarvik does not switch off physical devices.' };
    if (target.providerId === 'apple') {
      const stopped = await this.native().shutdownSimulator(simulatorUdid(target));
      if (stopped.ok) this.#insideSimulators.delete(simulatorUdid(target));
      return stopped;
    }
    const { state, metadata } = await this.lookAgain(target);
    if (state === 'unknown') return { ok: false, error: `${target.name} does not answer.` };
    const serial = metadata?.serial;
    if (!serial) return { ok: false, error: 'That emulator is not running.' };
    const stopped = await this.native().stopEmulator(serial);
    if (stopped.ok && this.#insideEmulators.delete(target.metadata?.avdName ?? '')) void this.#keep();
    return stopped;
  }

  /** Whether the window shows a simulator that a run starts; the run then opens no window for it. */
  claimSimulator(udid: string, booting: boolean): boolean {
    if (this.#showsSimulators && booting) this.#insideSimulators.add(udid);
    return this.#showsSimulators;
  }

  /**
   * What an Android task finds in its environment: the SDK, and the chosen device, so that builds and adb mean that
   * one and no other.
   */
  async taskEnv(task: Pick<Task, 'providerId'>): Promise<Record<string, string>> {
    if (task.providerId !== 'android') return {};
    return { ...sdkEnv(await this.androidInstallation()), ...(await this.#chosenSerial()) };
  }

  async #chosenSerial(): Promise<Record<string, string>> {
    const id = this.#selected;
    if (id === null) return {};
    if (!this.#listed.get(id)?.metadata?.serial && !isRecent(this.#listedAt, FRESH_MS)) await this.getDevices();
    const listed = this.#listed.get(id);
    if (listed?.providerId !== 'android' || !listed.metadata?.serial) return {};
    const serial = (await this.lookAgain(listed)).metadata?.serial;
    return serial ? { ANDROID_SERIAL: serial } : {};
  }

  /** At quit: nobody could find and close what has no window. By now the core has let go of its own tools. */
  async stopInsideEmulators(): Promise<void> {
    const emulators = [...this.#insideEmulators.values()];
    const simulators = [...this.#insideSimulators];
    this.#insideEmulators.clear();
    this.#insideSimulators.clear();
    await Promise.all([
      ...simulators.map((udid) => endsQuietly(this.programs.xcrun, ['simctl', 'shutdown', udid])),
      this.#keep(),
      ...emulators.map(({ process: emulator, adb, serial }) => {
        // Somebody may have ended it, and have started one of their own.
        if (!isAlive(emulator)) return;
        if (adb && serial) return endsQuietly(adb, ['-s', serial, 'emu', 'kill']);
        try {
          process.kill(parseInt(emulator), 'SIGTERM');
        } catch {
          // It is gone already.
        }
      }),
    ]);
  }

  deviceInfo(target: RunTarget): DeviceInfo {
    const id = deviceId(target);
    this.#seen.set(id, target);
    const { avdName, serial } = target.metadata ?? {};
    if (serial && target.state === 'online') this.#learnSerial(avdName, serial);
    const inside =
      this.#insideEmulators.has(avdName ?? '') ||
      (target.providerId === 'apple' && this.#insideSimulators.has(simulatorUdid(target)));
    const physical = target.kind === 'device';
    return {
      id,
      name: target.name,
      kind: target.kind,
      state: target.state,
      ...(target.description && { description: target.description }),
      providerId: target.providerId,
      providerLabel: labelOf(target.providerId),
      physical,
      startable: !physical && target.state !== 'online',
      ...(inside && { inside }),
    };
  }

  /** Null when there is no SDK, or when it cannot be looked for. */
  androidInstallation(): ReturnType<NativeCore['toolchainInstallation']> {
    return this.native()
      .toolchainInstallation('android')
      .catch(() => null);
  }

  get #showsSimulators(): boolean {
    return this.#showInside && existsSync(this.programs.simulatorHelper);
  }

  /** A serial goes to the next emulator when one ends: whoever had it before no longer runs. */
  #learnSerial(avdName: string | undefined, serial: string): void {
    for (const [name, emulator] of this.#insideEmulators) {
      if (name === avdName) emulator.serial = serial;
      else if (emulator.serial === serial) this.#insideEmulators.delete(name);
    }
  }

  async #startEmulator(name: string, { command, args, cwd }: EmulatorLaunch, cold: boolean): Promise<Outcome> {
    const inside = this.#showInside;
    const installation = inside ? await this.androidInstallation() : null;
    const complete = emulatorArgs(args, { cold, inside, gpuMode: await readGpuMode(name) });
    const emulator = spawn(command, complete, { cwd, detached: true, stdio: 'ignore' });
    const failure = await new Promise<Error | null>((resolve) => {
      emulator.once('spawn', () => resolve(null)).once('error', resolve);
    });
    if (failure) return { ok: false, error: `The emulator could not be started: ${failure.message}.` };
    emulator.unref();
    const ended = new Promise<void>((resolve) => emulator.once('exit', () => resolve()));
    const started = identify(emulator.pid!);
    const known = this.#insideEmulators.get(name);
    if (!inside) this.#insideEmulators.delete(name);
    // Of two starts the second ends by itself, and the first one's emulator is still ours to end.
    else if (started !== null && !(known && isAlive(known.process))) {
      this.#insideEmulators.set(name, { process: started, adb: installation?.tools['adb'] ?? null, serial: null });
    }
    void ended.then(() => {
      if (this.#insideEmulators.get(name)?.process === started) this.#insideEmulators.delete(name);
      void this.#keep();
    });
    await this.#keep();
    // What it prints is not kept: it may run for days, and outlive Tarvik.
    const failed = await Promise.race([ended.then(() => true), sleep(EARLY_END_MS, false, { ref: false })]);
    return failed
      ? { ok: false, error: `The emulator ended at once. It says why in a terminal: emulator -avd ${name}` }
      : { ok: true };
  }
}

const isAlive = (program: string): boolean => identify(parseInt(program)) === program;

export const keptEmulators = (found: unknown): KeptEmulator[] =>
  (Array.isArray(found) ? found : []).filter(
    (one): one is KeptEmulator =>
      isRecord(one) &&
      [one['name'], one['process'], one['owner'], one['adb'] ?? ''].every((text) => typeof text === 'string'),
  );

/** Gradle finds the SDK without the project saying where; a second, other answer is never added. */
export function sdkEnv(installation: { rootPath: string } | null): Record<string, string> {
  const { ANDROID_HOME, ANDROID_SDK_ROOT } = process.env;
  return installation && !ANDROID_HOME && !ANDROID_SDK_ROOT ? { ANDROID_HOME: installation.rootPath } : {};
}

/** What tells it from another one of the same name: as its own settings show it. */
const markOf = ({ id, description, providerId, metadata }: RunTarget) =>
  metadata?.avdName ?? (providerId === 'apple' ? description : undefined) ?? id.replace(/\._adb.*/, '');

const deviceId = (target: RunTarget) => `${target.providerId}:${target.id}`;
export const simulatorUdid = (target: RunTarget) => target.metadata?.udid ?? target.id;

async function readGpuMode(avdName: string): Promise<string | null> {
  const folder = process.env['ANDROID_AVD_HOME'] || join(homedir(), '.android', 'avd');
  return readFile(join(folder, `${avdName}.avd`, 'config.ini'), 'utf8').then(avdGpuMode, () => null);
}
