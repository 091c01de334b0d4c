import { join, resolve } from 'node:path';
import type { NativeCore } from '../../core/core.ts';
import type { BuildVariant, RunTarget } from '../../shared/workspace.ts';
import { sdkEnv } from '../devices/devices.ts';
import { GRADLE_WRAPPER, missingWrapper } from '../workspace/gradle-wrapper.ts';
import type { RunPlan } from '../workspace/workspace-service.ts';
import type { LoggedApp } from './app-log-follower.ts';
import { type Run, RunFailure } from './run.ts';

const LOOKS = 4;

const gradleName = (variant: BuildVariant) => variant.metadata?.variantName ?? variant.name;

function adbOf({ installation }: RunPlan): string {
  const adb = installation.tools['adb'];
  if (!adb) throw new RunFailure('adb is not available.');
  return adb;
}

/** Builds and installs the app, starts it and follows its log until somebody stops that. */
export async function runAndroid(run: Run): Promise<void> {
  const { plan, native } = run;
  const { variant, project } = plan;
  if (!variant) throw new RunFailure('No build variant is selected, so Tarvik does not know what to install.');
  if (!variant.runnable) {
    throw new RunFailure(`${variant.name} belongs to a library module, which has no app to launch.`);
  }
  const adb = adbOf(plan);
  const serial = await readyDevice(run, adb);
  run.checkCancelled();
  const { abis } = await native.androidDeviceProfile(adb, serial);
  const { task, built } = await gradle(run, variant, serial, 'install');
  const output = await outputOf(native, plan, built, abis);
  if (!output) throw new RunFailure(`${task} finished, but Tarvik could not find the APK it produced.`);

  const { applicationId } = output;
  const app = loggedApp(run.target, { adb, serial }, applicationId, project.rootPath);
  // A build takes its time: where it was, another emulator may be.
  const [{ metadata }] = await Promise.all([deviceNow(run), run.installed(app)]);
  if (metadata?.serial !== serial) throw new RunFailure(`${run.target.name} went away before the app was started.`);
  run.report({ phase: 'launching', app: applicationId });
  run.step(`Launching ${applicationId}`);
  const launched = await native.androidLaunchApp(adb, serial, applicationId);
  if (!launched.ok) throw new RunFailure(launched.error || 'The app could not be launched.');
  run.log(`${launched.component || applicationId} started on ${serial}.\n`);
  run.report({ phase: 'running', app: applicationId });
  const firstPid = await native.androidAppPid(adb, serial, applicationId);
  await run.followLog(app, firstPid);
}

export function loggedApp(
  { name, metadata }: RunTarget,
  { adb, serial }: { adb: string; serial: string },
  applicationId: string,
  cwd: string,
): LoggedApp {
  const { avdName } = metadata ?? {};
  return { adb, serial, device: name, applicationId, cwd, ...(avdName !== undefined && { avdName }) };
}

/** Builds, and nothing after it. A device that is up shapes the build as it would for a run, which then has less to do. */
export async function buildAndroid(run: Run): Promise<void> {
  const { plan, native } = run;
  const { variant, installation } = plan;
  const target = plan.target && (await run.environment.lookAgain(plan.target));
  if (!variant) throw new RunFailure('No build variant is selected, so Tarvik does not know what to build.');
  const isUp = target?.providerId === 'android' && target.state === 'online';
  const serial = isUp ? target.metadata?.serial : undefined;
  const adb = installation.tools['adb'];
  const { abis } = serial && adb ? await native.androidDeviceProfile(adb, serial) : { abis: [] };
  run.checkCancelled();
  const { built } = await gradle(run, variant, serial, 'assemble');
  const output = variant.runnable ? await outputOf(native, plan, built, abis) : null;
  if (output) run.log(`Built ${output.apk}\n`);
}

/** Where the chosen device is. On a busy machine adb may not answer, which says nothing of the device: it is asked again. */
async function deviceNow(run: Run): Promise<RunTarget> {
  let target = await run.environment.lookAgain(run.target);
  for (let tries = 1; target.state === 'unknown' && tries < LOOKS; tries += 1) {
    run.checkCancelled();
    target = await run.environment.lookAgain(run.target);
  }
  return target;
}

