/** The proxy that an Android device has set: led here, and given back as it was. */
import { existsSync } from 'node:fs';
import net from 'node:net';
import type { AndroidDevice } from './android-trust.ts';
import { complaint, type ProgramResult, type RunProgram } from './run-program.ts';

/** A device that takes longer to say what it has set does not answer. */
const LOOK_MS = 5_000;
const MOST_DOUBTS = 3;
/** What adb itself knows of a device comes at once. */
const LIST_MS = 3_000;

/** What a device was like before. It is written down before anything is changed. */
export type Pointed = AndroidDevice & {
  port: number;
  /** The proxy that the device had itself; null for none. */
  before: string | null;
  /** The program behind it is on this machine, and may be gone by the time it is put back. */
  forwarded?: boolean;
  /** Another program has led the device on to itself since; what it had comes back after that one. */
  taken?: boolean;
  name?: string;
  /** An emulator's serial goes to the next one that starts: this is whose setting it was. */
  avd?: string;
};
type Owner = { id: string; name: string };

const ourAddress = (port: number) => `127.0.0.1:${port}`;
export const avdOf = (deviceId: string) => /^android:avd:(.+)$/.exec(deviceId)?.[1];

export const isSame = (entry: Pointed, { serial }: AndroidDevice, { id }: Pick<Owner, 'id'>): boolean => {
  const avd = avdOf(id);
  return avd === undefined ? entry.serial === serial && entry.avd === undefined : entry.avd === avd;
};

export const isTwin = (one: Pointed, other: Pointed): boolean => one.serial === other.serial && one.avd === other.avd;

/** All that is owed, once another window's debts are added: what that one had found counts, not the setting that it made. */
export function withDebtsOf(left: readonly Pointed[], own: readonly Pointed[]): Pointed[] {
  const chained = own.map((one) => {
    const former = left.find((other) => isTwin(one, other));
    // The other one came later where it found ours.
    const isItsSetting =
      former && former.before !== ourAddress(one.port) && [null, ourAddress(former.port)].includes(one.before);
    return isItsSetting ? { ...one, before: former.before, forwarded: former.forwarded === true } : one;
  });
  return [...chained, ...left.filter((other) => !own.some((one) => isTwin(one, other)))];
}

/** In the words of the person who holds the device. */
function inWords(result: ProgramResult, name: string): string {
  const said = complaint(result, '');
  if (said === '') return `${name} does not answer.`;
  if (/SecurityException|WRITE_SECURE_SETTINGS/.test(said)) {
    return `${name} does not let its settings be changed. Turn on “USB debugging (Security settings)” in its developer options.`;
  }
  if (/unauthorized/.test(said)) return `${name} has not allowed USB debugging. Unlock it and allow it.`;
  if (/device offline|device '.*' not found|no devices/.test(said)) return `${name} is not connected.`;
  return said.split('\n')[0]!;
}

export class AndroidProxy {
  /** By serial: how often it was found on a port of its own that leads nowhere we know of. */
  #doubts = new Map<string, number>();

  /** @param currentAdb where it is now: the SDK may have moved since a device was pointed */
  constructor(
    private run: RunProgram,
    private currentAdb: () => Promise<string | null>,
  ) {}

  /** Answers what went wrong. `keep` writes down what the device had, before anything is changed. */
  async point(
    device: AndroidDevice,
    owner: Owner,
    { port, devicePort }: { port: number; devicePort: number },
    known: Pointed | undefined,
    keep: (entry: Pointed) => Promise<unknown>,
  ): Promise<string | null> {
    const found = await this.#setting(device);
    if (!found.ok) return inWords(found.result, owner.name);
    const { setting } = found;
    const isOurs = setting === ourAddress(port) || (known !== undefined && setting === ourAddress(known.port));
    const led = isOurs || setting === null ? 'nowhere' : await this.#leads(device, setting);
    const avd = avdOf(owner.id);
    const entry: Pointed = { ...device, port, before: null, name: owner.name, ...(avd !== undefined && { avd }) };
    // Neither ours from an earlier run nor what another program made of it is what the device had.
    if (known && (isOurs || led !== 'nowhere' || setting === null)) {
      Object.assign(entry, { before: known.before, ...(known.forwarded && { forwarded: true }) });
    } else if (!isOurs && led !== 'to nobody') {
      // Another Tarvik's port has the same number on both ends.
      const isAnothers = led === 'to somebody' || (led === 'perhaps' && (await isOpen(Number(portOf(setting!)))));
      Object.assign(entry, { before: setting, ...(isAnothers && { forwarded: true }) });
    }
    await keep(entry);
    const reversed = await this.#adb(device, ['reverse', `tcp:${port}`, `tcp:${devicePort}`]);
    if (reversed.code !== 0) return inWords(reversed, owner.name);
    const refusal = await this.#set(device, ourAddress(port));
    return refusal && inWords(refusal, owner.name);
  }

  /** Whether the device's port still leads here. One that does not answer rejects, in words. */
  async isLed(device: AndroidDevice & { name: string }, port: number, devicePort: number): Promise<boolean> {
    const result = await this.#adb(device, ['reverse', '--list'], LIST_MS);
    if (result.code !== 0) throw new Error(inWords(result, device.name));
    return forwardsIn(result.stdout).get(port) === devicePort;
  }

