import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DeviceInfo, VariantInfo } from '../../shared/devices.ts';
import type { TaskBatch, TaskRow } from '../../shared/runs.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { newApp } from '../state/testing.ts';
import { consoleLineCounts, disposeAllConsoles, filterConsole } from '../ledgra/consoles.ts';

beforeEach(() => {
  localStorage.clear();
  disposeAllConsoles();
});

const nothing: TaskBatch = { output: [], exits: [], problems: [], resets: [] };
const said = (taskId: string, chunk: string, stream: 'stdout' | 'system' = 'stdout') => ({ taskId, stream, chunk });
const workspace = (rootPath: string, taskPrefix = '') => ({
  rootPath,
  name: 'x',
  projects: [],
  detectionMs: 1,
  taskPrefix,
});
const phone: DeviceInfo = {
  id: 'android:R5',
  name: 'Pixel',
  kind: 'device',
  state: 'online',
  providerId: 'android',
  providerLabel: 'Android',
  physical: true,
  startable: false,
};
const emulator: DeviceInfo = {
  ...phone,
  id: 'android:avd:A',
  kind: 'emulator',
  state: 'offline',
  physical: false,
  startable: true,
};
const watch: DeviceInfo = {
  ...emulator,
  id: 'apple:W',
  providerId: 'apple',
  description: 'watchOS 11',
  state: 'online',
};

test('a batch goes to the consoles of its checkouts, its ends after its words', () => {
  const app = newApp();
  app.folder.workspace = workspace('/a');
  app.tasks.runningTaskIds = ['npm:build', 'worktree:b:npm:test'];
  app.tasks.applyTaskBatch({
    ...nothing,
    output: [said('npm:build', 'one\n'), said('npm:build', 'two\n'), said('worktree:b:npm:test', 'there\n')],
    exits: [{ taskId: 'npm:build', code: 0, cancelled: false }],
  });
  expect(app.tasks.consoleChars).toEqual({
    'tarvik:run': 8 + '\n[exited with code 0]\n'.length,
    'worktree:b:tarvik:run': 6,
  });
  expect(consoleLineCounts('tarvik:run').total).toBe(4);
  // Another project opens: what still runs keeps its words.
  app.folder.moveTo(workspace('/c', 'project:c:'));
  expect(app.tasks.consoleChars).toEqual({ 'worktree:b:tarvik:run': 6 });
  expect(['tarvik:run', 'worktree:b:tarvik:run'].map((id) => consoleLineCounts(id).total)).toEqual([0, 1]);
  app.folder.workspace = workspace('/a');
  expect(app.tasks.runningTaskIds).toEqual(['worktree:b:npm:test']);
  expect(app.tasks.runningHere).toEqual([]);
});

test('a failure that the log on screen does not show is told', () => {
  const app = newApp();
  app.folder.workspace = workspace('/a');
  const fail = (taskId: string, how = {}) => {
    app.notice.flash('');
    app.tasks.finishTask({ taskId, code: 1, cancelled: false, ...how });
    return app.notice.statusMessage;
  };
  expect(['tarvik:run', 'npm/build', 'project:b:npm/build'].map((id) => fail(id))).toEqual([
    'The run failed: see Ledgra',
    'build failed: see Ledgra',
    'build failed in b',
  ]);
  expect([fail('tarvik:commit'), fail('npm/build', { cancelled: true }), fail('npm/build', { code: 0 })]).toEqual([
    '',
    '',
    '',
  ]);
  app.notice.flash('');
  app.tasks.applyTaskBatch({ ...nothing, app: { session: 'tarvik:run', state: 'crashed' } });
  expect(app.notice.statusMessage).toBe('The app has crashed: see Ledgra');
  app.tasks.showRunConsole();
  expect(fail('tarvik:run')).toBe('');
  expect(app.tasks.app).toBeNull();
  filterConsole('tarvik:run', 'nothing has this');
  expect(fail('tarvik:run')).toBe('The run failed, and a filter hides lines that may say why');
  app.folder.moveTo({ ...workspace('/a'), name: 'harbor' });
  app.folder.moveTo(workspace('/b', 'project:b:'));
  expect(fail('npm/build')).toBe('build failed in harbor');
});

