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