  async answers(entry: Pointed, limitMs: number): Promise<boolean> {
    const device = await this.find(entry, limitMs);
    return device !== null && (await this.#setting(device, limitMs)).ok;
  }

  /** What is still owed to the device; null for nothing. */
  async putBack(entry: Pointed, limitMs?: number): Promise<Pointed | null> {
    const { port, before, forwarded } = entry;
    const device = await this.find(entry, limitMs);
    if (!device) return entry;
    const found = await this.#setting(device, limitMs);
    if (!found.ok) return entry;
    const { setting } = found;
    const isOurs = setting === ourAddress(port);
    const led = isOurs || setting === null ? 'nowhere' : await this.#leads(device, setting);
    const doubts = led === 'perhaps' ? (this.#doubts.get(entry.serial) ?? 0) + 1 : 0;
    this.#doubts.set(entry.serial, doubts);
    // Another program that lives gives the device its port again before long.
    const isLost = led === 'to nobody' || doubts > MOST_DOUBTS;
    if (led !== 'nowhere' && !isLost) return { ...entry, taken: true };
    // Any other setting has been made by somebody since, and stays. None is what others leave who knew no better.
    if (isOurs || isLost || (setting === null && before !== null)) {
      const isGone = before !== null && forwarded && (await this.#leads(device, before)) !== 'to somebody';
      if (await this.#set(device, isGone || before === null ? ':0' : before, limitMs)) return entry;
      // The other one may be putting back its own at this moment: the next look tells whether this has held.
      if (isLost) return { ...entry, taken: true };
    }
    await this.#adb(device, ['reverse', '--remove', `tcp:${port}`], limitMs);
    return null;
  }

  #adb({ adb, serial }: AndroidDevice, args: string[], limitMs?: number): Promise<ProgramResult> {
    return this.run(adb, ['-s', serial, ...args], limitMs);
  }

  async #setting(
    device: AndroidDevice,
    limitMs = LOOK_MS,
  ): Promise<{ ok: true; setting: string | null } | { ok: false; result: ProgramResult }> {
    const result = await this.#adb(device, ['shell', 'settings', 'get', 'global', 'http_proxy'], limitMs);
    // Before it some systems warn of their own libraries.
    const setting = result.stdout.trim().split('\n').at(-1)!.trim();
    // Older ones end well whatever happened.
    if (result.code !== 0 || /\s/.test(setting)) return { ok: false, result };
    return { ok: true, setting: ['', 'null', ':0'].includes(setting) ? null : setting };
  }

  /** Answers how it was refused. */
  async #set(device: AndroidDevice, setting: string, limitMs?: number): Promise<ProgramResult | null> {
    // The device's shell reads it once more.
    const word = /^[\w.:[\]-]+$/.test(setting) ? setting : `'${setting.replaceAll("'", "'\\''")}'`;
    const result = await this.#adb(device, ['shell', 'settings', 'put', 'global', 'http_proxy', word], limitMs);
    return result.code !== 0 || /Exception/.test(result.stdout + result.stderr) ? result : null;
  }

  /**
   * Where a setting leads that names the device itself: another program on this machine may have made it. "Perhaps" is
   * one whose port the device has forgotten with its cable, or a proxy on the device.
   */
  async #leads(device: AndroidDevice, setting: string): Promise<'nowhere' | 'perhaps' | 'to somebody' | 'to nobody'> {
    const port = portOf(setting);
    if (port === undefined) return 'nowhere';
    const { stdout } = await this.#adb(device, ['reverse', '--list'], LIST_MS);
    const here = forwardsIn(stdout).get(Number(port));
    if (here === undefined) return 'perhaps';
    return (await isOpen(here)) ? 'to somebody' : 'to nobody';
  }

  /** Where it is now; null for an emulator that does not run. */
  async find({ adb: former, serial, avd }: Pointed, limitMs = LOOK_MS): Promise<AndroidDevice | null> {
    const adb = existsSync(former) ? former : ((await this.currentAdb()) ?? former);
    if (avd === undefined) return { adb, serial };
    const isIt = async (one: string) => {
      const { code, stdout } = await this.#adb({ adb, serial: one }, ['emu', 'avd', 'name'], limitMs);
      return code === 0 && stdout.split('\n')[0]!.trim() === avd;
    };
    if (await isIt(serial)) return { adb, serial };
    const { stdout } = await this.run(adb, ['devices'], limitMs);
    for (const [other] of stdout.matchAll(/^emulator-\d+/gm)) {
      if (other !== serial && (await isIt(other))) return { adb, serial: other };
    }
    return null;
  }
}

/** The device's ports that lead to this machine, and to which of its ports. */
const forwardsIn = (list: string): Map<number, number> =>
  new Map([...list.matchAll(/tcp:(\d+)\s+tcp:(\d+)/g)].map(([, from, to]) => [Number(from), Number(to)]));

/** Of a setting that names the device itself. */
const portOf = (setting: string): string | undefined => /^(?:127\.0\.0\.1|localhost):(\d+)$/.exec(setting)?.[1];

const isOpen = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = net.connect({ host: '127.0.0.1', port });
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false));
    socket.once('connect', () => socket.destroy());
  });