test('a second build’s problems take the place of the first one’s', () => {
  const app = newApp();
  const problem = {
    file: '/a/x.rs',
    line: 1,
    column: 1,
    severity: 'error' as const,
    message: 'no',
    source: 'rustc',
    taskId: 'check',
  };
  for (let run = 0; run < 2; run += 1) app.tasks.applyTaskBatch({ ...nothing, resets: ['check'], problems: [problem] });
  expect(app.tasks.problems).toEqual([problem]);
  // They are their checkout's: neither another project's nor the welcome screen's.
  const seenIn = (place: ReturnType<typeof workspace> | null) => {
    app.folder.workspace = place;
    return app.tasks.problemsHere.length;
  };
  expect([seenIn(null), seenIn(workspace('/a')), seenIn(workspace('/b', 'project:b:'))]).toEqual([0, 1, 0]);
  app.tasks.applyTaskBatch({ ...nothing, resets: ['check'] });
  expect(app.tasks.problems).toEqual([]);
});

test('a refused start leaves the running task its Stop, and says why in the console', async () => {
  const app = newApp({ runTask: async () => ({ ok: false, error: '"build" is already running.' }) });
  app.folder.workspace = workspace('/a');
  app.tasks.runningTaskIds = ['build', 'other'];
  await app.tasks.runTask('build');
  expect(app.tasks.runningTaskIds).toEqual(['build', 'other']);
  expect([app.sections.panelVisible, app.sections.bottomView, consoleLineCounts('tarvik:run').total]).toEqual([
    true,
    'run',
    2,
  ]);
});

test('Run clears the log only once it is accepted, and begins anew right after a Stop', async () => {
  let answer = { ok: false, error: 'A run is already in progress in the main checkout. Stop it there first.' };
  const app = newApp({ runProject: async () => answer, cancelTask: async () => {} });
  app.folder.workspace = workspace('/a');
  const run = 'tarvik:run';
  app.tasks.applyTaskBatch({ ...nothing, output: [said('npm:server', 'the reason\n')] });
  expect(await app.runs.runProject()).toEqual(answer);
  expect([consoleLineCounts(run).total, app.tasks.runningTaskIds]).toEqual([2, []]);
  app.tasks.applyTaskBatch({ ...nothing, cleared: [run], output: [said(run, 'Run a\n', 'system')] });
  expect(consoleLineCounts(run).total).toBe(1);

  answer = { ok: true, error: '' };
  await app.runs.runProject();
  expect(await app.runs.runProject()).toEqual({ ok: false, error: 'A run is already in progress.' });
  await app.tasks.cancelTask(run);
  expect(app.tasks.isWanted(run)).toBe(false);
  expect(await app.runs.runProject()).toEqual({ ok: true });
  app.tasks.applyTaskBatch({ ...nothing, exits: [{ taskId: run, code: 0, cancelled: true }] });
  expect([app.tasks.isWanted(run), app.tasks.runningTaskIds]).toEqual([true, [run]]);
});

test('a run that another worktree’s run keeps from starting can take its place', async () => {
  const asked: string[] = [];
  const error = 'A run is already in progress in the fix worktree. Stop it there first.';
  const app = newApp({
    runProject: async () => (
      asked.push('run'),
      asked.includes('worktree:fix:tarvik:run') ? { ok: true } : { ok: false, error }
    ),
    cancelTask: async (id: string) => void asked.push(id),
  });
  app.folder.workspace = workspace('/a');
  app.tasks.runningTaskIds = ['worktree:fix:tarvik:run'];
  expect(await app.runs.runProject()).toEqual({ ok: false, error });
  const { text, offered } = app.reports.current!;
  expect(text).toBe(error);
  await app.reports.run(offered[0]!);
  expect(asked).toEqual(['run', 'worktree:fix:tarvik:run', 'run']);
  expect(app.tasks.isWanted('tarvik:run')).toBe(true);

  // Once the other one has ended there is nothing to stop.
  expect((await app.runs.runProject()).ok).toBe(false);
  expect(app.reports.current).not.toBeNull();
  app.tasks.applyTaskBatch({ ...nothing, exits: [{ taskId: 'tarvik:run', code: 0, cancelled: false }] });
  expect(app.reports.current).toBeNull();
});

