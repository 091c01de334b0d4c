import { flushSync } from 'svelte';
import { beforeEach, expect, test } from 'vitest';
import type { AppLogStart } from '../../shared/runs.ts';
import { newApp } from '../state/testing.ts';
import { parseFollowing, resumeStep, withFollowing } from './followed-apps.ts';

const STORED = 'tarvik.ledgra.following';
const phone = { id: 'android:R5', name: 'Pixel', kind: 'device', state: 'online', providerId: 'android' };
const debug = { id: '.:app:debug', name: 'debug', providerId: 'android', runnable: true };
const workspace = (rootPath: string) => ({ rootPath, name: 'x', projects: [], detectionMs: 1, taskPrefix: '' });

let asked: unknown[];
let answers: ((answer: AppLogStart) => void)[];

beforeEach(() => {
  localStorage.clear();
  asked = [];
  answers = [];
});

function open(root = '/a') {
  const app = newApp({
    attachAppLog: () => {
      asked.push('attach');
      return new Promise((resolve) => answers.push(resolve));
    },
    detachAppLog: (dropped: boolean) => asked.push(dropped ? 'drop' : 'detach'),
    runProject: async () => ({ ok: true }),
  });
  app.folder.moveTo(workspace(root));
  asked.length = 0;
  const settled = () => new Promise((resolve) => setTimeout(resolve));
  const connect = (state = 'online') => {
    app.devices.devices = [{ ...phone, state }] as typeof app.devices.devices;
    app.devices.selectedDeviceId = phone.id;
    app.devices.variants = [debug] as typeof app.devices.variants;
  };
  return { app, connect, settled };
}

test('a failure is told where the log goes on with what the app says', () => {
  const { app, connect } = open();
  app.tasks.showRunConsole();
  const fail = () => {
    app.notice.flash('');
    app.tasks.finishTask({ taskId: 'tarvik:run', code: 1, cancelled: false });
    return app.notice.statusMessage;
  };
  expect(fail()).toBe('');
  connect();
  expect(fail()).toBe('The run failed: Ledgra says why');
  app.appLog.pause();
  expect(fail()).toBe('');
});

test('a log is given back once, when its device is there, and its app remembered by folder', async () => {
  localStorage.setItem(STORED, JSON.stringify([['/a', 'android:R5\n.:app:debug']]));
  const { app, connect, settled } = open();
  app.appLog.start();
  connect('offline');
  flushSync();
  expect(asked).toEqual([]);
  connect();
  flushSync();
  expect(asked).toEqual(['attach']);
  answers[0]!({ ok: true, app: 'dev.harbor' });
  await settled();
  expect(app.appLog.app).toBe('dev.harbor');

  app.appLog.pause();
  // Also when the log is put away and opened again.
  for (let press = 0; press < 2; press += 1) app.docks.toggle('run');
  expect([app.appLog.wanted, localStorage.getItem(STORED)]).toEqual([null, '[]']);
  app.devices.selectVariant(debug.id);
  expect(app.appLog.wanted).not.toBeNull();
  flushSync();
  expect(asked).toEqual(['attach', 'drop']);
});

test('only the newest wish about the log counts', async () => {
  const { app, connect, settled } = open();
  connect();
  void app.appLog.attach();
  app.appLog.detach();
  answers[0]!({ ok: true, app: 'late' });
  await settled();
  expect(app.appLog.app).toBeNull();

  void app.appLog.attach();
  void app.appLog.attach();
  expect(asked).toEqual(['attach', 'detach', 'attach', 'attach']);
  answers[2]!({ ok: true, app: 'dev.harbor' });
  answers[1]!({ ok: false, reason: 'The log is no longer wanted.' });
  await settled();
  expect(app.appLog.app).toBe('dev.harbor');
});

test('what was stored is checked, and the folder followed longest ago makes room', () => {
  const stored = [['/a', 'x'], ['/b'], ['/c', ''], [1, 'x'], ['/d', 'x'.repeat(1_001)], ['/e', 'y'], ['/a', 'z']];
  expect([...parseFollowing(JSON.stringify(stored))]).toEqual([
    ['/e', 'y'],
    ['/a', 'z'],
  ]);
  for (const text of [null, '{', '{}']) expect(parseFollowing(text).size).toBe(0);
  let following = parseFollowing(null);
  for (let at = 0; at <= 50; at += 1) following = withFollowing(following, `/${at}`, 'x');
  expect([following.size, following.has('/0')]).toEqual([50, false]);
  expect(withFollowing(following, '/7', null).has('/7')).toBe(false);
  const now = { running: false, attached: false, remembered: 'x', app: 'x' };
  expect([now, { ...now, app: null }, { ...now, remembered: null }].map(resumeStep)).toEqual([
    'attach',
    'wait',
    'done',
  ]);
});

test('Run pressed before the devices are listed still runs the app', async () => {
  let list = (_: unknown[]) => {};
  const started: string[] = [];
  const app = newApp({
    getDevices: () => new Promise((resolve) => (list = resolve)),
    getVariants: async () => [debug],
    getTasks: async () => [{ id: 'install', name: 'install', group: 'run' }],
    runTask: async () => (started.push('task'), { ok: true }),
    runProject: async () => (started.push('app'), { ok: true }),
  });
  app.folder.moveTo(workspace('/a'));
  void app.devices.refreshProject();
  await new Promise((resolve) => setTimeout(resolve));
  expect(app.runs.primaryTask?.id).toBe('install');
  const running = app.runs.runPrimaryTask();
  list([phone]);
  await running;
  expect(started).toEqual(['app']);

  // Nor does it become a task because the phone was plugged in only now.
  app.tasks.runningTaskIds = [];
  app.devices.devices = [];
  const again = app.runs.runPrimaryTask();
  await new Promise((resolve) => setTimeout(resolve));
  list([phone]);
  await again;
  expect(started).toEqual(['app', 'app']);
});

test('a page that comes into a run shows its log', () => {
  const { app } = open();
  app.tasks.runningTaskIds = ['tarvik:run'];
  app.appLog.start();
  flushSync();
  expect(app.sections.panelVisible).toBe(true);
});

test('an agent’s run goes where it says, one at a time, or the reason is told', async () => {
  const { app, connect } = open();
  expect(await app.runs.runForAgent('/a', phone.id, null)).toEqual({
    ok: false,
    error: 'Tarvik found no app to run in this folder.',
  });
  connect();
  // Plugged in a moment ago: the agent knows it before the window does.
  app.devices.devices = [];
  // The window has only just come to the project, and knows nothing of it yet.
  const { variants } = app.devices;
  app.devices.variants = [];
  Object.assign(tarvik, { getDevices: async () => [phone], getVariants: async () => variants });
  expect(await app.runs.runForAgent('/a', phone.id, 'gone')).toMatchObject({
    error: 'That variant is no longer in the project. Call list_variants again.',
  });
  const both = await Promise.all([
    app.runs.runForAgent('/a', phone.id, debug.id),
    app.runs.runForAgent('/a', 'other', null),
  ]);
  expect(both).toEqual([{ ok: true }, { ok: false, error: 'A run is already in progress.' }]);
  expect([app.devices.selectedDeviceId, app.devices.selectedVariantId]).toEqual([phone.id, debug.id]);
  app.folder.moveTo(null);
  expect(await app.runs.runForAgent('/a', phone.id, null)).toMatchObject({ error: 'Tarvik has no folder open.' });
});
