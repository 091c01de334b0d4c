import { basename } from 'node:path';
import { simulatorUdid } from '../devices/devices.ts';
import { type Run, RunFailure } from './run.ts';

/** Builds the app for the chosen device, installs it there and starts it. Its log is not followed. */
export async function runApple(run: Run): Promise<void> {
  const { plan, native, target } = run;
  // What is missing is said before any device is touched.
  buildArguments(run, '');
  const udid = await readyDevice(run);
  run.checkCancelled();
  const args = buildArguments(run, `id=${udid}`);
  await xcodebuild(run, args);
  const product = await native.appleProductInfo(args, plan.project.rootPath);
  run.checkCancelled();
  if (!product) {
    const what = plan.variant?.scheme ?? plan.project.name;
    throw new RunFailure(`${what} built, but it produces no app bundle to install.`);
  }

  const { appPath, bundleId } = product;
  const isSimulator = target.kind !== 'device';
  run.report({ phase: 'installing', app: bundleId });
  run.step(`Installing ${basename(appPath)}`);
  const installed = await native.appleInstallApp(udid, appPath, isSimulator);
  if (!installed.ok) throw new RunFailure(installed.error || 'The app could not be installed.');
  run.checkCancelled();
  run.report({ phase: 'launching', app: bundleId });
  run.step(`Launching ${bundleId}`);
  const launched = await native.appleLaunchApp(udid, bundleId, isSimulator);
  if (!launched.ok) throw new RunFailure(launched.error || 'The app could not be launched.');
  run.log(`${bundleId} started on ${target.name}.\n`);
  run.report({ phase: 'running', app: bundleId });
}

/** Building for a simulator needs none that is up. */
export async function buildApple(run: Run): Promise<void> {
  const { target } = run.plan;
  const isApple = target?.providerId === 'apple';
  const destination = isApple ? `id=${simulatorUdid(target)}` : 'generic/platform=iOS Simulator';
  await xcodebuild(run, buildArguments(run, destination));
}

function buildArguments({ plan }: Run, destination: string): string[] {
  const { scheme, configuration, metadata } = plan.variant ?? {};
  if (!scheme) throw new RunFailure('No scheme is selected, so Tarvik does not know what to build.');
  if (!metadata?.container) throw new RunFailure('This project has no Xcode project or workspace to build.');
  const chosen = configuration ? ['-configuration', configuration] : [];
  return [...metadata.container, '-scheme', scheme, ...chosen, '-destination', destination];
}

async function readyDevice(run: Run): Promise<string> {
  const { environment, native } = run;
  let { target } = run;
  const udid = simulatorUdid(target);
  if (target.kind === 'device') {
    if (target.state !== 'online') target = await environment.lookAgain(target);
    if (target.state === 'online') return udid;
    throw new RunFailure(`${target.name} is not connected. Plug it in, unlock it, and trust this computer.`);
  }
  const booting = target.state !== 'online';
  if (booting) run.report({ phase: 'booting' });
  run.step(`Starting ${target.name}`);
  const inside = environment.claimSimulator(udid, booting);
  const prepared = await native.applePrepareSimulator(udid, !inside);
  if (!prepared.ok) throw new RunFailure(prepared.error || 'The simulator could not be started.');
  return udid;
}

async function xcodebuild(run: Run, args: string[]): Promise<void> {
  const { project, variant } = run.plan;
  run.report({ phase: 'building' });
  run.step(`Building ${variant?.name ?? project.name}`);
  const options = { cwd: project.rootPath, matchers: [] };
  const { code } = await run.streamProcess(run.environment.xcodebuild, [...args, 'build'], options);
  run.checkCancelled();
  if (code !== 0) throw new RunFailure(`xcodebuild failed with exit code ${code ?? 'unknown'}.`);
}
