/** What is there and what is missing, for agents; and what would be done about it, for the developer. */
import type { AppleIssue } from '../../shared/setup.ts';
import {
  appleIssues,
  applicable,
  type CountedAndroidIssue,
  planFixes,
  planIsEmpty,
  relevantIssues,
  type SetupPlan,
  type SetupReports,
} from './setup-plan.ts';

const LABELS: Record<string, (version: string) => string> = {
  platforms: (version) => `Android SDK Platform ${version.replace(/^android-/, '')}`,
  'build-tools': (version) => `Android SDK Build-Tools ${version}`,
  ndk: (version) => `NDK ${version}`,
  'platform-tools': () => 'Android SDK Platform-Tools',
  emulator: () => 'Android Emulator',
};

function packageLabel(name: string): string {
  const [kind, version = ''] = name.split('/') as [string, string?];
  return Object.hasOwn(LABELS, kind) ? LABELS[kind]!(version).trim() : name;
}

export function profileName(id: string): string {
  const words = id.replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** A project may name the folder, and nothing in that name shall look like a line of the plan. */
const inLine = (path: string) => path.replace(/[\r\n]/g, '↵');

/** The whole plan, as the developer agrees to it: gigabytes and licences. */
export function planText({ packages, installTo, sdkDir, emulator, runtimes, simulator }: SetupPlan): string {
  const lines: string[] = [];
  if (packages.length > 0)
    lines.push(`Install into ${inLine(installTo)}:`, ...packages.map((name) => `  ${packageLabel(name)}`));
  if (sdkDir) lines.push(`Set sdk.dir in local.properties to ${inLine(sdkDir.sdk)}.`);
  if (emulator) lines.push(`Make an emulator: ${profileName(emulator)}.`);
  if (runtimes.length > 0) {
    lines.push('Download from Apple:', ...runtimes.map((platform) => `  ${platform} Simulator runtime (several GB)`));
  }
  if (simulator) lines.push(`Make a simulator for ${simulator} if there is none.`);
  const terms: string[] = [];
  if (packages.length > 0 || emulator) terms.push('Downloads from Google are under the Android SDK License.');
  if (runtimes.length > 0) terms.push('Downloads from Apple are under the Xcode and Apple SDKs Agreement.');
  return [...lines, ...(terms.length > 0 ? ['', ...terms] : [])].join('\n');
}

function androidNote({ code, packages }: CountedAndroidIssue, plan: SetupPlan): string {
  if (code === 'licenses') return 'The developer has to do this.';
  if (code === 'sdk_dir') {
    return plan.sdkDir ? 'fix_setup fixes this.' : 'fix_setup cannot fix this until the SDK is installed.';
  }
  if (code === 'no_device') {
    const otherwise = 'Connect a phone, or install the android command line tool so fix_setup can make an emulator.';
    return plan.emulator ? 'fix_setup makes an emulator.' : otherwise;
  }
  const isPlanned = packages.length > 0 && packages.every((name) => plan.packages.includes(name));
  return isPlanned
    ? `fix_setup installs ${packages.join(', ')}.`
    : 'fix_setup needs the android command line tool to install this.';
}

function appleNote({ code, command, download, simulator }: AppleIssue, plan: SetupPlan): string {
  if (command) return `The developer has to run: ${command}`;
  if (code === 'no_xcode') return 'The developer has to install it.';
  if (download) {
    return plan.runtimes.includes(download)
      ? `fix_setup downloads it with xcodebuild -downloadPlatform ${download}.`
      : 'fix_setup can download it once the developer has done the above.';
  }
  if (code !== 'no_simulator') return '';
  return plan.simulator && simulator
    ? `fix_setup makes one (${simulator.name}).`
    : 'fix_setup can make one once the developer has done the above.';
}

const SOURCES = {
  'local.properties': ', from local.properties',
  environment: ', from ANDROID_HOME',
  found: ', found by Tarvik',
};

function androidLines({ android }: SetupReports): string[] {
  const { gradleRoot, sdk, sdkSource = 'found', compileSdks, unreadCompileSdks } = android;
  const lines = [`Android project: ${gradleRoot}.`];
  lines.push(sdk === null ? 'Android SDK: none found.' : `Android SDK: ${sdk}${SOURCES[sdkSource]}.`);
  if (compileSdks.length > 0) lines.push(`Compiles against API ${compileSdks.join(', ')}.`);
  if (unreadCompileSdks > 0) {
    const unread = 'compileSdk value(s) come from somewhere Tarvik cannot read, so they are not checked.';
    lines.push(`${unreadCompileSdks} ${unread}`);
  }
  return lines;
}

function appleLines({ apple }: SetupReports): string[] {
  const { root, container, developerDir, platform, deploymentTarget, runtimes } = apple;
  const lines = [`Apple project: ${root}/${container}.`, `Xcode: ${developerDir ?? 'none selected'}.`];
  if (platform) {
    const from = deploymentTarget ? `, from ${platform} ${deploymentTarget}` : '';
    const known = runtimes.length > 0 ? ` Simulator runtimes: ${runtimes.join(', ')}.` : '';
    lines.push(`Runs on ${platform}${from}.${known}`);
  } else if (developerDir) lines.push('Runs on the Mac, so it needs no simulator.');
  return lines;
}

function flutterLines({ flutter: { flutter, version } }: SetupReports): string[] {
  if (flutter === null) return ['Flutter app. Flutter: none found.'];
  return [`Flutter app. Flutter${version ? ` ${version}` : ''}: ${flutter}.`];
}

const NO_PROJECT =
  'check_setup found no project it knows here. It knows Android (a Gradle settings script), Apple (an Xcode project or workspace, or Package.swift) and Flutter (pubspec.yaml), in this folder or in its android or ios folder.';

export function setupText(reports: SetupReports): string {
  const applies = applicable(reports);
  const blocks = [
    applies.flutter ? flutterLines(reports) : [],
    applies.android ? androidLines(reports) : [],
    applies.apple ? appleLines(reports) : [],
  ].filter((lines) => lines.length > 0);
  if (blocks.length === 0) return NO_PROJECT;
  const plan = planFixes(reports);
  const items = [
    ...(applies.flutter ? reports.flutter.issues : []).map(
      ({ message }) => `- ${message} The developer has to do this.`,
    ),
    ...relevantIssues(reports).map((issue) => `- ${issue.message} ${androidNote(issue, plan)}`),
    ...appleIssues(reports).map((issue) => `- ${issue.message} ${appleNote(issue, plan)}`.trimEnd()),
  ];
  const found = blocks.map((lines) => lines.join('\n')).join('\n\n');
  if (items.length === 0) return `${found}\n\nNothing is missing. Call run_app to build and run it.`;
  const next = planIsEmpty(plan)
    ? 'fix_setup has nothing it can fix here.'
    : 'Call fix_setup to fix these. Tarvik asks the developer first.';
  return `${found}\n\nMissing:\n${items.join('\n')}\n\n${next}`;
}
