/** What the page knows of devices, and how a new reading changes it. Nothing here changes what it is given. */
import type { DeviceInfo } from '../../shared/devices.ts';

export type KnownDevices = ReadonlyMap<DeviceInfo['id'], DeviceInfo>;

/** Only what is off can be started, and never real hardware. */
const inState = (device: DeviceInfo, state: DeviceInfo['state']): DeviceInfo =>
  device.state === state ? device : { ...device, state, startable: !device.physical && state !== 'online' };

/** After a list of the project's devices: one that its platform's list no longer has is not running. */
export function mergeKnown(known: KnownDevices, listed: readonly DeviceInfo[]): KnownDevices {
  const covered = new Set(listed.map((device) => device.providerId));
  const merged = new Map(known);
  for (const [id, device] of known) if (covered.has(device.providerId)) merged.set(id, inState(device, 'offline'));
  for (const device of listed) merged.set(device.id, device);
  return merged;
}

/** After a reading of all that runs, on any platform. */
export function mergeRunning(known: KnownDevices, running: readonly DeviceInfo[]): KnownDevices {
  const merged = new Map([...known].map(([id, device]) => [id, runsOn(device, running)]));
  for (const device of running) if (!known.has(device.id)) merged.set(device.id, device);
  return merged;
}

/** The project's list after the same reading; the very same list when nothing changed. */
export function listedWithRunning(listed: DeviceInfo[], running: readonly DeviceInfo[]): DeviceInfo[] {
  const next = listed.map((device) => runsOn(device, running));
  return next.some((device, at) => device !== listed[at]) ? next : listed;
}

function runsOn(device: DeviceInfo, running: readonly DeviceInfo[]): DeviceInfo {
  const found = running.find((each) => each.id === device.id);
  return inState(device, found?.state ?? (device.state === 'online' ? 'offline' : device.state));
}

/** A watch or a television is no place to try an app at first. */
const isWorn = (device: DeviceInfo) => /^(?:watchOS|tvOS|visionOS)/.test(device.description ?? '');

/** Where the app runs when nobody has chosen: on what is up, else on what can be started. */
export function defaultDevice(devices: readonly DeviceInfo[]): DeviceInfo | undefined {
  const suitable = devices.filter((device) => device.providerId !== 'apple' || !isWorn(device));
  const offered = suitable.length > 0 ? suitable : devices;
  return (
    offered.find((device) => device.state === 'online') ?? offered.find((device) => device.startable) ?? offered[0]
  );
}

/** The lists in which devices are offered; those without a device are left out. */
export function menuGroups(devices: readonly DeviceInfo[], stateOf: (device: DeviceInfo) => DeviceInfo['state']) {
  const groupOf = (device: DeviceInfo) => {
    if (['online', 'booting'].includes(stateOf(device))) return 'Running';
    return device.physical ? 'Devices' : 'Emulators and simulators';
  };
  return ['Running', 'Devices', 'Emulators and simulators']
    .map((title) => ({ title, devices: devices.filter((device) => groupOf(device) === title) }))
    .filter((group) => group.devices.length > 0);
}

/** How long (ms) a shown device may be missing: adb, when it starts anew, forgets all of them for a moment. */
const SCREEN_GONE_MS = 10_000;

/** Whether its screen can be shown, apart from whether it runs. */
const hasScreen = (device: DeviceInfo) =>
  device.providerId === 'android' ||
  (device.providerId === 'apple' && (!device.physical || /^i(?:Pad)?OS/.test(device.description ?? '')));

export const mirrorable = (device: DeviceInfo) => device.state === 'online' && hasScreen(device);

/** Running devices without a window of their own whose screen nobody sees, the chosen one first. */
export function hiddenScreens(
  listed: readonly DeviceInfo[],
  shown: ReadonlySet<string>,
  selected: string | null,
): DeviceInfo[] {
  const hidden = listed.filter(
    (device) => device.inside && !device.physical && device.state === 'online' && !shown.has(device.id),
  );
  return hidden.sort((a, b) => Number(b.id === selected) - Number(a.id === selected));
}

/** What can be shown and is not, in the order to offer it: what cannot be seen otherwise, then the chosen one. */
export function devicesToShow(
  devices: readonly DeviceInfo[],
  shown: ReadonlySet<string>,
  selected: string | null,
): DeviceInfo[] {
  const rank = (device: DeviceInfo) => (device.inside && !device.physical ? 0 : 2) + (device.id === selected ? 0 : 1);
  return devices.filter((device) => mirrorable(device) && !shown.has(device.id)).sort((a, b) => rank(a) - rank(b));
}

/** Everything that runs and has a screen, also what is shown already. */
export function pickerEntries(
  devices: readonly DeviceInfo[],
  stateOf: (device: DeviceInfo) => DeviceInfo['state'],
  shown: ReadonlySet<string>,
): { device: DeviceInfo; isShown: boolean }[] {
  return devices
    .filter((device) => stateOf(device) === 'online' && hasScreen(device))
    .map((device) => ({ device, isShown: shown.has(device.id) }));
}

/**
 * After a reading of what runs: the screens to take away, because their devices have been gone for long enough, and
 * since when the others have been missing.
 */
export function stoppedScreens(
  screens: readonly string[],
  running: ReadonlySet<string>,
  missingSince: ReadonlyMap<string, number>,
  now: number,
): { stopped: string[]; missing: ReadonlyMap<string, number> } {
  const missing = new Map(
    screens.filter((id) => !running.has(id)).map((id) => [id, missingSince.get(id) ?? now] as const),
  );
  const stopped = [...missing].filter(([, since]) => now - since >= SCREEN_GONE_MS).map(([id]) => id);
  for (const id of stopped) missing.delete(id);
  return { stopped, missing };
}
