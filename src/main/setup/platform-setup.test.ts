import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { core } from '../../core/core.ts';
import { FakeTools } from '../../core/workspace/fake-tools.ts';
import type { DeviceInfo } from '../../shared/devices.ts';
import type { ToolResult } from '../../shared/mcp/protocol.ts';
import { AndroidCli } from '../devices/android-cli.ts';
import { createTasks } from '../tasks/tasks.ts';
import { PlatformSetup } from './platform-setup.ts';
import { toolError, withSdkDir } from './setup-steps.ts';

let tools: FakeTools;
let project: string;
let devices: DeviceInfo[];
let asked: string[];
let agrees: boolean;

const tasks = createTasks(() => core, { push: () => {} });
beforeAll(() => tasks.stream.pump());
afterAll(() => tasks.stream.stop());

const write = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
};

beforeEach(() => {
  tools = new FakeTools();
  for (const [name, value] of Object.entries(tools.env)) vi.stubEnv(name, value);
  core.forgetToolchains();
  project = join(tools.folder, 'shop');
  write(join(project, 'settings.gradle.kts'), 'include(":app", ":core")');
  write(join(project, 'gradle/libs.versions.toml'), '[versions]\ncompile-sdk = "35"\n[plugins]\n');
  const plugin = (kind: string) => `plugins { id("com.android.${kind}") }\n`;
  write(
    join(project, 'app/build.gradle.kts'),
    `${plugin('application')}android {\n compileSdk = libs.versions.compile.sdk.get().toInt()\n ndkVersion = "27.0.1"\n}`,
  );
  write(join(project, 'core/build.gradle.kts'), plugin('library'));
  [devices, asked, agrees] = [[], [], true];
});
afterEach(() => {
  tools.remove();
  vi.unstubAllEnvs();
});

const open = () =>
  new PlatformSetup({
    native: () => core,
    devices: { getDevices: async () => devices },
    tools: {
      cli: new AndroidCli(),
      stream: tasks.stream,
      forgetToolchains: core.forgetToolchains,
      xcrun: 'xcrun',
      xcodebuild: 'xcodebuild',
    },
    isOpen: () => true,
    showConsole: () => asked.push('console'),
    confirm: async ({ detail }) => (asked.push(detail!), agrees),
  });
const said = ({ content }: ToolResult) => (content[0] as { text: string }).text;

/** Installs as the real one does: folders in the SDK. */
function installs(): void {
  const file = join(tools.folder, 'bin/android');
  const script = readFileSync(file, 'utf8').replace(
    /exit 0\s*$/,
    `case "$*" in --sdk=*) sdk="\${1#--sdk=}"; shift 3; for each; do mkdir -p "$sdk/$each"; done ;;
'emulator create --profile='*) touch "$state/made" ;; esac\nexit 0\n`,
  );
  writeFileSync(file, script);
  chmodSync(file, 0o755);
}

test('what is missing is told, agreed to, and then there', async () => {
  installs();
  const setup = open();
  const before = said(await setup.check(project));
  expect(before).toContain('Compiles against API 35.\n1 compileSdk value(s) come from somewhere');
  expect(before).toContain('API 35, is not installed. fix_setup installs platforms/android-35.');
  expect(before).toMatch(/no Android phone is connected\. fix_setup makes an emulator\./);

  agrees = false;
  expect(await setup.fix(project, 60_000)).toMatchObject({ isError: true });
  agrees = true;
  const fixing = setup.fix(project, 60_000);
  expect(said(await setup.fix(project, 0))).toMatch(/^Still setting up\./);
  const after = said(await fixing);
  expect(after).toMatch(
    /^Installed platforms\/android-35, ndk\/27\.0\.1 into .*\nMade an emulator \(Medium phone\)\.\n\nNow:/,
  );
  expect(after).not.toContain('is not installed');
  expect(asked).toHaveLength(3);
  expect(asked[2]).toBe('console');
  expect(asked[1]).toMatch(
    /^Install into .*:\n  Android SDK Platform 35\n  NDK 27\.0\.1\nMake an emulator: Medium phone\.\n\nDownloads from Google/,
  );
  expect(existsSync(join(tools.folder, 'made'))).toBe(true);
});

