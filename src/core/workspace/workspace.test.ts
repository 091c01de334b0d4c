import { readFileSync, rmSync, symlinkSync } from 'node:fs';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Task } from '../../shared/workspace.ts';
import { FakeTools } from './fake-tools.ts';
import { scratchProject } from './scratch-project.ts';
import { workspace } from './workspace.ts';

let tools: FakeTools;

beforeEach(() => {
  tools = new FakeTools();
  // Nothing else that this machine has installed is to be found.
  const env = { ...tools.env, HOME: tools.folder, ANDROID_SDK_ROOT: '' };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  workspace.forgetToolchains();
});
afterEach(() => {
  tools.remove();
  vi.unstubAllEnvs();
});

const open = async (files: Record<string, string>) => {
  const root = scratchProject(files);
  const projects = await workspace.detectWorkspace(root, 2);
  workspace.setWorkspace(projects);
  return { root, projects };
};

const ANDROID = {
  'settings.gradle.kts': 'include(":app")',
  'app/build.gradle.kts': `
    plugins { id("com.android.application") }
    android { // android { not here }
      namespace = "dev.harbor"
      defaultConfig { applicationId = "dev.harbor.app" }
      flavorDimensions += "tier"
      productFlavors { create("free") { dimension = "tier"; applicationIdSuffix = ".free" }; create("paid") { dimension = "tier" } }
      buildTypes { release { isMinifyEnabled = true }; getByName("debug") { applicationIdSuffix = ".debug" } }
    }`,
};

test('a folder is what its files make it, and its parts are no projects of their own', async () => {
  const { projects } = await open({
    ...ANDROID,
    'package.json': '{"workspaces":["web"]}',
    'web/package.json': '{}',
    'tools/cli/Cargo.toml': '[package]',
    'tools/node_modules/x/package.json': '{}',
    'ios/App.xcodeproj/project.pbxproj': '',
    'notes/readme.md': '',
  });
  expect(projects.map(({ id, primary, matches }) => [id, primary.providerId, matches.length])).toEqual([
    ['.', 'android', 2],
    ['tools/cli', 'rust', 1],
  ]);

  const flutter = await open({
    'pubspec.yaml': 'dependencies:\n  flutter:\n    sdk: flutter\n',
    'android/a.txt': '',
    'ios/App.xcodeproj/x': '',
  });
  expect(flutter.projects.map((each) => each.primary.providerId)).toEqual(['flutter']);
  expect(await workspace.detectProjectAs(join(flutter.root, 'android'), 'android')).toEqual([]);
  expect((await workspace.detectProjectAs(join(flutter.root, 'ios'), 'apple'))[0]).toMatchObject({
    id: 'ios',
    name: 'ios',
  });

  const plain = await open({ 'notes.txt': '' });
  expect(plain.projects[0]!.primary.providerId).toBe('generic');
});

test('Android variants come from the build scripts, and the chosen one names the tasks', async () => {
  const { root } = await open({
    ...ANDROID,
    'package.json': '{"scripts":{"build":"true","prebuild":"true","check":"x"}}',
  });
  const variants = await workspace.workspaceVariants();
  expect(variants.map(({ name, metadata }) => [name, metadata!.applicationId])).toEqual([
    ['freeDebug', 'dev.harbor.app.free.debug'],
    ['freeRelease', 'dev.harbor.app.free'],
    ['paidDebug', 'dev.harbor.app.debug'],
    ['paidRelease', 'dev.harbor.app'],
  ]);
  expect(variants[3]).toMatchObject({
    id: '.:app:paidRelease',
    runnable: true,
    module: 'app',
    flavor: 'paid',
    buildType: 'release',
  });
  workspace.setVariant(variants[3]!);
  const tasks = await workspace.workspaceTasks();
  expect(tasks.map((task) => task.description)).toEqual([
    './gradlew :app:assemblePaidRelease',
    './gradlew :app:installPaidRelease',
    './gradlew :app:testPaidReleaseUnitTest',
    './gradlew :app:lintPaidRelease',
    './gradlew clean',
    'npm run build',
    'npm run check',
  ]);
  expect(tasks[0]).toMatchObject({ cwd: root, command: './gradlew', group: 'build', providerId: 'android' });
  workspace.setVariant(null);
});