test('Stop ends the newest task here, whoever spoke last, then the followed log, and nothing elsewhere', async () => {
  const cancelled: string[] = [];
  const app = newApp({ cancelTask: async (id: string) => void cancelled.push(id) });
  app.folder.workspace = workspace('/b', 'worktree:b:');
  app.tasks.runningTaskIds = ['x', 'worktree:b:y', 'worktree:b:z'];
  await app.runs.stopRunningTask();
  app.tasks.runningTaskIds = ['x', 'worktree:b:y', 'worktree:b:v', 'worktree:b:w'];
  app.tasks.applyTaskBatch({ ...nothing, output: [said('worktree:b:y', 'ready\n')] });
  await app.runs.stopRunningTask();
  expect(app.notice.statusMessage).toBe('Stopping w');
  app.tasks.runningTaskIds = ['x'];
  await app.runs.stopRunningTask();
  expect(cancelled).toEqual(['worktree:b:z', 'worktree:b:w']);
  app.tasks.runningTaskIds = [];
  app.appLog.app = 'dev.harbor';
  await app.runs.stopRunningTask();
  expect([app.appLog.app, app.appLog.paused]).toEqual([null, true]);
});

test('Run and Build start nothing that cleans, deploys or does who knows what', async () => {
  const started: string[] = [];
  const app = newApp({ runTask: async (id: string) => (started.push(id), { ok: true }) });
  app.folder.workspace = workspace('/a');
  const list = (...groups: TaskRow['group'][]) =>
    (app.tasks.tasks = groups.map((group) => ({ id: group, name: group, group, providerId: 'node', cwd: '/a' })));
  list('other', 'clean');
  await app.runs.runPrimaryTask();
  expect(app.notice.statusMessage).toBe('No runnable task in this workspace.');
  await app.runs.runBuildTask();
  expect(app.notice.statusMessage).toBe('No build task in this workspace.');
  list('other', 'test');
  await app.runs.runPrimaryTask();
  expect(started).toEqual(['test']);
});

test('an app without any device is no work for Gradle alone', async () => {
  const started: string[] = [];
  const variant: VariantInfo = {
    id: 'v',
    name: 'debug',
    providerId: 'android',
    providerLabel: 'Android',
    runnable: true,
  };
  const install = { id: 'install', name: 'install', group: 'run', providerId: 'android', cwd: '/a' };
  const toolchains: object[] = [];
  const app = newApp({
    getDevices: async () => [],
    getToolchains: async () => [...toolchains],
    runTask: async (id: string) => (started.push(id), { ok: true }),
  });
  app.folder.workspace = workspace('/a');
  app.devices.variants = [variant];
  app.tasks.tasks = [install as TaskRow];
  await app.runs.runPrimaryTask();
  expect(app.notice.statusMessage).toBe('The Android SDK is not installed.');
  expect(app.screens.column.open).toBe(true);
  // It may be installed while Tarvik runs.
  toolchains.push({ providerId: 'android' });
  await app.runs.runPrimaryTask();
  expect([started, app.notice.statusMessage]).toEqual([[], expect.stringContaining('no device to run on')]);
  // A cross-platform project's own tool may know other places to run.
  app.tasks.tasks = [{ ...install, id: 'run', providerId: 'flutter' } as TaskRow];
  await app.runs.runPrimaryTask();
  expect(started).toEqual(['run']);
});

