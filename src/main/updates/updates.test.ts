import { execFile, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { keepPrivatelyIn } from '../../core/files/private-folder.ts';
import type { UpdateState } from '../../shared/updates.ts';
import { offerApplicationsFolder } from './applications-folder.ts';
import { INSTALL_SCRIPT } from './install-script.ts';
import type { Mac } from './mac.ts';
import { compareVersions, parseManifest } from './manifest.ts';
import { UpdateService } from './update-service.ts';
import { UsageTelemetry } from './usage-telemetry.ts';

const HASH = 'ab'.repeat(32);
const valid = { version: 'v2.0.0', url: 'a.zip', sha256: HASH.toUpperCase(), size: 3 };

test('versions and manifests', () => {
  const pairs = [
    ['1.10.0', '1.9.9'],
    ['v1.0.0', '1.0.0'],
    ['1.0.0', '2.0.0'],
    ['1.0', '1.0.0'],
    ['1.0.0-rc', '1.0.0'],
  ];
  expect(pairs.map(([a, b]) => compareVersions(a!, b!))).toEqual([1, 0, -1, null, null]);
  expect(parseManifest(valid, 'https://host/latest/mac.json')).toEqual({
    ...{ version: '2.0.0', build: null, url: 'https://host/latest/a.zip', sha256: HASH, size: 3, published: null },
  });
  const broken = [{ version: '2.0' }, { url: '' }, { url: 'file:///a' }, { sha256: 'ab' }, { size: 0 }, { size: '3' }];
  for (const fault of broken) expect(parseManifest({ ...valid, ...fault }, 'https://host/x')).toBeNull();
});

let root: string;
let app: string;
let answers: Record<string, { status?: number; body: string | Buffer }>;
let signed: boolean;
let team: string;
let certified: string;
const signals: string[] = [];
const server = createServer((request, response) => {
  const { status = 200, body } = answers[request.url!.split('?')[0]!] ?? { status: 404, body: '' };
  request.on('data', (chunk) => signals.push(String(chunk)));
  response.writeHead(status).end(body);
});
beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)));
afterAll(() => void server.close());

/** The Mac's tools, as far as one can play them: what is unpacked are the names in the archive. */
const mac = (): Mac => ({
  platform: 'darwin',
  execPath: join(app, 'Contents/MacOS/tarvik'),
  async run(program, args) {
    const name = basename(program);
    const verifies = name === 'codesign' && args[0] === '--verify';
    if (verifies && !signed) throw new Error('invalid signature');
    if (
      verifies &&
      args[1]!.startsWith('-R=anchor apple generic') &&
      !args[1]!.endsWith(`[subject.OU] = "${certified}"`)
    )
      throw new Error('test-requirement: code failed to satisfy specified code requirement(s)');
    if (name === 'codesign') return { stdout: '', stderr: `TeamIdentifier=${args[1] === app ? 'US' : team}\n` };
    if (name === 'PlistBuddy')
      return {
        stdout: `${readFileSync(args[2]!, 'utf8').split('\n')[args[1]!.includes('Version') ? 1 : 0]}\n`,
        stderr: '',
      };
    if (name === 'ditto' && args[0] === '-x') {
      for (const bundle of readFileSync(args[2]!, 'utf8').split(' '))
        makeApp(join(args[3]!, bundle), 'tarvik', '2.0.0');
    } else if (name === 'ditto') await promisify(execFile)('cp', ['-r', ...args]);
    return { stdout: '', stderr: '' };
  },
});

function makeApp(path: string, id: string, version: string): void {
  mkdirSync(join(path, 'Contents'), { recursive: true });
  writeFileSync(join(path, 'Contents/Info.plist'), `${id}\n${version}`);
}

const offer = (archive: string, more: object = {}) => {
  const sha256 = createHash('sha256').update(archive).digest('hex');
  const manifest = { version: '2.0.0', url: 'a.zip', sha256, size: archive.length, ...more };
  answers[`/latest/mac-${process.arch}.json`] = { body: JSON.stringify(manifest) };
  answers['/latest/a.zip'] = { body: archive };
};

