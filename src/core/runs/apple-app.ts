import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import { bootSimulator } from '../workspace/apple-devices.ts';
import { findProgram } from '../workspace/programs.ts';
import { runTool } from '../workspace/tool.ts';

const BOOT_LIMIT = 5 * 60_000;
const INSTALL_LIMIT = 5 * 60_000;
const LAUNCH_LIMIT = 60_000;
const SETTINGS_LIMIT = 60_000;

async function xcrun(args: string[], limit: number, signal: AbortSignal): Promise<Outcome> {
  const program = await findProgram('xcrun');
  if (!program) return { ok: false, error: 'Xcode is not installed.' };
  const { ok, error } = await runTool(program, args, limit, { signal });
  return ok ? { ok } : { ok, error };
}

export async function prepareSimulator(udid: string, openWindow: boolean, signal: AbortSignal): Promise<Outcome> {
  const booted = await bootSimulator(udid, openWindow, signal);
  return booted.ok ? xcrun(['simctl', 'bootstatus', udid], BOOT_LIMIT, signal) : booted;
}

/** The app that a build with these arguments makes; null when it makes none. */
export async function productInfo(
  args: string[],
  projectRoot: string,
  signal: AbortSignal,
): Promise<{ appPath: string; bundleId: string } | null> {
  const program = await findProgram('xcodebuild');
  if (!program) return null;
  const asked = [...args, '-showBuildSettings', '-json'];
  const { ok, stdout } = await runTool(program, asked, SETTINGS_LIMIT, { cwd: projectRoot, signal });
  const targets = ok ? readTargets(stdout) : [];
  const app = targets.find((settings) => settings['WRAPPER_EXTENSION'] === 'app');
  const folder = app?.['TARGET_BUILD_DIR'] ?? app?.['BUILT_PRODUCTS_DIR'];
  const name = app?.['FULL_PRODUCT_NAME'] ?? app?.['WRAPPER_NAME'];
  const bundleId = app?.['PRODUCT_BUNDLE_IDENTIFIER'];
  return folder && name && bundleId ? { appPath: join(folder, name), bundleId } : null;
}

function readTargets(text: string): Record<string, string>[] {
  try {
    // Notes about packages may stand before the answer.
    const targets: { buildSettings?: Record<string, string> }[] = JSON.parse(text.slice(text.search(/^\[/m)));
    return targets.map((target) => target.buildSettings ?? {});
  } catch {
    return [];
  }
}

export function installApp(udid: string, appPath: string, simulator: boolean, signal: AbortSignal): Promise<Outcome> {
  const args = simulator
    ? ['simctl', 'install', udid, appPath]
    : ['devicectl', 'device', 'install', 'app', '--device', udid, appPath];
  return xcrun(args, INSTALL_LIMIT, signal);
}

export function launchBundle(
  udid: string,
  bundleId: string,
  simulator: boolean,
  signal: AbortSignal,
): Promise<Outcome> {
  const args = simulator
    ? ['simctl', 'launch', udid, bundleId]
    : ['devicectl', 'device', 'process', 'launch', '--device', udid, bundleId];
  return xcrun(args, LAUNCH_LIMIT, signal);
}