/** The serial of the chosen device, once it can be installed onto. */
async function readyDevice(run: Run, adb: string): Promise<string> {
  const target = await deviceNow(run);
  const { name, kind, state, metadata } = target;
  if (kind === 'device' && state !== 'online') {
    throw new RunFailure(
      state === 'offline'
        ? `${name} is not available. ${metadata?.refusal ?? 'Unlock it, and accept the USB debugging prompt if it appears'}.`
        : `${name} is not ready to install onto.`,
    );
  }
  run.checkCancelled();
  if (state === 'offline') {
    run.report({ phase: 'booting' });
    run.step(`Starting ${name}`);
    const booted = await run.environment.bootTarget(target);
    if (!booted.ok) throw new RunFailure(booted.error || 'The device could not be started.');
  }
  run.step(`Waiting for ${name}`);
  const { serial, avdName } = metadata ?? {};
  const ready = await run.native.androidWaitForDevice(adb, serial, avdName, run.plan.session);
  if (!ready.ok || !ready.serial) {
    throw new RunFailure((!ready.ok && ready.error) || 'The device never became ready.');
  }
  run.log(`${ready.serial} is ready.\n`);
  return ready.serial;
}

/**
 * Answers the name of Gradle's task, and the variant that it has built: a plugin may have given the only flavour that
 * there is to one that has none by its script.
 */
async function gradle(
  run: Run,
  variant: BuildVariant,
  serial: string | undefined,
  mode: 'install' | 'assemble',
): Promise<{ task: string; built: BuildVariant }> {
  const { native, plan } = run;
  const name = gradleName(variant);
  const module = variant.metadata?.modulePath;
  const args =
    mode === 'install' ? native.androidInstallArguments(name, module) : native.androidBuildArguments(name, module);
  const task = args[0] ?? `${mode}${name}`;
  run.report({ phase: 'building' });
  run.step(`${mode === 'install' ? 'Installing' : 'Building'} ${name}`);
  const { rootPath } = plan.project;
  const missing = missingWrapper(rootPath);
  if (missing) throw new RunFailure(missing);
  const { code, output = '' } = await run.streamProcess(resolve(rootPath, GRADLE_WRAPPER), args, {
    cwd: rootPath,
    env: { ...sdkEnv(plan.installation), ...(serial && { ANDROID_SERIAL: serial }) },
    matchers: ['tarvik.gradle'],
    collect: true,
  });
  run.checkCancelled();
  if (code === 0) return { task, built: variant };
  const [only, ...others] = run.environment.readGradleAnswer(rootPath, output);
  if (only === undefined) throw new RunFailure(`${task} failed with exit code ${code ?? 'unknown'}.`);
  if (others.length > 0) {
    const either = new Intl.ListFormat('en', { type: 'disjunction' }).format([only, ...others]);
    throw new RunFailure(`${name} is built as ${either}. Choose one of them, and run again.`);
  }
  return gradle(run, { ...variant, name: only, metadata: { ...variant.metadata, variantName: only } }, serial, mode);
}

function outputOf(native: NativeCore, { project }: RunPlan, variant: BuildVariant, abis: string[]) {
  const module = join(project.rootPath, variant.metadata?.moduleDirectory ?? '');
  return native.androidApkOutput(module, gradleName(variant), [...abis]);
}

/** The app that a variant is on a device: as its last build named it, else as its script does. */
export async function applicationIdOf(
  native: NativeCore,
  plan: RunPlan,
  variant: BuildVariant,
  device: { adb: string; serial: string },
): Promise<string | null> {
  const profile = await native.androidDeviceProfile(device.adb, device.serial).catch(() => ({ abis: [] }));
  const output = await outputOf(native, plan, variant, profile.abis).catch(() => null);
  return output?.applicationId ?? variant.metadata?.applicationId ?? null;
}