test('what was built is certain: the flavour that a plugin adds, and the real id of its app', async () => {
  const folder = 'app/build/outputs/apk/demo/debug';
  const built = { applicationId: 'dev.harbor.demo', variantName: 'demoDebug', elements: [{ outputFile: 'app.apk' }] };
  await open({
    'settings.gradle': "include ':app'",
    'app/build.gradle': `
      plugins { id 'com.android.application' }
      android { defaultConfig { applicationId 'dev.harbor' }; buildTypes { release { applicationIdSuffix Types.RELEASE } } }`,
    [`${folder}/output-metadata.json`]: JSON.stringify(built),
    'app/build/outputs/apk/androidTest/demo/debug/output-metadata.json': JSON.stringify({
      ...built,
      variantName: 'demoDebugAndroidTest',
    }),
  });
  const variants = await workspace.workspaceVariants();
  expect(variants.map(({ name, flavor, metadata }) => [name, flavor, metadata!.applicationId])).toEqual([
    ['demoDebug', 'demo', 'dev.harbor.demo'],
    // There may be other flavours; without theirs an id would be another app's.
    ['debug', undefined, undefined],
    ['release', undefined, undefined],
  ]);
});

test('Groovy scripts, catalogues, moved modules, libraries and broken scripts', async () => {
  await open({
    'settings.gradle': `include ':core', ':app'\ninclude(':old')\nproject(':core').projectDir = new File(rootDir, 'modules/core')`,
    'gradle/libs.versions.toml':
      '[versions]\nagp = "9"\n[plugins]\nandroid-app = { id = "com.android.application", version.ref = "agp" }\n[libraries]\n',
    'build.gradle': `plugins { alias(libs.plugins.android.app) apply false }`,
    'app/build.gradle': `plugins { alias(libs.plugins.android.app) }\nandroid {\n flavorDimensions "tier", "region"\n productFlavors {\n free { dimension "tier" }\n eu { dimension "region" }\n us { dimension "region" }\n }\n buildTypes { staging { } }\n}`,
    'modules/core/build.gradle': `apply plugin: 'com.android.library'\nandroid { buildTypes {`,
    'old/build.gradle': 'not a script {{{ "',
  });
  const variants = await workspace.workspaceVariants();
  expect(variants.map(({ module, name, runnable }) => [module, name, runnable])).toEqual([
    ...['freeEuDebug', 'freeEuStaging', 'freeEuRelease', 'freeUsDebug', 'freeUsStaging', 'freeUsRelease'].map(
      (name) => ['app', name, true],
    ),
    ['core', 'debug', false],
    ['core', 'release', false],
  ]);
  expect(variants.at(-1)!.metadata!.moduleDirectory).toBe('modules/core');
});

test('a module is what its own plugins make it', async () => {
  const { projects } = await open({
    'settings.gradle': "include ':app', ':old', ':shared'",
    'build.gradle': `
      buildscript { dependencies { classpath 'com.android.application:x:1' } }
      subprojects { apply plugin: 'com.android.application' }`,
    'app/build.gradle': "plugins { id 'com.android.application' }",
    'old/build.gradle':
      "if (alone.toBoolean()) {\n apply plugin: 'com.android.application'\n} else {\n apply plugin: 'com.android.library'\n}",
    'shared/build.gradle': 'apply { plugin("com.android.library") }\nandroid { }',
    'build-logic/settings.gradle.kts': 'include(":convention")',
    'build-logic/convention/build.gradle.kts':
      'plugins { `kotlin-dsl` }\ngradlePlugin { plugins { register("app") { id = "harbor.android.application" } } }',
  });
  expect(projects.map(({ id }) => id)).toEqual(['.']);
  const modules = (await workspace.workspaceVariants()).filter((variant) => variant.name === 'debug');
  expect(modules.map(({ module, runnable }) => [module, runnable])).toEqual([
    ['app', true],
    ['old', true],
    ['shared', false],
  ]);
});

/** What Run and Build would start: the first task of the group. */
const first = (tasks: Task[], group: Task['group']) => tasks.find((task) => task.group === group)?.name;

test.each<[string, string[], run?: string, build?: string]>([
  ['a server that can be deployed', ['deploy:dev', 'prestart', 'start', 'predev-db'], 'start'],
  ['an Expo app', ['start', 'reset-project', 'android', 'ios', 'lint', 'test'], 'start'],
  ['a React Native app', ['android', 'ios', 'lint', 'start', 'test'], 'start'],
  ['a web app', ['typecheck', 'preview', 'build:icons', 'build', 'dev', 'devices'], 'dev', 'build'],
  ['names in one word', ['rebuildIndex', 'buildAll', 'startServer'], 'startServer', 'buildAll'],
])('Run and Build mean what people mean in %s', async (_, names, run, build) => {
  const scripts = Object.fromEntries(names.map((name) => [name, 'true']));
  await open({ 'package.json': `\uFEFF${JSON.stringify({ scripts })}` });
  const tasks = await workspace.workspaceTasks();
  expect([first(tasks, 'run'), first(tasks, 'build')]).toEqual([run, build]);
});