test('a build that tells the flavours renames the tasks, and offers to go on with one of them', async () => {
  const app = newApp({
    getVariants: async () => ['demoDebug', 'prodDebug'].map(variant),
    getTasks: async () => [{ ...install, description: `:app:install ${app.devices.variants.length}` }],
  });
  const variant = (name: string) =>
    ({ id: name, name, providerId: 'android', module: ':app', buildType: 'debug', runnable: true }) as VariantInfo;
  const install = { id: 'install', name: 'install', group: 'run', providerId: 'android', cwd: '/a' };
  app.folder.workspace = workspace('/a');
  app.devices.variants = [variant('debug')];
  app.tasks.tasks = [install as TaskRow];
  app.tasks.finishTask({ taskId: 'install', code: 1, cancelled: false });
  await expect
    .poll(() => app.reports.current?.offered.map(({ label }) => label))
    .toEqual(['install demoDebug', 'install prodDebug']);
  expect(app.tasks.tasks[0]!.description).toBe(':app:install 2');
});

test('each folder has its own device and variant, and a sensible one before any was chosen', async () => {
  const app = newApp({ getDevices: async () => [watch, emulator, phone] });
  app.folder.workspace = workspace('/a');
  await app.devices.refreshDevices();
  expect(app.devices.selectedDeviceId).toBe(phone.id);
  app.devices.selectDevice(emulator.id);
  app.folder.workspace = workspace('/b');
  app.devices.enterDevices('/b', false);
  expect(app.devices.selectedDeviceId).toBeNull();
  app.folder.workspace = workspace('/a');
  app.devices.enterDevices('/a', false);
  expect(app.devices.selectedDeviceId).toBe(emulator.id);
  app.folder.workspace = workspace('/a-worktree');
  app.devices.enterDevices('/a-worktree', false);
  await app.devices.refreshDevices();
  expect(app.devices.selectedDeviceId).toBe(phone.id);
  // Nobody chose that: the device of the checkout that one comes from goes before it.
  app.devices.enterDevices('/a', false);
  app.devices.enterDevices('/a-worktree', true);
  expect(app.devices.selectedDeviceId).toBe(emulator.id);
});

test('what Run makes is for the chosen device, whatever was chosen for another platform', () => {
  const app = newApp();
  const iphone: DeviceInfo = { ...phone, id: 'apple:1', providerId: 'apple' };
  app.devices.devices = [phone, iphone];
  app.devices.variants = ['android debug', 'android release', 'apple Harbor'].map((id) => {
    return { id, name: id, providerId: id.split(' ')[0], runnable: true } as VariantInfo;
  });
  app.devices.selectVariant('android release');
  const made = [phone, iphone].map(({ id }) => (app.devices.selectDevice(id), app.devices.builtVariant?.id));
  expect(made).toEqual(['android release', 'apple Harbor']);
});

test('a further worktree begins with the newest variant chosen in its repository that it has', async () => {
  let names = ['demoDebug', 'prodDebug'];
  const app = newApp({ getVariants: async () => names.map((id) => ({ id, name: id, runnable: true }) as VariantInfo) });
  const arrive = async (rootPath: string, repository: string) => {
    app.folder.moveTo({ ...workspace(rootPath), repository });
    await app.devices.refreshProject();
    return app.devices.selectedVariant?.id;
  };
  await arrive('/shop', '/shop');
  app.devices.selectVariant('prodDebug');
  expect(await arrive('/notes', '/notes')).toBe('demoDebug');
  expect(await arrive('/shop-fix', '/shop')).toBe('prodDebug');
  names = ['debug'];
  await arrive('/shop-old', '/shop');
  app.devices.selectVariant('debug');
  names = ['demoDebug', 'prodDebug'];
  expect(await arrive('/shop-new', '/shop')).toBe('prodDebug');
  app.devices.selectVariant('demoDebug');
  expect(await arrive('/shop', '/shop')).toBe('prodDebug');
  expect(await arrive('/shop-fix', '/shop')).toBe('demoDebug');
});

