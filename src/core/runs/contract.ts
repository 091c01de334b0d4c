import type { Outcome } from '../../shared/outcome.ts';

export interface AndroidAppState {
  /** Whether the device itself can be asked. */
  connected: boolean;
  /** The app's process; digits only. */
  pid: string | null;
}

export interface AndroidAppStart {
  pid: string;
  /** By the device's clock, as its log writes it: without the year. */
  at: string;
}

/** The device steps of a run. Gradle, xcodebuild and logcat run as tasks. */
export interface RunCore {
  runBegin(): void; // sync; before every other call of a run
  runCancel(): void; // sync; pending calls settle at once, and later ones do until the next runBegin

  androidWaitForDevice(
    adb: string,
    serial: string | undefined,
    avdName: string | undefined,
    console: string,
  ): Promise<Outcome<{ serial: string }>>;
  androidDeviceProfile(adb: string, serial: string): Promise<{ abis: string[] }>; // rejects when the device does not say
  androidBuildArguments(variantName: string, modulePath?: string): string[]; // sync; [0] = the Gradle task, "assemblePaidRelease"
  androidInstallArguments(variantName: string, modulePath?: string): string[]; // sync; [0] = "installPaidRelease"
  androidApkOutput(
    moduleDirectory: string, // absolute
    variantName: string,
    abis: string[], // [] = no device shaped the build
  ): Promise<{ apk: string; applicationId: string } | null>;
  androidLaunchApp(adb: string, serial: string, applicationId: string): Promise<Outcome<{ component: string }>>;
  androidAppPid(adb: string, serial: string, applicationId: string): Promise<string | null>; // digits only
  androidAppState(adb: string, serial: string, applicationId: string): Promise<AndroidAppState>;
  androidAppStarts(adb: string, serial: string, applicationId: string): Promise<AndroidAppStart[]>; // the oldest first

  applePrepareSimulator(udid: string, openWindow: boolean): Promise<Outcome>; // once it is booted
  appleProductInfo(
    xcodebuildArguments: string[],
    projectRoot: string,
  ): Promise<{ appPath: string; bundleId: string } | null>;
  appleInstallApp(udid: string, appPath: string, simulator: boolean): Promise<Outcome>; // false: a cabled phone
  appleLaunchApp(udid: string, bundleId: string, simulator: boolean): Promise<Outcome>;
}
