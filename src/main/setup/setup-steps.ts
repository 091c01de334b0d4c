/** The steps that change this machine. Each runs one tool in the console of the checkout that it is for. */
import { constants } from 'node:fs';
import { mkdir, open } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { realPath } from '../../core/files/roots.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { NewSimulator } from '../../shared/setup.ts';
import type { AndroidCli } from '../devices/android-cli.ts';
import type { TaskStream } from '../tasks/task-stream.ts';

type Step = {
  /** Behind the checkout's task prefix. */
  id: string;
  name: string;
  program: string;
  args: string[];
  /** @param output what it printed, where that is asked for */
  failed: (output: string) => string;
  collect?: boolean;
};

export interface SetupTools {
  cli: AndroidCli;
  stream: TaskStream;
  forgetToolchains: () => void;
  xcrun: string;
  xcodebuild: string;
}

async function runStep(stream: TaskStream, taskPrefix: string, step: Step): Promise<Outcome> {
  const { id, name, program, args, failed, collect } = step;
  const taskId = taskPrefix + id;
  stream.log(taskId, `${name} ${args.join(' ')}\n`);
  try {
    const { code, output = '' } = await stream.run(taskId, program, args, { cwd: homedir(), matchers: [], collect });
    return code === 0 ? { ok: true } : { ok: false, error: failed(output) };
  } catch (error) {
    const started = name === 'android' ? 'The android tool' : name === 'xcrun' ? 'simctl' : name;
    return { ok: false, error: (error as Error).message || `${started} could not be started.` };
  }
}

const NO_TOOL: Outcome = { ok: false, error: 'The android command line tool is not installed.' };

export async function installAndroidPackages(
  { cli, stream, forgetToolchains }: SetupTools,
  taskPrefix: string,
  sdk: string,
  packages: string[],
): Promise<Outcome> {
  const found = await cli.available();
  if (!found) return NO_TOOL;
  try {
    await mkdir(sdk, { recursive: true });
  } catch (error) {
    return { ok: false, error: (error as Error).message };
  }
  const args = [`--sdk=${sdk}`, 'sdk', 'install', ...packages];
  const failed = () => 'The android tool could not install them. What it said is in the Run console.';
  const step = { id: 'android:sdk:install', name: 'android', program: found.cli, args, failed };
  // Also after a failure: some of it may be there.
  return runStep(stream, taskPrefix, step).finally(forgetToolchains);
}

export async function createAndroidEmulator(
  { cli, stream }: Pick<SetupTools, 'cli' | 'stream'>,
  taskPrefix: string,
  profile: unknown,
): Promise<Outcome> {
  const found = await cli.available();
  if (!found) return NO_TOOL;
  if (!found.profiles.some((known) => known === profile)) {
    return { ok: false, error: 'The android tool does not know that kind of device.' };
  }
  const args = ['emulator', 'create', `--profile=${profile}`];
  const failed = () => 'The emulator could not be made. What the android tool said is in the Run console.';
  return runStep(stream, taskPrefix, {
    id: 'android:emulator:create',
    name: 'android',
    program: found.cli,
    args,
    failed,
  });
}

export function downloadSimulatorRuntime({ stream, xcodebuild }: SetupTools, taskPrefix: string, platform: string) {
  const failed = (output: string) =>
    `xcodebuild could not download it${reason(output)}. All it said is in the Run console.`;
  const args = ['-downloadPlatform', platform];
  const step = { id: 'apple:runtime:download', name: 'xcodebuild', program: xcodebuild, args, failed, collect: true };
  return runStep(stream, taskPrefix, step);
}

export function createSimulator({ stream, xcrun }: SetupTools, taskPrefix: string, simulator: NewSimulator) {
  const failed = (output: string) =>
    `The simulator could not be made${reason(output)}. All simctl said is in the Run console.`;
  const args = ['simctl', 'create', simulator.name, simulator.deviceType, simulator.runtime];
  const step = { id: 'apple:simulator:create', name: 'xcrun', program: xcrun, args, failed, collect: true };
  return runStep(stream, taskPrefix, step);
}

function reason(output: string): string {
  const error = toolError(output)?.replace(/\.$/, '');
  return error ? `: ${error}` : '';
}

const DESCRIPTION = 'NSLocalizedDescription=';

/** The line of a tool's output that says why it failed. */
export function toolError(output: string): string | null {
  const lines = output.split('\n').flatMap((line) => line.trim() || []);
  const described = lines.findLast((line) => line.includes(DESCRIPTION));
  if (described) {
    const text = described.slice(described.indexOf(DESCRIPTION) + DESCRIPTION.length);
    return text.split(/, \w+=|\}/, 1)[0]!.trim();
  }
  const said = lines.findLast((line) => /error|invalid|failed|unable/i.test(line));
  return said === undefined ? null : said.length > 300 ? `${said.slice(0, 300)}...` : said;
}

export async function writeSdkDir(gradleRoot: string, sdk: string): Promise<Outcome> {
  const name = 'local.properties';
  try {
    // Worktrees may share one by a link. But an agent could have put one there that leads to what a shell reads.
    const real = realPath(join(gradleRoot, name));
    if (basename(real) !== name) return { ok: false, error: `${name} leads to ${real}, so nothing was written there.` };
    const file = await open(real, constants.O_RDWR | constants.O_CREAT | constants.O_NOFOLLOW);
    try {
      // One sign for each byte, whatever its encoding: what others wrote comes back as it was.
      const bytes = Buffer.from(withSdkDir(await file.readFile('latin1'), sdk), 'latin1');
      await file.write(bytes, 0, bytes.length, 0);
      await file.truncate(bytes.length);
    } finally {
      await file.close();
    }
    return { ok: true };
  } catch (error) {
    return { ok: false, error: (error as Error).message };
  }
}

const hex = (sign: string): string => sign.charCodeAt(0).toString(16).padStart(4, '0');

/** Names the SDK once: of several such lines the last would count. */
export function withSdkDir(properties: string, sdk: string): string {
  const escaped = sdk.replace(/[\\:]/g, '\\$&').replace(/[^ -~]/g, (sign) => `\\u${hex(sign)}`);
  const line = `sdk.dir=${escaped}`;
  const lines = properties === '' ? [] : properties.split(/\r?\n/);
  const isNamed = (other: string) => /^\s*sdk\.dir\s*[=:]/.test(other);
  const at = lines.findIndex(isNamed);
  const others = lines.filter((other) => !isNamed(other));
  if (at !== -1) others.splice(at, 0, line);
  else if (others.at(-1) === '') others.splice(-1, 0, line);
  else others.push(line, '');
  return others.join('\n');
}
