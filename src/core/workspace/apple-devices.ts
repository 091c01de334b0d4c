import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import type { RunTarget } from '../../shared/workspace.ts';
import { findProgram } from './programs.ts';
import { inPrivateFolder } from '../files/private-folder.ts';
import { runTool } from './tool.ts';

const LIST_LIMIT = 5_000;
const BOOT_LIMIT = 120_000;

type Simulator = { udid: string; name: string; state: string };
type Hardware = {
  hardwareProperties?: { udid?: string; platform?: string };
  deviceProperties?: { name?: string; osVersionNumber?: string };
  connectionProperties?: { tunnelState?: string };
};

const STATES: Record<string, RunTarget['state']> = { Booted: 'online', Booting: 'booting', Shutdown: 'offline' };

/** Simulators, the running ones alone when asked, and real devices. */
export async function appleDevices(onlyRunning: boolean): Promise<RunTarget[]> {
  const xcrun = await findProgram('xcrun');
  if (!xcrun) return [];
  const [simulators, hardware] = await Promise.all([listSimulators(xcrun), listHardware(xcrun)]);
  return [...hardware, ...simulators].filter((target) => !onlyRunning || target.state !== 'offline');
}

async function listSimulators(xcrun: string): Promise<RunTarget[]> {
  const { stdout } = await runTool(xcrun, ['simctl', 'list', 'devices', 'available', '--json'], LIST_LIMIT);
  const { devices = {} } = parse<{ devices?: Record<string, Simulator[]> }>(stdout);
  return Object.entries(devices).flatMap(([runtime, list]) => {
    const [platform = '', ...version] = runtime.split('SimRuntime.').at(-1)!.split('-');
    return list.map(({ udid, name, state }) => ({
      providerId: 'apple' as const,
      id: udid,
      kind: 'simulator' as const,
      state: STATES[state] ?? 'unknown',
      name,
      description: `${platform} ${version.join('.')}`,
      metadata: { udid, platform },
    }));
  });
}

async function listHardware(xcrun: string): Promise<RunTarget[]> {
  return inPrivateFolder(async (folder) => {
    const file = join(folder, 'devices.json');
    await runTool(xcrun, ['devicectl', 'list', 'devices', '--json-output', file], LIST_LIMIT);
    const { result } = parse<{ result?: { devices?: Hardware[] } }>(await readFile(file, 'utf8').catch(() => ''));
    return (result?.devices ?? []).flatMap((device): RunTarget[] => {
      const { udid, platform = 'iOS' } = device.hardwareProperties ?? {};
      if (!udid) return [];
      return [
        {
          providerId: 'apple',
          id: udid,
          kind: 'device',
          state: device.connectionProperties?.tunnelState === 'unavailable' ? 'offline' : 'online',
          name: device.deviceProperties?.name ?? udid,
          description: `${platform} ${device.deviceProperties?.osVersionNumber ?? ''}`.trim(),
          metadata: { udid, platform },
        },
      ];
    });
  });
}

export async function bootSimulator(udid: string, shown: boolean, signal?: AbortSignal): Promise<Outcome> {
  const booted = await simctl('boot', udid, signal);
  // One that runs already is what was asked for.
  if (!booted.ok && !/current state: Booted/.test(booted.error)) return booted;
  if (shown) await runTool('open', ['-a', 'Simulator', '--args', '-CurrentDeviceUDID', udid], LIST_LIMIT);
  return { ok: true };
}

export function shutdownSimulator(udid: string): Promise<Outcome> {
  return simctl('shutdown', udid);
}

async function simctl(verb: string, udid: string, signal?: AbortSignal): Promise<Outcome> {
  const xcrun = await findProgram('xcrun');
  if (!xcrun) return { ok: false, error: 'Xcode is not installed.' };
  const { ok, error } = await runTool(xcrun, ['simctl', verb, udid], BOOT_LIMIT, { signal });
  return ok ? { ok } : { ok, error };
}

/** What a tool did not finish is nothing. */
function parse<T extends object>(text: string): Partial<T> {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}