function open() {
  const states: UpdateState[] = [];
  const service = new UpdateService({
    ...{ mac: mac(), isForced: false, version: '1.0.0', build: 'b1', profile: root, home: root },
    feed: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    publish: (state) => states.push(state),
    quit: async () => {},
  });
  return { service, states };
}

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tarvik-updates-'));
  keepPrivatelyIn(join(root, 'private'));
  app = join(root, 'Tarvik.app');
  makeApp(app, 'tarvik', '1.0.0');
  [answers, signed, team, certified] = [{}, true, 'US', 'US'];
});

test.each([
  ['a shorter archive', () => offer('Tarvik.app', { size: 99 }), 'The download was incomplete. Try again.'],
  ['a longer archive', () => offer('Tarvik.app', { size: 3 }), 'The download was incomplete. Try again.'],
  [
    'another archive',
    () => offer('Tarvik.app', { sha256: HASH }),
    'The download did not match its checksum. Try again.',
  ],
  ['two programs', () => offer('Tarvik.app Other.app'), 'The download does not contain the app.'],
  ['a forged program', () => ((signed = false), offer('Tarvik.app')), 'The downloaded app failed its signature check.'],
  ['another maker', () => ((team = 'THEM'), offer('Tarvik.app')), 'The download is not signed by the same developer.'],
  [
    'somebody who only says to be the maker',
    () => ((certified = 'THEM'), offer('Tarvik.app')),
    'The download is not signed by the same developer.',
  ],
])('%s changes nothing', async (_, prepare, reason) => {
  prepare();
  const { service } = open();
  expect(await service.check()).toEqual({ kind: 'available', version: '2.0.0' });
  await service.install();
  expect(service.current).toEqual({ kind: 'failed', version: '2.0.0', reason });
  expect(readdirSync(join(root, 'private'))).toEqual([]);
});

test('only a newer build is offered, and the server may say anything', async () => {
  const { service } = open();
  expect(await service.check()).toEqual({ kind: 'failed', reason: 'The update server answered 404.' });
  answers[`/latest/mac-${process.arch}.json`] = { body: '<html>' };
  expect(await service.check()).toMatchObject({ reason: 'The update server sent something unreadable.' });
  for (const [more, kind] of [
    [{ version: '0.9.0' }, 'current'],
    [{ version: '1.0.0', build: 'b1' }, 'current'],
    [{ version: '1.0.0', build: 'b2' }, 'available'],
  ] as const) {
    offer('x', more);
    expect(await service.check()).toMatchObject({ kind });
  }
});

test('the new program takes the place of the old one once that has ended', async () => {
  offer('Tarvik.app');
  const { service, states } = open();
  await service.check();
  await Promise.all([service.install(), service.install()]);
  expect(states.map(({ kind }) => kind)).toEqual(['available', 'downloading', 'downloading', 'installing', 'ready']);
  expect(readFileSync(join(app, 'Contents/Info.plist'), 'utf8')).toContain('1.0.0');
});

test.each([
  ['a restart opens it also where the window asked first', '1', () => {}],
  ['whoever then decided to stay has only quit later', '0', (service: UpdateService) => service.stay()],
])('%s', async (_, reopens, answer) => {
  offer('Tarvik.app');
  const { service } = open();
  await service.check();
  await service.install();
  const [work] = readdirSync(join(root, 'private'));
  writeFileSync(join(root, 'private', work!, 'install.sh'), `echo "$5" > '${root}/reopens'`);
  await service.restart();
  answer(service);
  service.stop();
  await expect
    .poll(() => existsSync(join(root, 'reopens')) && readFileSync(join(root, 'reopens'), 'utf8'))
    .toBe(`${reopens}\n`);
});

/** Runs the real script for a program that has ended; `mv` may fail from its second time on. */
async function handOver(mvFails: boolean) {
  const work = join(root, 'work');
  makeApp(join(work, 'unpacked/Tarvik.app'), 'tarvik', '2.0.0');
  const tools = join(root, 'bin');
  mkdirSync(tools);
  const tool = (name: string, text: string) => (
    writeFileSync(join(tools, name), `#!/bin/sh\n${text}\n`),
    chmodSync(join(tools, name), 0o755)
  );
  tool('open', `echo "$1" > "${root}/opened"`);
  if (mvFails) tool('mv', `[ -e "${root}/moved" ] && exit 1; touch "${root}/moved"; exec /bin/mv "$@"`);
  writeFileSync(join(work, 'install.sh'), INSTALL_SCRIPT);
  const ended = spawn('true');
  await new Promise((resolve) => ended.once('exit', resolve));
  const args = [join(work, 'install.sh'), String(ended.pid), app, join(work, 'unpacked/Tarvik.app'), work, '1'];
  const env = { PATH: `${tools}:${process.env['PATH']}` };
  return promisify(execFile)('/bin/sh', args, { env }).catch((error: { stdout: string }) => error);
}

