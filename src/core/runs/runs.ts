import { tasks } from '../tasks/tasks.ts';
import { AndroidDevices } from '../workspace/android-devices.ts';
import { appStarts, appState, deviceAbis, launchApp, waitForDevice } from './android-app.ts';
import { apkOutput } from './apk-output.ts';
import { installApp, launchBundle, prepareSimulator, productInfo } from './apple-app.ts';
import type { RunCore } from './contract.ts';

const devices = new AndroidDevices();
let run = new AbortController();

/** An app's log is followed without a run, also after one that was stopped: only what is pending then breaks off. */
const whilePending = () => (run.signal.aborted ? undefined : run.signal);

/** Without its module's path Gradle would run the task in every module that has one: other apps would come along. */
function gradleTask(verb: string, variant: string, modulePath?: string): string[] {
  const task = verb + variant.charAt(0).toUpperCase() + variant.slice(1);
  return [modulePath === undefined ? task : `${modulePath}:${task}`];
}

export const runs: RunCore = {
  runBegin() {
    run = new AbortController();
  },
  runCancel: () => run.abort(),

  androidWaitForDevice: (adb, serial, avdName, console) =>
    waitForDevice({ adb, devices, serial, avdName, say: (text) => tasks.taskLog(console, text), signal: run.signal }),
  androidDeviceProfile: async (adb, serial) => ({ abis: await deviceAbis(adb, serial, whilePending()) }),
  androidBuildArguments: (...variant) => gradleTask('assemble', ...variant),
  androidInstallArguments: (...variant) => gradleTask('install', ...variant),
  androidApkOutput: apkOutput,
  androidLaunchApp: (adb, serial, applicationId) => launchApp(adb, serial, applicationId, run.signal),
  androidAppPid: async (...app) => (await appState(...app, whilePending())).pid,
  androidAppState: (...app) => appState(...app, whilePending()),
  androidAppStarts: (...app) => appStarts(...app, whilePending()),

  applePrepareSimulator: (udid, openWindow) => prepareSimulator(udid, openWindow, run.signal),
  appleProductInfo: (args, root) => productInfo(args, root, run.signal),
  appleInstallApp: (udid, appPath, simulator) => installApp(udid, appPath, simulator, run.signal),
  appleLaunchApp: (udid, bundleId, simulator) => launchBundle(udid, bundleId, simulator, run.signal),
};
