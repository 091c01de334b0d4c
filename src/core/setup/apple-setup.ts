/** Whether this machine's Xcode can build and run an Apple project, and what it lacks. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppleIssue, ApplePlatform, AppleSetupReport, NewSimulator } from '../../shared/setup.ts';
import { isAppleContainer } from '../workspace/apple-variants.ts';
import { readProjectFile } from '../workspace/project-files.ts';
import { runTool } from '../workspace/tool.ts';

const LIMIT = 20_000;

/** By the name that a project's settings have for it, and the setting with the oldest system it runs on. */
const PLATFORMS: [ApplePlatform, string, string][] = [
  ['iOS', 'iphoneos', 'IPHONEOS_DEPLOYMENT_TARGET'],
  ['tvOS', 'appletvos', 'TVOS_DEPLOYMENT_TARGET'],
  ['watchOS', 'watchos', 'WATCHOS_DEPLOYMENT_TARGET'],
  ['visionOS', 'xros', 'XROS_DEPLOYMENT_TARGET'],
];

export async function appleSetup(root: string, system: string = process.platform): Promise<AppleSetupReport> {
  const project = await projectIn(root);
  const nothing = { developerDir: null, platform: null, deploymentTarget: null, runtimes: [], issues: [] };
  if (project === null) return { root: null, container: '', ...nothing };
  const target = await targetOf(project.root, project.container);
  const report: AppleSetupReport = { ...nothing, ...project, ...target, issues: [] };
  if (system !== 'darwin') {
    report.issues.push({ code: 'no_xcode', message: 'Xcode runs on macOS only.' });
    return report;
  }
  const selected = await runTool('xcode-select', ['-p'], LIMIT);
  report.developerDir = selected.stdout.trim() || null;
  const trouble = await xcodeTrouble(report.developerDir);
  if (trouble) report.issues.push(trouble);
  else if (report.platform) await lookAtSimulators(report, report.platform);
  return report;
}

async function projectIn(root: string): Promise<{ root: string; container: string } | null> {
  for (const folder of [root, join(root, 'ios')]) {
    const names = (await readdir(folder).catch(() => [])).sort();
    const containers = names.filter(isAppleContainer);
    const container = containers.find((name) => name.endsWith('.xcworkspace')) ?? containers[0];
    if (container) return { root: folder, container };
    if (names.includes('Package.swift')) return { root: folder, container: 'Package.swift' };
  }
  return null;
}

async function targetOf(
  root: string,
  container: string,
): Promise<Pick<AppleSetupReport, 'platform' | 'deploymentTarget'>> {
  const nothing = { platform: null, deploymentTarget: null };
  if (container === 'Package.swift') return nothing;
  // A workspace only names its projects.
  const project = container.endsWith('.xcodeproj')
    ? container
    : (await readdir(root)).find((name) => name.endsWith('.xcodeproj'));
  const settings = project && (await readProjectFile(join(root, project, 'project.pbxproj')));
  if (!settings) return nothing;
  const sdk = /\bSDKROOT = "?(\w+)/.exec(settings)?.[1];
  const found = PLATFORMS.find(([, name, oldest]) => (sdk ? sdk === name : settings.includes(`${oldest} = `)));
  if (!found) return nothing;
  const deploymentTarget = new RegExp(`\\b${found[2]} = "?([\\d.]+)`).exec(settings)?.[1] ?? null;
  return { platform: found[0], deploymentTarget };
}

async function xcodeTrouble(developerDir: string | null): Promise<AppleIssue | null> {
  if (developerDir === null) return { code: 'no_xcode', message: 'Xcode is not installed.' };
  if (developerDir.includes('CommandLineTools')) {
    const command = 'sudo xcode-select -s /Applications/Xcode.app';
    return { code: 'xcode_select', message: 'Only the command line tools are selected, not Xcode.', command };
  }
  const version = await runTool('xcodebuild', ['-version'], LIMIT);
  if (version.ok) return null;
  if (/licen[cs]e/i.test(version.error)) {
    return {
      code: 'licence',
      message: 'The Xcode licence was not accepted yet.',
      command: 'sudo xcodebuild -license accept',
    };
  }
  return { code: 'no_xcode', message: `Xcode does not start: ${version.error.replace(/\.?$/, '.')}` };
}

type Runtime = {
  identifier: string;
  name: string;
  platform?: string;
  isAvailable?: boolean;
  supportedDeviceTypes?: { name: string; identifier: string }[];
};

async function lookAtSimulators(report: AppleSetupReport, platform: ApplePlatform): Promise<void> {
  const list = async <Found>(what: string) => {
    const { stdout } = await runTool('xcrun', ['simctl', 'list', what, '--json'], LIMIT);
    try {
      return (JSON.parse(stdout) as Record<string, Found>)[what];
    } catch {
      return undefined;
    }
  };
  const [runtimes = [], devices = {}] = await Promise.all([
    list<Runtime[]>('runtimes'),
    list<Record<string, { isAvailable?: boolean }[]>>('devices'),
  ]);
  const fitting = runtimes.filter(({ name, isAvailable }) => isAvailable !== false && name.startsWith(`${platform} `));
  report.runtimes = fitting.map(({ name }) => name);
  if (fitting.length === 0) {
    const message = `There is no Simulator runtime for ${platform}.`;
    report.issues.push({ code: 'runtime', message, download: platform });
  }
  const ids = new Set(fitting.map(({ identifier }) => identifier));
  const hasSimulator = Object.entries(devices).some(
    ([runtime, list]) => ids.has(runtime) && list.some(({ isAvailable }) => isAvailable !== false),
  );
  if (hasSimulator) return;
  const simulator = simulatorFor(fitting);
  report.issues.push({ code: 'no_simulator', message: `There is no ${platform} simulator.`, simulator });
}

/** Of the newest runtime's devices the last one listed: the newest phone, where there are phones. */
function simulatorFor(runtimes: Runtime[]): NewSimulator | null {
  const runtime = runtimes.at(-1);
  const types = runtime?.supportedDeviceTypes ?? [];
  const type = types.findLast(({ name }) => name.startsWith('iPhone')) ?? types.at(-1);
  return runtime && type ? { name: type.name, deviceType: type.identifier, runtime: runtime.identifier } : null;
}