test('device and variant go with a worktree that git moves, and are not for the next one in its folder', async () => {
  const main = { path: '/shop', name: 'main', main: true };
  let places: Record<string, string> = { one: '/shop-one', two: '/shop-two' };
  const list = async () => [main, ...Object.entries(places).map(([record, path]) => ({ path, name: record, record }))];
  const app = newApp({
    getDevices: async () => [phone, emulator],
    getVariants: async () => ['demo', 'prod'].map((id) => ({ id, name: id, runnable: true }) as VariantInfo),
    worktrees: { list, follow: async () => {} },
  });
  const arrive = async (rootPath: string) => {
    app.folder.moveTo({ ...workspace(rootPath), repository: '/shop' });
    await app.devices.refreshProject();
    return [app.devices.selectedDeviceId, app.devices.selectedVariant?.id];
  };
  await arrive('/shop');
  app.worktrees.enterProject('/shop', '/shop');
  await app.worktrees.refreshWorktrees();
  await arrive('/shop-one');
  app.devices.selectDevice(emulator.id);
  app.devices.selectVariant('demo');
  app.devices.noteVariantUse('demo');
  await arrive('/shop-two');
  app.devices.selectDevice(phone.id);
  app.devices.selectVariant('prod');

  await arrive('/shop');
  places = { one: '/shop-two', two: '/shop-one' };
  await app.worktrees.refreshWorktrees();
  expect(await arrive('/shop-one')).toEqual([phone.id, 'prod']);
  expect(await arrive('/shop-two')).toEqual([emulator.id, 'demo']);
  expect(app.devices.variantUses).toEqual({ demo: 1 });

  // The first was removed, and a new one made in its folder.
  await arrive('/shop');
  places = { two: '/shop-one' };
  await app.worktrees.refreshWorktrees();
  places = { two: '/shop-one', three: '/shop-two' };
  await app.worktrees.refreshWorktrees();
  expect(await arrive('/shop-two')).toEqual([phone.id, 'prod']);
});

test('Run stays on its checkout’s device, until that is gone or somebody chooses another', async () => {
  let listed = [phone, emulator];
  const app = newApp({ getDevices: async () => listed, runProject: async () => ({ ok: true }) });
  const arrive = async (rootPath: string) => {
    app.folder.moveTo(workspace(rootPath), { sameRepository: true });
    await app.devices.refreshDevices();
    return app.devices.selectedDeviceId;
  };
  expect(await arrive('/main')).toBe(phone.id);
  const running = app.runs.runProject();
  // The window does not wait for the run to begin.
  await arrive('/fix');
  app.devices.selectDevice(emulator.id);
  await running;
  expect(await arrive('/main')).toBe(phone.id);
  expect(await arrive('/fix')).toBe(emulator.id);

  listed = [emulator];
  expect(await arrive('/main')).toBe(emulator.id);
  listed = [phone, emulator];
  await arrive('/fix');
  expect(await arrive('/main')).toBe(phone.id);
  app.devices.selectDevice(emulator.id);
  await arrive('/fix');
  expect(await arrive('/main')).toBe(emulator.id);
});

test('a device that does not start says so where it stands', async () => {
  const app = newApp({ startDevice: async () => ({ ok: false, error: '' }), getDevices: async () => [emulator] });
  await app.devices.refreshDevices();
  const starting = app.devices.startDevice(emulator.id);
  expect(app.devices.deviceState(emulator)).toBe('booting');
  await starting;
  expect(app.devices.deviceState(emulator)).toBe('offline');
  expect(app.devices.deviceErrors.get(emulator.id)).toBe('The device could not be started.');
});

