/** What can be mended for a project without the developer's hands, and what of it is worth asking for. */
import type { DeviceInfo } from '../../shared/devices.ts';
import type {
  AndroidIssue,
  AndroidSetupReport,
  AppleIssue,
  ApplePlatform,
  AppleSetupReport,
  FlutterSetupReport,
} from '../../shared/setup.ts';

const USUAL_EMULATOR = 'medium_phone';
const PACKAGE = /^[a-z][a-z0-9-]*(\/[A-Za-z0-9][A-Za-z0-9._-]*)*$/;

export type SetupReports = {
  android: AndroidSetupReport;
  apple: AppleSetupReport;
  flutter: FlutterSetupReport;
  devices: readonly Pick<DeviceInfo, 'providerId' | 'physical'>[];
  /** The command-line tool that installs packages and makes emulators; null when it is missing. */
  androidTool: { profiles: string[] } | null;
};

/** An issue that only the list of devices tells. */
export type CountedAndroidIssue = Omit<AndroidIssue, 'code'> & { code: AndroidIssue['code'] | 'no_device' };

export type SetupPlan = {
  packages: string[];
  installTo: string;
  sdkDir: { gradleRoot: string; sdk: string } | null;
  emulator: string | null;
  runtimes: ApplePlatform[];
  simulator: ApplePlatform | null;
};

export const applicable = ({ android, apple, flutter }: SetupReports) => ({
  android: android.gradleRoot !== null,
  apple: apple.root !== null,
  flutter: flutter.flutterApp,
});

/** Whoever has a phone at hand needs no emulator, and a Flutter app runs on either kind. */
export function relevantIssues({ android, flutter, devices }: SetupReports): CountedAndroidIssue[] {
  if (android.gradleRoot === null) return [];
  const hasPhone = devices.some(({ providerId, physical }) => providerId === 'android' && physical);
  const issues: CountedAndroidIssue[] = android.issues.filter(({ code }) => code !== 'no_emulator' || !hasPhone);
  const canRun = devices.some(
    ({ providerId }) => providerId === 'android' || (flutter.flutterApp && providerId === 'apple'),
  );
  const message = 'There is no Android emulator, and no Android phone is connected.';
  return canRun ? issues : [...issues, { code: 'no_device', message, packages: [] }];
}

export function appleIssues({ apple, flutter, devices }: SetupReports): AppleIssue[] {
  const hasDevice = devices.some(
    ({ providerId, physical }) =>
      (providerId === 'apple' && physical) || (flutter.flutterApp && providerId === 'android'),
  );
  return apple.root === null ? [] : apple.issues.filter(({ code }) => code !== 'no_simulator' || !hasDevice);
}

export function planFixes(reports: SetupReports): SetupPlan {
  return { ...androidPlan(reports), ...applePlan(reports) };
}

function androidPlan(reports: SetupReports): Pick<SetupPlan, 'packages' | 'installTo' | 'sdkDir' | 'emulator'> {
  const { android, androidTool } = reports;
  const issues = relevantIssues(reports);
  const wanted = issues.flatMap((issue) => issue.packages).filter((name) => PACKAGE.test(name));
  const packages = androidTool ? [...new Set(wanted)] : [];
  const sdk = issues.find((issue) => issue.sdkDir)?.sdkDir;
  const isThere = android.sdk !== null || packages.length > 0;
  const profiles = androidTool?.profiles ?? [];
  const profile = profiles.includes(USUAL_EMULATOR) ? USUAL_EMULATOR : (profiles[0] ?? null);
  return {
    packages,
    installTo: android.installTo,
    sdkDir: sdk && isThere ? { gradleRoot: android.gradleRoot!, sdk } : null,
    emulator: issues.some(({ code }) => code === 'no_device') ? profile : null,
  };
}

function applePlan(reports: SetupReports): Pick<SetupPlan, 'runtimes' | 'simulator'> {
  const issues = appleIssues(reports);
  // These need the developer first.
  if (issues.some(({ code, command }) => command || code === 'no_xcode')) return { runtimes: [], simulator: null };
  const runtimes = [...new Set(issues.flatMap(({ download }) => download ?? []))];
  const isWanted = runtimes.length > 0 || issues.some(({ code, simulator }) => code === 'no_simulator' && simulator);
  return { runtimes, simulator: isWanted ? (reports.apple.platform ?? runtimes[0] ?? null) : null };
}

export const planIsEmpty = ({ packages, sdkDir, emulator, runtimes, simulator }: SetupPlan): boolean =>
  packages.length + runtimes.length === 0 && !sdkDir && !emulator && !simulator;
