import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { core, type NativeCore } from '../../core/core.ts';
import { FakeTools } from '../../core/workspace/fake-tools.ts';
import { scratchProject } from '../../core/workspace/scratch-project.ts';
import { Devices } from '../devices/devices.ts';
import { createTasks } from '../tasks/tasks.ts';
import { dependencyTasks } from './gradle-sync.ts';
import { WorkspaceService } from './workspace-service.ts';
import { WorkspaceTasks } from './workspace-tasks.ts';

let tools: FakeTools;
let native: NativeCore;
let devices: Devices;
let service: WorkspaceService;

beforeEach(() => {
  tools = new FakeTools();
  // Nothing else that this machine has installed is to be found.
  const env = { ...tools.env, HOME: tools.folder, ANDROID_SDK_ROOT: '' };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  core.forgetToolchains();
  native = { ...core };
  devices = new Devices(() => native, { simulatorHelper: '', xcrun: '' });
  service = new WorkspaceService(() => native, devices);
});
afterEach(() => {
  tools.remove();
  vi.unstubAllEnvs();
});

const gradle = (flavours: string) => ({
  'settings.gradle': "include ':app'",
  'app/build.gradle': `apply plugin: 'com.android.application'\nandroid { flavorDimensions "tier"\nproductFlavors { ${flavours} } }`,
});

test('a cross-platform app is run through the native project that its variant came from', async () => {
  const root = scratchProject({
    'pubspec.yaml': 'dependencies:\n  flutter:\n    sdk: flutter',
    ...Object.fromEntries(Object.entries(gradle('')).map(([path, text]) => [`android/${path}`, text])),
    'tools/settings.gradle': "include ':app'",
    'tools/app/build.gradle': "apply plugin: 'com.android.library'",
  });
  const opened = await service.open(root);
  expect(opened.projects.map(({ id, kindLabel }) => [id, kindLabel])).toEqual([
    ['.', 'Flutter'],
    ['tools', 'Android'],
  ]);
  tools.connect('R5');
  expect(await service.planRun()).toEqual({ error: 'Choose a device to run on first.' });
  devices.setSelectedDevice('android:R5');
  expect(await service.planRun()).toMatchObject({
    plan: {
      project: { rootPath: join(root, 'android') },
      target: { id: 'R5' },
      variant: { name: 'debug', runnable: true },
      installation: { rootPath: tools.env['ANDROID_HOME'] },
    },
  });
  const tasks = new WorkspaceTasks(service, devices, createTasks(() => core, { push: () => {} }).runner, () => '');
  const install = (await tasks.list()).find(({ name }) => name === 'android: install');
  expect(await tasks.run(install!.id)).toEqual({
    ok: false,
    error: 'android/gradlew is not there yet. Make it with: flutter build apk --debug',
  });
  native.workspaceVariants = () => Promise.reject(new Error('xcodebuild broke.'));
  await service.sync();
  expect(await service.planRun('build')).toEqual({ error: 'xcodebuild broke.' });
});

test('what is missing for a run is said in one sentence', async () => {
  await service.open(scratchProject({ 'notes.txt': '' }));
  expect(await service.planRun('build')).toEqual({ error: 'Nothing in this workspace is built this way.' });
  tools.connect('R5');
  await devices.getRunningDevices();
  devices.setSelectedDevice('android:R5');
  expect(await service.planRun()).toEqual({ error: 'This workspace has no Android project to run on that device.' });
  await service.open(scratchProject(gradle('')));
  Object.assign(process.env, { ANDROID_HOME: '/nowhere', PATH: join(tools.folder, 'bin') });
  core.forgetToolchains();
  expect(await service.planRun('build')).toEqual({ error: 'The Android SDK is not installed.' });
});