test('an emulator that is ending is told so once', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let now: DeviceInfo = { ...emulator, state: 'online', startable: false };
  let error = 'It does not answer.';
  const stopDevice = vi.fn(async () => (error ? { ok: false as const, error } : { ok: true as const }));
  const app = newApp({ stopDevice, getDevices: async () => [now] });
  await app.devices.refreshDevices();
  const rests = () => app.devices.stoppingDevices.has(emulator.id);
  await app.devices.stopDevice(emulator.id);
  expect([rests(), app.devices.deviceErrors.get(emulator.id)]).toEqual([false, error]);

  error = '';
  await Promise.all([app.devices.stopDevice(emulator.id), app.devices.stopDevice(emulator.id)]);
  await vi.advanceTimersByTimeAsync(5_000);
  await app.devices.stopDevice(emulator.id);
  expect([rests(), stopDevice.mock.calls.length]).toEqual([true, 2]);
  now = emulator;
  await vi.advanceTimersByTimeAsync(5_000);
  expect([rests(), app.devices.deviceErrors.size]).toEqual([false, 0]);
});

test('a device or variant that one picks on the way to another worktree is chosen there', async () => {
  const variants = ['demo', 'prod'].map((id) => ({ id, name: id, runnable: true }) as VariantInfo);
  const app = newApp({ getDevices: async () => [phone, emulator], getVariants: async () => variants });
  for (const root of ['/shop-fix', '/shop']) {
    app.folder.moveTo(workspace(root));
    await app.devices.refreshProject();
    app.devices.selectDevice(phone.id);
    app.devices.selectVariant('demo');
  }
  app.worktrees.rows = [{ path: '/shop-fix', name: 'fix' } as WorktreeRow];
  const target = { root: '/shop-fix', row: '/shop-fix', name: 'fix', isAwaited: true };
  app.folder.setOut(target);
  app.devices.pickDevice(emulator.id);
  app.devices.pickVariant('prod');
  app.folder.moveTo(workspace('/shop-fix'));
  app.folder.endMove(target);
  await app.devices.refreshProject();
  expect([app.devices.selectedDeviceId, app.devices.selectedVariant?.id]).toEqual([emulator.id, 'prod']);
  app.folder.moveTo(workspace('/shop'));
  expect([app.devices.selectedDeviceId, app.devices.selectedVariantId]).toEqual([phone.id, 'demo']);
});

test('an app that comes into the open folder with all its files at once can be run there', async () => {
  let variants: VariantInfo[] = [];
  const getDevices = async () => (variants.length > 0 ? [phone] : []);
  const app = newApp({ getDevices, getVariants: async () => variants });
  app.folder.moveTo(workspace('/a'));
  await app.devices.refreshProject();
  variants = [{ id: 'debug', name: 'debug', runnable: true } as VariantInfo];
  app.folder.changed.tell({ paths: [], bulk: true, count: 200 });
  await expect.poll(() => [app.runs.deploys, app.devices.selectedDevice?.id]).toEqual([true, phone.id]);
});

test('what changes during a sync is not lost: a saved build file, a download that is over', async () => {
  let stale = false;
  const app = newApp({
    syncWorkspace: async () => {
      stale = app.devices.gradleStale;
      app.devices.noteBuildFiles(['/a/gradle/libs.versions.toml'], false);
      app.tasks.applyTaskBatch({ ...nothing, exits: [{ taskId: 'gradle-sync', code: 0, cancelled: false }] });
      return { ok: true, variants: 1, syncMs: 1, dependencies: ['gradle-sync', 'gradle-sync-2'] };
    },
  });
  app.folder.workspace = workspace('/a');
  app.devices.noteBuildFiles(['/a/readme.md'], false);
  expect(app.devices.gradleStale).toBe(false);
  app.devices.noteBuildFiles(['/a/build.gradle'], false);
  const [first, second] = await Promise.all([app.devices.syncGradle(), app.devices.syncGradle()]);
  // Run pressed meanwhile waits for what is being read.
  expect([first, second, stale, app.devices.gradleStale]).toEqual([true, false, true, true]);
  expect(app.tasks.runningTaskIds).toEqual(['gradle-sync-2']);
  expect(app.notice.statusMessage).toBe('Synced: 1 variant. Resolving dependencies.');
});