test('a failed step is said, and what follows it is left', async () => {
  tools.fail('android', 'no room');
  // It lists its kinds of devices before it fails.
  const setup = open();
  tools.mend('android');
  await setup.check(project);
  tools.fail('android', 'no room');
  const answer = await setup.fix(project, 60_000);
  expect(answer.isError).toBe(true);
  expect(said(answer)).toMatch(/^Failed: The android tool could not install them\. .*\n\nNow:/);
});

test('a broken sdk.dir is named, and set once', async () => {
  write(join(project, 'local.properties'), 'ndk.dir=x\r\nsdk.dir=/gone\nsdk.dir=/gone/too\n');
  const setup = open();
  expect(said(await setup.check(project))).toContain(
    'names /gone/too, where there is no Android SDK. fix_setup fixes this.',
  );
  await setup.fix(project, 60_000);
  const sdk = process.env['ANDROID_HOME'];
  expect(readFileSync(join(project, 'local.properties'), 'utf8')).toBe(`ndk.dir=x\nsdk.dir=${sdk}\n`);
  expect(withSdkDir('', 'C:\\sdk')).toBe('sdk.dir=C\\:\\\\sdk\n');

  // Whatever others wrote, and whoever is at home there.
  const sdk2 = join(tools.folder, 'Jörg 📱/Sdk');
  mkdirSync(join(sdk2, 'platforms'), { recursive: true });
  const theirs = Buffer.from('# J\xf6rg\nsdk.dir=/gone\n', 'latin1');
  writeFileSync(join(project, 'local.properties'), theirs);
  vi.stubEnv('ANDROID_HOME', sdk2);
  await setup.fix(project, 60_000);
  expect(readFileSync(join(project, 'local.properties')).subarray(0, 7)).toEqual(theirs.subarray(0, 7));
  expect(said(await setup.check(project))).toContain(`Android SDK: ${sdk2}, from local.properties.`);
});

test('an agent gets no line into a file of another name by a link, and worktrees share theirs by one', async () => {
  const file = join(project, 'local.properties');
  const [login, shared] = ['.bashrc', 'shared/local.properties'].map((name) => join(tools.folder, name));
  mkdirSync(join(tools.folder, 'shared'));
  for (const [target, isWritten] of [
    [login!, false],
    [shared!, true],
  ] as const) {
    writeFileSync(target, 'sdk.dir=/gone\n');
    rmSync(file, { force: true });
    symlinkSync(target, file);
    const answer = await open().fix(project, 60_000);
    expect([answer.isError === true, readFileSync(target, 'utf8')]).toEqual([
      !isWritten,
      `sdk.dir=${isWritten ? process.env['ANDROID_HOME'] : '/gone'}\n`,
    ]);
  }
});

test('a phone is enough, an Apple project needs a Mac, and a folder may be neither', async () => {
  devices = [{ providerId: 'android', physical: true } as DeviceInfo];
  const setup = open();
  write(join(project, 'core/build.gradle.kts'), 'plugins { id("com.android.library") }\nandroid { compileSdk = 34 }');
  const report = said(await setup.check(project));
  expect(report).toContain('Compiles against API 34, 35.');
  expect(report).not.toContain('emulator');
  write(join(project, 'ios/Shop.xcodeproj/project.pbxproj'), 'SDKROOT = iphoneos;\nIPHONEOS_DEPLOYMENT_TARGET = 17.0;');
  expect(said(await setup.check(project))).toMatch(
    /Runs on iOS, from iOS 17\.0\.[^]*- Xcode runs on macOS only\. The developer has to install it\./,
  );
  mkdirSync(join(tools.folder, 'empty'));
  expect(await setup.fix(join(tools.folder, 'empty'), 9_000)).toMatchObject({ isError: true });
});

test.each([
  ['x\nError Domain=A {NSLocalizedDescription=The download failed., NSOther=1}\nbye', 'The download failed.'],
  ['Unable to boot\n\nbye', 'Unable to boot'],
  ['fine', null],
])('the reason in %j is %j', (output, reason) => expect(toolError(output)).toBe(reason));
