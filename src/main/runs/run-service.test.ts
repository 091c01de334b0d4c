import { appendFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { core } from '../../core/core.ts';
import { scratchRepository } from '../../core/git/scratch-repository.ts';
import { FakeTools, GRADLEW } from '../../core/workspace/fake-tools.ts';
import { scratchProject } from '../../core/workspace/scratch-project.ts';
import { RUN_SESSION_ID } from '../../shared/consoles.ts';
import { Devices } from '../devices/devices.ts';
import { createTasks } from '../tasks/tasks.ts';
import { WorkspaceService } from '../workspace/workspace-service.ts';
import type { Planned, RunRequest } from './run.ts';
import { RunService } from './run-service.ts';

const PROJECT = {
  'settings.gradle': "include ':app', ':core'",
  'app/build.gradle': "plugins { id 'com.android.application' }\nandroid { namespace 'dev.harbor' }",
  'core/build.gradle': "plugins { id 'com.android.library' }",
  gradlew: GRADLEW,
  'Main.kt': '',
};

const tasks = createTasks(() => core, { push: () => {} });
let tools: FakeTools;
let devices: Devices;
let workspace: WorkspaceService;
let service: RunService;
let root: string;
let phases: string[];
let cleared: string[];
/** The checkout in the window. */
let shown: string;
/** The console's last line before a test. */
let beginning: number;

beforeEach(async () => {
  tools = new FakeTools();
  const env = { ...tools.env, HOME: tools.folder, ANDROID_SDK_ROOT: '' };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  core.forgetToolchains();
  phases = [];
  cleared = [];
  shown = RUN_SESSION_ID;
  beginning = lines();
  devices = new Devices(() => core, {
    simulatorHelper: join(tools.folder, 'helper'),
    xcrun: join(tools.folder, 'bin/xcrun'),
  });
  workspace = new WorkspaceService(() => core, devices);
  service = new RunService({
    native: () => core,
    stream: tasks.stream,
    shownConsole: () => shown,
    clear: (console) => cleared.push(console),
    lookAgain: (target) => devices.lookAgain(target),
    bootTarget: (target) => devices.bootTarget(target),
    claimSimulator: (udid, booting) => devices.claimSimulator(udid, booting),
    readGradleAnswer: (projectRoot, output) => workspace.readGradleAnswer(projectRoot, output),
    progress(progress) {
      phases.push(progress.phase);
      tasks.monitor.progress(progress);
    },
    xcodebuild: join(tools.folder, 'bin/xcodebuild'),
  });
});
beforeAll(() => tasks.stream.pump());

afterEach(async () => {
  await service.stop();
  await devices.stopInsideEmulators();
  tools.remove();
  vi.unstubAllEnvs();
});

async function open(files: Record<string, string> = PROJECT): Promise<void> {
  root = scratchProject(files);
  await workspace.open(root);
}

async function plan(mode: 'run' | 'build' = 'run', session = RUN_SESSION_ID, home = 'harbor'): Promise<Planned> {
  const planned = await workspace.planRun(mode);
  const place = { folder: root, session, home: { name: home, path: home } };
  return 'plan' in planned ? { plan: { ...planned.plan, ...place } } : planned;
}

const planned = async (...wanted: Parameters<typeof plan>) => ((await plan(...wanted)) as { plan: RunRequest }).plan;

/** What the console says, without the folders of this test. */
const said = () =>
  tasks.logs
    .tail(RUN_SESSION_ID, { count: 999, after: beginning })
    .lines.map((line) => line.text.replaceAll(root, '~').replaceAll(tools.folder, '~'))
    .filter(Boolean);
const says = async (filter: string, after = beginning) => {
  const heard = await tasks.logs.waitForLine(RUN_SESSION_ID, { count: 1, filter, after }, 60_000);
  if (!heard) throw new Error(`Nothing says "${filter}":\n${said().join('\n')}`);
};
const lines = () => tasks.logs.tail(RUN_SESSION_ID, { count: 0 }).last;

test('an emulator is started, gets the app, and its log is followed through restarts until Stop', async () => {
  await open();
  tools.defineEmulator('Pixel_9');
  tools.write('slow-boot', '');
  await devices.getDevices();
  devices.setSelectedDevice('android:avd:Pixel_9');
  expect(await service.start(await planned())).toEqual({ ok: true });
  expect(service.isRunning).toBe(true);
  await says('said by 100');
  expect(service.followedApp(RUN_SESSION_ID)).toBe('dev.harbor.debug');
  tools.write('process', '200');
  await says('said by 200');
  rmSync(join(tools.folder, 'process'));
  await says('Waiting for it to start again');
  expect(tasks.stream.shownIds()).toEqual([RUN_SESSION_ID]);

  service.cancel('worktree:other:tarvik:run');
  expect(service.isRunning).toBe(true);
  service.cancel(RUN_SESSION_ID);
  await says('[stopped]');
  expect(said()).toEqual([
    `Run ${root.split('/').at(-1)} · debug on Pixel 9`,
    '▸ Starting Pixel 9',
    '▸ Waiting for Pixel 9',
    'emulator-5554 is ready.',
    '▸ Installing debug',
    '~/gradlew :app:installDebug',
    '> Task :app:installDebug emulator-5554',
    '▸ Launching dev.harbor.debug',
    'dev.harbor.debug/.Main started on emulator-5554.',
    '▸ Log for dev.harbor.debug, process 100',
    '01-02 03:04:05.678  1  1 I App: said by 100',
    '▸ Log for dev.harbor.debug, process 200',
    '01-02 03:04:05.678  1  1 I App: said by 200',
    'dev.harbor.debug stopped. Waiting for it to start again.',
    '[stopped]',
  ]);
  // Once more when the app was closed.
  expect(phases).toEqual(['starting', 'booting', 'building', 'launching', 'running', 'running', 'stopped']);
  expect(core.taskRunningIds()).toEqual([]);
});

test.each<[string, { mode?: 'build'; variant?: string; phone?: object; before?: () => void }, string[]]>([
  [
    'a phone that is locked',
    { phone: { state: 'unauthorized' } },
    ['Pixel 9 is not available. Unlock it, and accept the USB debugging prompt if it appears.', '[failed]'],
  ],
  [
    'a phone whose port is not ours',
    { phone: { state: 'no-permissions' } },
    ['Pixel 9 is not available. No permissions (user in plugdev group; are your udev rules wrong?).', '[failed]'],
  ],
  ['a phone that starts', { phone: { booted: false } }, ['Pixel 9 is not ready to install onto.', '[failed]']],
  [
    'a library',
    { variant: '.:core:debug' },
    ['debug belongs to a library module, which has no app to launch.', '[failed]'],
  ],
  [
    'a build that fails',
    { before: () => writeFileSync(join(root, 'broken'), '') },
    ['e: file://~/Main.kt:1:2 Unresolved reference: x', ':app:installDebug failed with exit code 1.', '[failed]'],
  ],
  [
    'a project without its Gradle',
    { before: () => rmSync(join(root, 'gradlew')) },
    ['▸ Installing debug', 'The project has no gradlew. Make it with: gradle wrapper', '[failed]'],
  ],
  [
    'no package',
    { before: () => writeFileSync(join(root, 'lost'), '') },
    [':app:installDebug finished, but Tarvik could not find the APK it produced.', '[failed]'],
  ],
  [
    'an app without a window',
    { before: () => tools.write('no-activity', '') },
    ['dev.harbor.debug has no activity that a launcher could open.', '[failed]'],
  ],
  [
    'an app that does not start',
    { before: () => tools.write('no-start', '') },
    ['Error: Activity class does not exist.', '[failed]'],
  ],
  [
    'a build alone',
    { mode: 'build' },
    ['> Task :app:assembleDebug R5', 'Built ~/app/build/outputs/apk/debug/app.apk', '[done]'],
  ],
  ['a build of a library', { mode: 'build', variant: '.:core:release' }, ['> Task :app:assembleRelease R5', '[done]']],
])('%s is told in its own words', async (_, { mode, variant, phone, before }, end) => {
  await open();
  tools.connect('R5', phone);
  devices.setSelectedDevice('android:R5');
  workspace.setSelectedVariant(variant ?? null);
  before?.();
  expect(await service.start(await planned(mode))).toEqual({ ok: true });
  await says(end.at(-1)!);
  expect(said().slice(-end.length)).toEqual(end);
  const failed = end.at(-1) === '[failed]';
  expect(tasks.monitor.state).toMatchObject(
    failed ? { phase: 'failed', error: end.at(-2)!.replace('~', root) } : { phase: 'succeeded', error: null },
  );
  expect(service.isRunning).toBe(false);
});

test('flavours that only a plugin knows become a choice, kept until a build file changes', async () => {
  await open({
    ...PROJECT,
    'settings.gradle': `includeBuild 'logic'\n${PROJECT['settings.gradle']}`,
    flavours: 'Demo Prod',
  });
  tools.connect('R5');
  devices.setSelectedDevice('android:R5');
  const apps = async () => (await workspace.getVariants()).filter(({ runnable }) => runnable).map(({ name }) => name);
  expect(await apps()).toEqual(['debug', 'release']);
  await service.start(await planned());
  await says('[failed]');
  expect(said().at(-2)).toBe('debug is built as demoDebug or prodDebug. Choose one of them, and run again.');
  expect(await apps()).toEqual(['demoDebug', 'prodDebug', 'release']);

  workspace.setSelectedVariant('.:app:prodDebug');
  await service.start(await planned());
  await says('said by 100');
  expect(service.followedApp(RUN_SESSION_ID)).toBe('dev.harbor.prodDebug');
  service.cancel();
  await says('[stopped]');
  const source = { paths: [join(root, 'logic/src/Flavours.kt')], bulk: false, count: 1 };
  workspace.noteChanges(source);
  expect(await apps()).toEqual(['demoDebug', 'prodDebug', 'debug', 'release']);

  // It is gone: what Gradle has now is asked for anew, and one flavour alone leaves nothing to choose.
  writeFileSync(join(root, 'flavours'), 'Free');
  await service.start(await planned());
  await expect.poll(() => service.isRunning).toBe(false);
  expect(await apps()).toEqual(['demoDebug', 'debug', 'release']);
  workspace.setSelectedVariant('.:app:debug');
  const before = lines();
  await service.start(await planned());
  await says('Log for dev.harbor.freeDebug', before);
});

test('Stop ends a run wherever it is, with all its programs, and the next one begins', async () => {
  await open();
  tools.connect('emulator-5554', { avd: 'Pixel_9', booted: false });
  await devices.getDevices();
  devices.setSelectedDevice('android:avd:Pixel_9');
  const stopAfter = async (text: string) => {
    const before = lines();
    expect(await service.start(await planned())).toEqual({ ok: true });
    await says(text, before);
    service.cancel();
    await says('[stopped]', before);
    expect(said().slice(-2)).toEqual(['Stopped.', '[stopped]']);
    expect([service.isRunning, core.taskRunningIds()]).toEqual([false, []]);
  };
  await stopAfter('▸ Waiting for');
  tools.connect('emulator-5554', { avd: 'Pixel_9' });
  await devices.getDevices();
  tools.fail('adb', 'adb: failed to start daemon');
  await stopAfter('adb: failed to start daemon');
  tools.mend('adb');
  writeFileSync(join(root, 'slow'), '');
  await stopAfter('> Task');
  // Whoever starts at once waits for that end, and may change their mind meanwhile.
  await service.start(await planned());
  await says('> Task', lines() - 2);
  service.cancel();
  const next = service.start(await planned());
  service.cancel(RUN_SESSION_ID);
  expect(await next).toEqual({ ok: false, error: 'The run was stopped.' });
  await service.start(await planned());
  service.cancel();
  rmSync(join(root, 'slow'));
  const before = lines();
  expect(await service.start(await planned())).toEqual({ ok: true });
  await says('said by 100', before);
});

test('one run at a time: whoever is refused learns where the other one is', async () => {
  await open();
  tools.connect('R5');
  devices.setSelectedDevice('android:R5');
  writeFileSync(join(root, 'slow'), '');
  const refused = async (session: string, home: string) => service.start(await planned('run', session, home));
  const busy = (place = '') => ({ ok: false, error: `A run is already in progress${place}` });

  await service.start(await planned('run', 'worktree:feature:tarvik:run'));
  expect(await refused(RUN_SESSION_ID, 'harbor')).toEqual(busy(' in the feature worktree. Stop it there first.'));
  expect(await refused('worktree:feature:tarvik:run', 'harbor')).toEqual(busy('.'));
  service.cancel();
  await expect.poll(() => service.isRunning).toBe(false);
  await service.start(await planned());
  expect(await refused('worktree:feature:tarvik:run', 'harbor')).toEqual(
    busy(' in the main checkout. Stop it there first.'),
  );
  expect(await refused('project:shop:tarvik:run', 'shop')).toEqual(
    busy(' in the harbor project. Stop it there first.'),
  );
});

test('a run whose worktree others have removed makes room for the next one; a moved worktree keeps its own', async () => {
  await open();
  tools.connect('R5');
  devices.setSelectedDevice('android:R5');
  const repository = scratchRepository();
  repository.commit('first');
  const [fix, moved] = [`${repository.root}-fix`, `${repository.root}-moved`];
  repository.git('worktree', 'add', '--quiet', fix);
  await service.start({ ...(await planned('run', 'worktree:gone:tarvik:run')), folder: fix });
  repository.git('worktree', 'move', fix, moved);
  expect(await service.start(await planned())).toMatchObject({ ok: false });
  repository.git('worktree', 'remove', moved);
  expect(await service.start(await planned())).toEqual({ ok: true });
  await says('said by 100');

  // Nobody tells git that a folder was deleted.
  service.cancel();
  repository.git('worktree', 'add', '--quiet', moved);
  await service.start({ ...(await planned('run', 'worktree:gone:tarvik:run')), folder: moved });
  rmSync(moved, { recursive: true });
  expect(await service.start(await planned())).toEqual({ ok: true });
  await says('said by 100');
});

test('the log of an app that runs anyway is followed, and never by two readers or for nobody', async () => {
  await open();
  tools.connect('R5');
  const reason = async () => {
    const answer = await service.attach(plan());
    return answer.ok ? answer.app : answer.reason;
  };
  expect(await reason()).toBe('Choose a device to run on first.');
  devices.setSelectedDevice('android:R5');
  // As the script says, until a build says more.
  expect(await reason()).toBe('dev.harbor');
  await says('Waiting for dev.harbor to start.');
  expect(tasks.stream.shownIds()).toEqual([]);
  tools.write('process', '7');
  await says('said by 7');
  expect(tasks.stream.shownIds()).toEqual([]);
  const reading = core.taskRunningIds();
  expect(await reason()).toBe('dev.harbor');
  expect(core.taskRunningIds()).toEqual(reading);

  const late = service.attach(plan());
  service.detach();
  expect(await late).toEqual({ ok: false, reason: 'The log is no longer wanted.' });
  expect(service.followedApp(RUN_SESSION_ID)).toBeNull();

  const before = lines();
  expect(await service.attach(plan())).toMatchObject({ ok: true });
  tools.write('process', '8');
  await says('said by 8', before);
  expect(said().slice(-2)).toEqual(['▸ Log for dev.harbor, process 8', expect.stringContaining('said by 8')]);

  await service.start(await planned());
  await says('said by 100', before);
  expect(await reason()).toBe('A run is following the log.');
  expect(core.taskRunningIds()).toHaveLength(1);
});

test('an app that dies at its start says why, and a later one is read from its first line', async () => {
  await open();
  tools.connect('R5');
  devices.setSelectedDevice('android:R5');
  const line = (text: string) => `01-02 03:04:05.678  100  100 E AndroidRuntime: ${text}`;
  const trace = [
    'FATAL EXCEPTION: main',
    'Process: dev.harbor.debug, PID: 100',
    'java.lang.RuntimeException: Unable to start',
  ];
  const crash = [...trace, '\tat a.B.c(B.kt:1)', 'Caused by: java.lang.IllegalStateException: No key', '\t... 12 more'];
  tools.write('dies', crash.map((text) => `${line(text)}\n`).join(''));
  await service.start(await planned());
  await says('Waiting for it to start again');
  expect(said().slice(-8)).toEqual([
    '▸ Log for dev.harbor.debug, process 100',
    ...crash.map(line),
    'dev.harbor.debug stopped. Waiting for it to start again.',
  ]);
  expect(tasks.monitor.state).toMatchObject({ phase: 'running', ended: true });
  expect([tasks.monitor.crash, tasks.monitor.app?.state]).toEqual([
    'java.lang.IllegalStateException: No key',
    'crashed',
  ]);
  tools.write('log-200', `${line('first words')}\n`);
  tools.write('process', '200');
  await says('said by 200');
  expect(said().at(-2)).toBe(line('first words'));
  expect(tasks.monitor.state).toMatchObject({ phase: 'running', ended: false });
  // Closed by hand, it has not crashed again.
  rmSync(join(tools.folder, 'process'));
  await expect.poll(() => tasks.monitor.app?.state).toBe('ended');
  tools.write('process', '250');
  await expect.poll(() => tasks.monitor.app?.state).toBe('running');

  // A build ends no app: its log goes on. What a stopped run left is passed over.
  service.cancel();
  await service.attach(plan());
  await service.start(await planned('build'));
  await says('[done]');
  const silent = lines();
  await service.attach(plan());
  tools.write('process', '300');
  await says('said by 300', silent);
  await service.start(await planned('build'));
  await says('[done]', silent);
  const built = lines();
  await service.attach(plan());
  await says('said by 300', built);
  expect(said().filter((text) => text.includes('said by 200'))).toHaveLength(1);
});

test('each worktree’s log is whole, whichever the window was in, and says whose app it shows', async () => {
  await open();
  tools.connect('R5');
  devices.setSelectedDevice('android:R5');
  const feature = 'worktree:fix:tarvik:run';
  const heardThere = () => tasks.logs.tail(feature, { count: 99 }).lines.map((line) => line.text);
  const line = (text: string) => `01-02 03:04:06.000  1  1 E App: ${text}`;
  const starts = (pid: number, at: string) =>
    appendFileSync(join(tools.folder, 'starts'), `${at}  1  1 I am_proc_start: [0,${pid},1,dev.harbor.debug,a,{b}]\n`);
  await service.start(await planned());
  await says('said by 100');

  // The run here goes on, and is in nobody else's way.
  shown = feature;
  expect(await service.attach(plan('run', feature))).toEqual({ ok: true, app: 'dev.harbor.debug' });
  await expect.poll(heardThere).toContainEqual(expect.stringContaining('said by 100'));
  expect(heardThere().slice(0, 3)).toEqual([
    '',
    'This is the app of the main checkout, which ran it last.',
    '▸ Log for dev.harbor.debug, process 100',
  ]);
  expect([service.followedApp(feature), service.isRunning]).toEqual(['dev.harbor.debug', true]);

  // It makes room. Meanwhile the app crashes, is opened twice, and then the other one takes its place.
  service.cancel(RUN_SESSION_ID);
  await says('[stopped]');
  const left = lines();
  tools.write('log-100', `${line('why')}\n`);
  // Midnight has made another year of it.
  starts(150, '01-01 00:00:00.000');
  tools.write('log-150', `${line('again')}\n`);
  await service.start(await planned('run', feature));
  await expect.poll(() => service.followedApp(feature)).toBe('dev.harbor.debug');
  service.cancel(feature);
  await expect.poll(() => service.isRunning).toBe(false);
  starts(200, '01-01 00:00:01.000');
  tools.write('process', '200');
  shown = RUN_SESSION_ID;
  await service.attach(plan());
  await says('said by 200', left);
  expect(said().slice(-7)).toEqual([
    '[stopped]',
    line('why'),
    '▸ Log for dev.harbor.debug, process 150',
    line('again'),
    'This is the app of the fix worktree, which ran it last.',
    '▸ Log for dev.harbor.debug, process 200',
    expect.stringContaining('said by 200'),
  ]);

  // Whoever had enough of it does not get what it said since.
  service.detach(true);
  const dropped = lines();
  tools.write('log-200', `${line('unwanted')}\n`);
  await service.attach(plan());
  await says('said by 200', dropped);
  expect(said().filter((text) => text.includes('unwanted'))).toEqual([]);
});

test('a phone that is unplugged is missed, and its log goes on with it', async () => {
  await open();
  tools.connect('R5');
  devices.setSelectedDevice('android:R5');
  await service.start(await planned());
  await says('said by 100');
  tools.disconnect('R5');
  await says('is gone');
  const gone = lines();
  tools.connect('R5');
  await says('said by 100', gone);
  expect(said().slice(-3)).toEqual([
    'Pixel 9 is gone. Waiting for it to come back.',
    'Pixel 9 is back.',
    expect.stringContaining('said by 100'),
  ]);

  // Stopped meanwhile, it begins with the app's next start, also when nobody could see that.
  tools.disconnect('R5');
  await says('is gone', gone + 2);
  service.cancel();
  await says('[stopped]');
  const stopped = lines();
  tools.connect('R5');
  tools.write('process', '200');
  expect(await service.attach(plan())).toMatchObject({ ok: true });
  await says('said by 200', stopped);
});

test('the log of an emulator goes on with it at another port, and never with the emulator that has its own', async () => {
  await open();
  tools.write('process', '100');
  tools.connect('emulator-5554', { avd: 'Tablet' });
  await devices.getDevices();
  devices.setSelectedDevice('android:avd:Tablet');
  expect(await service.attach(plan())).toMatchObject({ ok: true });
  await says('said by 100');
  tools.disconnect('emulator-5554');
  tools.connect('emulator-5554', { avd: 'Phone' });
  tools.write('process', '200');
  // A reader ends with the connection that it reads from.
  process.kill(Number(readFileSync(join(tools.folder, 'reader'), 'utf8')));
  await says('Tablet is gone. Waiting for it to come back.');
  tools.connect('emulator-5556', { avd: 'Tablet' });
  await says('said by 200');
  expect(tools.calls().filter((call) => /emulator-5554 logcat .*--pid 200/.test(call))).toEqual([]);
  expect(await service.start(await planned())).toEqual({ ok: true });
  await says('> Task :app:installDebug emulator-5556');
});

test('of an app with two launcher activities the first is started, without a question on the device', async () => {
  await open();
  tools.connect('R5');
  const own = ['dev.harbor.debug/.Main', 'dev.harbor.debug/leaks.Launcher'];
  tools.write(
    'activities',
    ['2 activities found:', ...own.flatMap((one) => ['priority=0 match=0x108000', one])].join('\n  '),
  );
  devices.setSelectedDevice('android:R5');
  await service.start(await planned());
  await says('dev.harbor.debug/.Main started on R5.');
});

test('a device that cannot tell the processes apart shows everything', async () => {
  await open();
  tools.connect('R5');
  tools.write('old-logcat', '');
  devices.setSelectedDevice('android:R5');
  await service.start(await planned());
  await says('showing everything');
  await says('said by 1');
  expect(tools.calls().filter((call) => /logcat (?!-d)/.test(call))).toEqual([
    'adb -s R5 logcat --pid 100',
    'adb -s R5 logcat -T 1',
  ]);
});

test('an Apple app is built, installed and started on a simulator, or the reason is told', async () => {
  await open({ 'App.xcodeproj/project.pbxproj': '' });
  tools.write('schemes.json', '{"project":{"schemes":["Harbor"],"configurations":["Debug"]}}');
  const simulator = { udid: 'A-1', name: 'iPhone 16', state: 'Shutdown' };
  const runtime = 'com.apple.CoreSimulator.SimRuntime.iOS-18-2';
  tools.write('simulators.json', JSON.stringify({ devices: { [runtime]: [simulator] } }));
  devices.setSelectedDevice('apple:A-1');
  await service.start(await planned());
  await says('[failed]');
  expect(said().at(-2)).toBe('Harbor built, but it produces no app bundle to install.');

  const buildSettings = {
    WRAPPER_EXTENSION: 'app',
    TARGET_BUILD_DIR: '/products',
    FULL_PRODUCT_NAME: 'Harbor.app',
    PRODUCT_BUNDLE_IDENTIFIER: 'dev.harbor',
  };
  tools.write('settings.json', JSON.stringify([{ buildSettings }]));
  tools.calls();
  await service.start(await planned());
  await says('[done]');
  expect(said().slice(-4)).toEqual([
    '▸ Installing Harbor.app',
    '▸ Launching dev.harbor',
    'dev.harbor started on iPhone 16.',
    '[done]',
  ]);
  const build = '-project App.xcodeproj -scheme Harbor -configuration Debug -destination id=A-1';
  expect(tools.calls().filter((call) => !call.includes(' list '))).toEqual([
    'xcrun simctl boot A-1',
    'open -a Simulator --args -CurrentDeviceUDID A-1',
    'xcrun simctl bootstatus A-1',
    `xcodebuild ${build} build`,
    `xcodebuild ${build} -showBuildSettings -json`,
    'xcrun simctl install A-1 /products/Harbor.app',
    'xcrun simctl launch A-1 dev.harbor',
  ]);
});