test('a sync keeps the chosen variant while it is there, and nothing of a folder that was left', async () => {
  const root = scratchProject(gradle('free { }\npaid { }'));
  await service.open(root);
  let scans = 0;
  native.workspaceVariants = () => ((scans += 1), core.workspaceVariants());
  const [variants] = await Promise.all([service.getVariants(), service.getVariantInfos(), service.getTasks()]);
  expect(scans).toBe(1);
  service.setSelectedVariant(variants.find((variant) => variant.name === 'paidRelease')!.id);
  expect(await service.sync()).toMatchObject({ ok: true, variants: 4 });
  expect((await service.getTasks())[0]!.description).toContain('assemblePaidRelease');
  writeFileSync(join(root, 'app/build.gradle'), gradle('free { }')['app/build.gradle']);
  expect(await service.sync()).toMatchObject({ ok: true, variants: 2 });
  expect(service.getSelectedVariantId()).toBeNull();

  const sync = service.sync();
  const other = scratchProject({ 'package.json': '{"scripts":{"dev":"x"}}' });
  await service.open(other);
  expect(await sync).toEqual({ ok: false, error: 'The folder changed while it was being synced.' });
  expect(new Set((await service.getTasks()).map(({ cwd }) => cwd))).toEqual(new Set([other]));
  native.detectWorkspace = () => Promise.reject(new Error('unreadable'));
  await expect(service.open(root)).rejects.toThrow('unreadable');
  expect(service.rootPath).toBe(other);
});

test('a project that comes or changes later has its tasks at once', async () => {
  const root = scratchProject({ 'notes.txt': '' });
  await service.open(root);
  expect(await service.getTasks()).toEqual([]);
  const manifest = join(root, 'package.json');
  for (const name of ['dev', 'start']) {
    writeFileSync(manifest, JSON.stringify({ scripts: { [name]: 'x' } }));
    service.noteChanges({ paths: [manifest], bulk: false, count: 1 });
    expect((await service.getTasks()).map((task) => task.name)).toEqual([name]);
  }
  // Whether it is an app, the last of its files tells. Who asks meanwhile waits for the answer.
  for (const [path, text] of Object.entries(gradle('free { }'))) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
    service.noteChanges({ paths: [join(root, path)], bulk: false, count: 1 });
    const [tasks, variants] = await Promise.all([service.getTasks(), service.getVariantInfos()]);
    const isApp = path.startsWith('app/');
    expect([tasks.some(({ providerId }) => providerId === 'android'), variants.length]).toEqual([isApp, isApp ? 2 : 0]);
  }
});

test('variants are read again once their files have changed', async () => {
  const root = scratchProject(gradle('free { }'));
  await service.open(root);
  expect(await service.getVariants()).toHaveLength(2);
  const script = join(root, 'app/build.gradle');
  writeFileSync(script, gradle('free { }\npaid { }')['app/build.gradle']);
  expect(await service.getVariants()).toHaveLength(2);
  service.noteChanges({ paths: [script], bulk: false, count: 1 });
  expect(await service.getVariants()).toHaveLength(4);
});

test('a window that moved to another worktree runs none of the first one’s tasks', async () => {
  await service.open(scratchProject({ 'package.json': '{"scripts":{"build":"true"}}' }));
  const { runner } = createTasks(() => core, { push: () => {} });
  let prefix = '';
  const tasks = new WorkspaceTasks(service, devices, runner, () => prefix);
  const [build] = await tasks.list();
  prefix = 'worktree:topic:';
  expect(await tasks.run(build!.id)).toEqual({ ok: false, error: 'That task belongs to another worktree.' });
  expect((await tasks.list())[0]!.id).toBe(`worktree:topic:${build!.id}`);
  expect(await tasks.run('worktree:topic:gradle-sync')).toEqual({ ok: false, error: 'That task no longer exists.' });
});

test('each Gradle wrapper downloads its dependencies once', () => {
  const task = (command: string, cwd: string, providerId = 'android') =>
    ({ id: 'x', name: 'x', group: 'build', providerId, cwd, command, args: ['a'] }) as const;
  const tasks = [
    task('./gradlew', '/a'),
    task('/a/gradlew.bat', '/a'),
    task('./gradlew', '/b', 'node'),
    task('gradlew', '/c'),
  ];
  const found = dependencyTasks(tasks as never, 'worktree:x:');
  expect(found.map(({ id, cwd, args }) => [id, cwd, args])).toEqual([
    ['worktree:x:gradle-sync', '/a', ['dependencies']],
    ['worktree:x:gradle-sync-2', '/c', ['dependencies']],
  ]);
});
