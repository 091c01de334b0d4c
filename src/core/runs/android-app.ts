import { setTimeout as sleep } from 'node:timers/promises';
import type { Outcome } from '../../shared/outcome.ts';
import type { AndroidDevices } from '../workspace/android-devices.ts';
import { runTool, STOPPED, type ToolResult } from '../workspace/tool.ts';
import type { AndroidAppStart, AndroidAppState } from './contract.ts';

const CALL_LIMIT = 10_000;
/** The past of an app is not worth a longer wait. */
const PAST_LIMIT = 3_000;
const ASK_AGAIN_MS = 500;
const LONG_MS = 10_000;
const BOOT_LIMIT = 5 * 60_000;

const onDevice = (adb: string, serial: string, args: string[], signal?: AbortSignal) =>
  runTool(adb, ['-s', serial, 'shell', ...args], CALL_LIMIT, { signal });

interface Awaited {
  adb: string;
  devices: AndroidDevices;
  serial: string | undefined;
  /** An emulator's name, by which it is found. */
  avdName: string | undefined;
  say(text: string): void;
  signal: AbortSignal;
}

/** Not the device's fault, nor anything that waiting alone mends. */
const ADB_TROUBLE = /\bdaemon\b|did not answer|could not be started/;

/** Waits until the device is there and has booted. One that is ready costs a single question. */
export async function waitForDevice(awaited: Awaited): Promise<Outcome<{ serial: string }>> {
  const { avdName, say, signal } = awaited;
  const name = avdName ?? awaited.serial ?? 'The device';
  const start = performance.now();
  let told = false;
  while (!signal.aborted) {
    const found = await look(awaited);
    if (signal.aborted) break;
    if (typeof found === 'object') return found;
    const waited = performance.now() - start;
    if (waited > BOOT_LIMIT) return { ok: false, error: `${name} did not finish booting.` };
    const isBooting = !ADB_TROUBLE.test(found);
    if (!told && (!isBooting || waited > LONG_MS)) {
      say(isBooting ? 'It is still starting. A first start can take minutes.\n' : `${found}\n`);
      told = true;
    }
    await sleep(ASK_AGAIN_MS, null, { signal }).catch(() => {});
  }
  return { ok: false, error: STOPPED };
}

/** A text: not yet, and what adb says about it. */
async function look({ adb, devices, serial, avdName, signal }: Awaited): Promise<Outcome<{ serial: string }> | string> {
  if (avdName) {
    // Where it was listed another emulator may be by now.
    const found = await devices.serialOf(adb, avdName);
    return found ? { ok: true, serial: found } : (await runTool(adb, ['devices'], CALL_LIMIT, { signal })).error;
  }
  if (!serial) return '';
  const { ok, stdout, error } = await onDevice(adb, serial, ['getprop', 'sys.boot_completed'], signal);
  if (stdout.trim() === '1') return { ok: true, serial };
  if (ok || !/not found/.test(error)) return error;
  return { ok: false, error: `${serial} is no longer connected. Plug it in and unlock it.` };
}

/** The processor architectures that a device runs, the best first. */
export async function deviceAbis(adb: string, serial: string, signal?: AbortSignal): Promise<string[]> {
  const { ok, stdout, error } = await onDevice(adb, serial, ['getprop', 'ro.product.cpu.abilist'], signal);
  if (!ok) throw new Error(error);
  return stdout.trim().split(',').filter(Boolean);
}

/** The device's shell reads every argument again: what is no name never gets there. */
const isApplicationId = (text: string) => /^[A-Za-z][\w.]*$/.test(text);

export async function launchApp(
  adb: string,
  serial: string,
  applicationId: string,
  signal: AbortSignal,
): Promise<Outcome<{ component: string }>> {
  if (!isApplicationId(applicationId)) return { ok: false, error: `"${applicationId}" is no application id.` };
  const ask = (query: string) => {
    const launchers = ['cmd', 'package', query, '--brief', '-c', 'android.intent.category.LAUNCHER', applicationId];
    return onDevice(adb, serial, launchers, signal);
  };
  const ownIn = ({ stdout }: ToolResult) => stdout.split(/\s+/).find((word) => word.startsWith(`${applicationId}/`));
  const resolved = await ask('resolve-activity');
  if (!resolved.ok) return { ok: false, error: resolved.error };
  // Of an app with several, such as a leak finder's beside its own, the system would ask which: the first is meant.
  const component = ownIn(resolved) ?? ownIn(await ask('query-activities')) ?? '';
  if (!/^[\w.]+\/[\w.$]+$/.test(component)) {
    return { ok: false, error: `${applicationId} has no activity that a launcher could open.` };
  }
  const started = await onDevice(adb, serial, ['am', 'start', '-n', component.replaceAll('$', '\\$')], signal);
  // It ends well also when it could not start anything.
  const complaint = /^Error.*$/m.exec(`${started.stdout}\n${started.error}`)?.[0];
  if (started.ok && !complaint) return { ok: true, component };
  return { ok: false, error: started.error === STOPPED ? STOPPED : (complaint ?? started.error) };
}

/** What adb says of a device that it cannot reach, in its old words and its new ones. */
const UNREACHABLE = /\bdevice\b.*\b(?:not found|offline|unauthorized|authorizing)\b|\bno devices\b/;

export async function appState(
  adb: string,
  serial: string,
  applicationId: string,
  signal?: AbortSignal,
): Promise<AndroidAppState> {
  if (!isApplicationId(applicationId)) return { connected: true, pid: null };
  const { ok, stdout, error } = await onDevice(adb, serial, ['pidof', '-s', applicationId], signal);
  return {
    connected: !UNREACHABLE.test(error) && !ADB_TROUBLE.test(error),
    pid: (ok && /^\d+$/.exec(stdout.trim())?.[0]) || null,
  };
}

/** Time, process id and name of a process that the system has started. */
const START = /^(\d\d-\d\d \d\d:\d\d:\d\d\.\d+).*\bam_proc_start\s*: \[\d+,(\d+),\d+,([^,\]]+)/gm;

/** The starts of an app that its device remembers: one that died at once is known by nothing else. */
export async function appStarts(
  adb: string,
  serial: string,
  applicationId: string,
  signal?: AbortSignal,
): Promise<AndroidAppStart[]> {
  const log = ['-s', serial, 'logcat', '-d', '-b', 'events', '-s', 'am_proc_start'];
  const { ok, stdout } = await runTool(adb, log, PAST_LIMIT, { signal });
  // Of a list that was cut off the newest are missing, and what is last in it would be taken for new.
  if (!ok) return [];
  return [...stdout.matchAll(START)].flatMap(([, at, pid, name]) =>
    name === applicationId ? [{ pid: pid!, at: at! }] : [],
  );
}