test('packages with the same scripts are told apart, also those of a workspace', async () => {
  const dev = '{"scripts":{"dev":"true"}}';
  const listed = async () => (await workspace.workspaceTasks()).map(({ name, cwd }) => [name, basename(cwd)]);
  const { root } = await open({ '.git/HEAD': '', 'backend/package.json': dev, 'frontend/package.json': dev });
  expect(await listed()).toEqual([
    ['backend: dev', 'backend'],
    ['frontend: dev', 'frontend'],
  ]);
  const [backend] = await workspace.workspaceTasks();
  workspace.setWorkspace(await workspace.detectWorkspace(join(root, 'backend'), 2));
  // The folder may be opened alone, beside its checkout: it is the same task.
  expect(await workspace.workspaceTasks()).toMatchObject([{ id: backend!.id, name: 'dev' }]);

  const members = { 'apps/web/package.json': dev, 'apps/old/package.json': dev, 'node_modules/x/package.json': dev };
  await open({
    'package.json': '{"workspaces":{"packages":["apps/*","!apps/old"]},"scripts":{"dev":"x"}}',
    ...members,
  });
  expect(await listed()).toEqual([
    ['dev', expect.anything()],
    ['apps/web: dev', 'web'],
  ]);
  await open({ 'pnpm-workspace.yaml': "packages:\n  - 'apps/**' # all\n", 'package.json': '{}', ...members });
  expect((await listed()).map(([name]) => name)).toEqual(['apps/old: dev', 'apps/web: dev']);
});

test('a project from a stranger cannot hold up the window that opens it', async () => {
  const { root } = await open({
    [`packages/${'a'.repeat(60)}/package.json`]: '{"scripts":{"dev":"x"}}',
    'package.json': JSON.stringify({
      workspaces: ['packages/*', `packages/${'*a'.repeat(12)}b`, `packages/${'{a,a}'.repeat(40)}b`, '/**', '../**'],
    }),
  });
  symlinkSync('/', join(root, 'packages/disk'));
  expect(await workspace.workspaceTasks()).toHaveLength(1);

  // Reading the first never ends, reading the second never begins.
  for (const device of ['/dev/zero', '/dev/ptmx']) {
    const markers = ['package.json', 'pnpm-workspace.yaml', 'settings.gradle', 'pubspec.yaml', 'Cargo.toml'];
    const project = scratchProject({ 'notes.txt': '' });
    for (const name of markers) symlinkSync(device, join(project, name));
    const [found] = await workspace.detectWorkspace(project, 2);
    expect(found!.matches).toEqual([{ providerId: 'rust' }, { providerId: 'node' }]);
    workspace.setWorkspace([found!]);
    expect(await workspace.workspaceTasks()).toMatchObject([{ providerId: 'rust' }, {}, {}, {}, {}]);
  }

  const dimensions = Array.from({ length: 30 }, (_, at) => `d${at}`);
  const flavours = dimensions.map((name) => `a${name} { dimension "${name}" }\n b${name} { dimension "${name}" }`);
  await open({
    'settings.gradle': `include ":app"\n${`include${' '.repeat(200_000)}x`}\n${'include('.repeat(20_000)}`,
    'app/build.gradle': `apply plugin: "com.android.application"\nandroid {
      flavorDimensions ${dimensions.map((name) => `"${name}"`).join()}\n productFlavors { ${flavours.join('\n')} } }`,
  });
  expect((await workspace.workspaceVariants()).length).toBeGreaterThan(0);
});

test('Python tasks use the environment of their project', async () => {
  await open({ 'pyproject.toml': '', 'tools/pyproject.toml': '', 'tools/.venv/bin/python': '' });
  const commands = (await workspace.workspaceTasks()).map((task) => task.command);
  expect([...new Set(commands)]).toEqual(['python3', './.venv/bin/python']);
});