test('the hand-over opens the new program and leaves nothing behind', async () => {
  await handOver(false);
  expect(readFileSync(join(app, 'Contents/Info.plist'), 'utf8')).toContain('2.0.0');
  expect([existsSync(join(root, 'work')), readFileSync(join(root, 'opened'), 'utf8').trim()]).toEqual([false, app]);
});

test('when nothing can be moved back, the only copies stay', async () => {
  const { stdout } = await handOver(true);
  expect(stdout).toContain(`move one of them to ${app}`);
  expect(existsSync(join(root, 'work/previous.app/Contents/Info.plist'))).toBe(true);
});

test.each([
  ['nothing there', null, 'Move Tarvik to Applications?', true],
  ['an older one', '0.5.0', 'Move Tarvik to Applications?', true],
  ['the same one', '1.0.0', 'Tarvik is already in Applications', false],
])('from its disk image, with %s in Applications', async (_, installed, message, moves) => {
  const applications = join(root, 'Applications');
  mkdirSync(applications);
  if (installed) makeApp(join(applications, 'Tarvik.app'), 'tarvik', installed);
  const asked: string[] = [];
  const opened: string[] = [];
  const onImage = mac();
  const { run } = onImage;
  // The image is at a place of the system's; what is read there is our program.
  onImage.execPath = '/Volumes/Tarvik/Tarvik.app/Contents/MacOS/tarvik';
  onImage.run = (program, args) =>
    run(
      program,
      args.map((arg) => arg.replace('/Volumes/Tarvik/Tarvik.app', app)),
    );
  const desktop = {
    dialogs: { message: async (box: { message: string }) => (asked.push(box.message), 0) },
    trash: async (path: string) => renameSync(path, join(root, 'trash')),
    quit: async () => {},
    quitting: true,
  };
  const host = {
    mac: onImage,
    desktop: desktop as never,
    applications,
    open: (bundle: string) => void opened.push(bundle),
  };
  expect(await offerApplicationsFolder(host)).toBe(true);
  expect([asked, opened]).toEqual([[message], [join(applications, 'Tarvik.app')]]);
  expect(readFileSync(join(applications, 'Tarvik.app/Contents/Info.plist'), 'utf8')).toContain('1.0.0');
  expect(existsSync(join(root, 'trash'))).toBe(moves && installed !== null);

  // Something could not be saved, and the program stays.
  desktop.quitting = false;
  expect(await offerApplicationsFolder(host)).toBe(false);
  expect(opened).toHaveLength(1);
});

test('one signal a day, and none from whoever does not want it', async () => {
  const file = join(root, 'id');
  const options = {
    ...{ appID: '0A0A0A0A-0A0A-0A0A-0A0A-0A0A0A0A0A0A', packaged: true, smoke: false, version: '1.0.0', file },
    target: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v2/`,
    disabled: false,
  };
  for (const off of [{ appID: '' }, { packaged: false }, { smoke: true }, { disabled: true }]) {
    await new UsageTelemetry({ ...options, ...off }).tick();
  }
  expect([signals, existsSync(file)]).toEqual([[], false]);
  const telemetry = new UsageTelemetry(options);
  const day = new Date('2027-01-01T12:00:00Z');
  // The service refuses the first one.
  await telemetry.tick(day);
  answers['/v2/'] = { body: 'ok' };
  for (const time of [day, day, new Date('2027-01-02T00:00:00Z')]) await telemetry.tick(time);
  await vi.waitFor(() => expect(signals).toHaveLength(3));
  expect(signals[0]).toContain('"Tarvik.App.active"');
  expect(signals.join()).not.toContain(readFileSync(file, 'utf8'));
  expect(statSync(file).mode & 0o777).toBe(0o600);
});