test('an emulator is one device, whether it runs or not', async () => {
  await open(ANDROID);
  tools.defineEmulator('Pixel_9', 'avd.ini.displayname=Pixel 9 Pro\n');
  tools.connect('R5CT', { model: 'SM_S911B' });
  tools.connect('R6', { state: 'unauthorized' });
  tools.connect('adb-R7 (2)._adb-tls-connect._tcp', { model: 'Fold' });
  const offline = await workspace.workspaceDevices();
  expect(offline.map(({ id, name, kind, state }) => [id, name, kind, state])).toEqual([
    ['R5CT', 'SM S911B', 'device', 'online'],
    ['R6', 'Pixel 9', 'device', 'offline'],
    ['adb-R7 (2)._adb-tls-connect._tcp', 'Fold', 'device', 'online'],
    ['avd:Pixel_9', 'Pixel 9 Pro', 'emulator', 'offline'],
  ]);
  expect(offline[3]!.metadata).toEqual({ avdName: 'Pixel_9' });

  tools.connect('emulator-5554', { avd: 'Pixel_9', booted: false });
  const booting = { id: 'avd:Pixel_9', state: 'booting', metadata: { avdName: 'Pixel_9', serial: 'emulator-5554' } };
  expect((await workspace.workspaceDevices())[3]).toMatchObject({ ...booting, name: 'Pixel 9 Pro' });
  tools.connect('emulator-5554', { avd: 'Pixel_9' });
  expect((await workspace.runningDevices()).find((device) => device.kind === 'emulator')).toMatchObject({
    ...booting,
    state: 'online',
  });

  tools.defineEmulator('Tablet');
  tools.connect('emulator-5554', { avd: 'Tablet' });
  const states = (await workspace.workspaceDevices()).slice(3).map(({ id, state }) => [id, state]);
  expect(states).toEqual([
    ['avd:Pixel_9', 'offline'],
    ['avd:Tablet', 'online'],
  ]);

  expect(await workspace.stopEmulator('emulator-5554')).toEqual({ ok: true });
  expect(await workspace.stopEmulator('emulator-5554')).toEqual({
    ok: false,
    error: "adb: device 'emulator-5554' not found",
  });
  expect(await workspace.androidEmulatorLaunch('Pixel_9')).toMatchObject({ args: ['-avd', 'Pixel_9'] });
});

test('no tool runs for a platform that nothing here is built for', async () => {
  await open({ 'package.json': '{}' });
  tools.connect('R5CT');
  expect(await workspace.workspaceDevices()).toEqual([]);
  expect(tools.calls()).toEqual([]);
});

test('a device is not gone because adb, or the device itself, is too busy to answer', async () => {
  await open(ANDROID);
  tools.connect('R5CT');
  const states = async () => (await workspace.runningDevices()).map(({ id, state }) => [id, state]);
  expect(await states()).toEqual([['R5CT', 'online']]);
  tools.fail('adb', 'error: protocol fault');
  expect(await states()).toEqual([['R5CT', 'online']]);
  tools.mend('adb');
  tools.write('getprop.fails', '');
  expect(await states()).toEqual([['R5CT', 'online']]);
  tools.disconnect('R5CT');
  expect(await states()).toEqual([]);
});

test('Apple projects are read and run through Xcode’s tools', async () => {
  await open({ 'App.xcodeproj/project.pbxproj': '', 'App.xcworkspace/contents.xcworkspacedata': '' });
  tools.write('schemes.json', '{"workspace":{"schemes":["Harbor"]}}');
  tools.write(
    'simulators.json',
    '{"devices":{"com.apple.CoreSimulator.SimRuntime.iOS-18-2":[{"udid":"A-1","name":"iPhone 16","state":"Booted"}]}}',
  );
  expect((await workspace.workspaceVariants()).map(({ id, metadata }) => [id, metadata!.container])).toEqual([
    ['.:Harbor:Debug', ['-workspace', 'App.xcworkspace']],
    ['.:Harbor:Release', ['-workspace', 'App.xcworkspace']],
  ]);
  expect(await workspace.workspaceDevices()).toEqual([
    {
      providerId: 'apple',
      id: 'A-1',
      kind: 'simulator',
      state: 'online',
      name: 'iPhone 16',
      description: 'iOS 18.2',
      metadata: { udid: 'A-1', platform: 'iOS' },
    },
  ]);
  tools.calls();
  expect(await workspace.bootSimulatorHidden('A-1')).toEqual({ ok: true });
  expect(tools.calls()).toEqual(['xcrun simctl boot A-1']);
  tools.fail('xcrun', 'Unable to boot device in current state: Booted');
  expect(await workspace.bootSimulator('A-1')).toEqual({ ok: true });
  expect(await workspace.shutdownSimulator('A-1')).toMatchObject({ ok: false });
});

test('what is installed while Tarvik runs is there at the next question', async () => {
  const toolsNow = async () => Object.keys((await workspace.toolchainInstallation('android'))?.tools ?? {});
  const sdk = join(tools.folder, 'sdk');
  const emulator = readFileSync(join(sdk, 'emulator/emulator'));
  rmSync(join(sdk, 'emulator'), { recursive: true });
  expect([await toolsNow(), await workspace.androidEmulatorLaunch('Pixel_9')]).toEqual([['adb'], null]);
  tools.write('sdk/emulator/emulator', emulator, 0o755);
  expect([await toolsNow(), (await workspace.androidEmulatorLaunch('Pixel_9'))?.args]).toEqual([
    ['adb', 'emulator'],
    ['-avd', 'Pixel_9'],
  ]);
  rmSync(sdk, { recursive: true });
  expect(await workspace.toolchainInstallation('android')).toBeNull();
  expect((await workspace.workspaceToolchains()).map((each) => each.providerId)).toContain('apple');
});
