import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeTools } from '../../core/workspace/fake-tools.ts';
import { createRoot } from '../../hosts/proxy/certificates.ts';
import { Turns } from '../../shared/turns.ts';
import { subjectHashOld, systemTrustScript } from './android-trust.ts';
import { androidAppTrust } from './app-trust.ts';
import { DeviceRoutes } from './device-routes.ts';
import { MacProxy } from './mac-proxy.ts';
import { RootCertificate } from './root-certificate.ts';
import { type RunProgram, runProgram } from './run-program.ts';
import { overrideScript, parseScutil, VpnProxy } from './vpn-proxy.ts';

let tools: FakeTools;
let folder: string;
const ends: (() => Promise<void>)[] = [];

beforeEach(() => {
  tools = new FakeTools();
  folder = join(tools.folder, 'proxy');
  tools.connect('A1');
});
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
  tools.remove();
  vi.restoreAllMocks();
});

/** A program that listens. */
async function anyPort() {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const close = () => new Promise<void>((resolve) => void server.close(() => resolve()));
  return { port: (server.address() as AddressInfo).port, close };
}

/** As after each start of Tarvik. */
function open({
  run = runProgram as RunProgram,
  turns = new Turns(),
  checkMs = 100,
  port = 4001,
  folder = join(tools.folder, 'proxy'),
  pid = process.pid,
} = {}) {
  const adb = join(tools.folder, 'sdk/platform-tools/adb');
  const routes = new DeviceRoutes({
    core: { proxyListen: async () => port, proxyUnlisten: async () => {}, proxyForgetRefusals: async () => {} },
    certificate: new RootCertificate(folder, null, createRoot),
    folder,
    resolve: async (id) =>
      id.startsWith('sim')
        ? { kind: 'simulator', udid: id, name: 'iPhone' }
        : { kind: 'android', adb, serial: id.startsWith('android:avd:') ? 'emulator-5554' : id, name: `Phone ${id}` },
    adb: async () => join(tools.folder, 'new-sdk/platform-tools/adb'),
    run,
    xcrun: 'xcrun',
    mac: new MacProxy(run, { networksetup: 'networksetup', osascript: 'osascript' }, null),
    watchNetwork: null,
    changed: () => {},
    inTurn: (work) => turns.next(work),
    readProjectFile: async () => null,
    checkMs,
    pid,
  });
  ends.push(() => routes.putAllBack({ quits: true }));
  return routes;
}
const file = (name: string) =>
  existsSync(join(tools.folder, name)) ? readFileSync(join(tools.folder, name), 'utf8').trim() : null;

test('a phone gets its own proxy back, also after a crash, and after its cable was pulled', async () => {
  tools.write('proxy-A1', 'company:8080');
  // Killed before it looks again.
  const routes = open({ checkMs: 1e9 });
  await routes.point(['A1'], 9090);
  expect(routes.targets).toEqual([
    { deviceId: 'A1', name: 'Phone A1', kind: 'android', trust: 'manual', clientId: 'A1', untilQuit: true },
  ]);
  expect([file('proxy-A1'), file('ports-A1')]).toEqual(['127.0.0.1:9090', 'UsbFfs tcp:9090 tcp:4001']);

  // Tarvik is killed; the next one begins on another port.
  const turns = new Turns();
  const next = open({ turns });
  await next.putAllBack();
  expect([file('proxy-A1'), file(`proxy/state-${process.pid}.json`)]).toEqual(['company:8080', null]);

  // A look at what is owed may have begun just before.
  await turns.next(() => next.point(['A1'], 9091));
  tools.disconnect('A1');
  await next.putAllBack();
  expect(file('proxy-A1')).toBe('127.0.0.1:9091');
  tools.connect('A1');
  await expect.poll(() => file('proxy-A1')).toBe('company:8080');
  await expect.poll(() => file(`proxy/state-${process.pid}.json`)).toBeNull();
});

test('of several windows each looks after its own phones, and after those of one that has ended', async () => {
  tools.connect('B2');
  tools.write('proxy-A1', 'company:8080');
  const { port, close } = await anyPort();
  const first = open({ pid: process.ppid, port, checkMs: 1e9 });
  await first.point(['A1'], 9090);
  const ran: string[] = [];
  const run: RunProgram = (program, args, limitMs) => {
    ran.push(args.join(' '));
    return runProgram(program, args, limitMs);
  };
  const turns = new Turns();
  const second = open({ run, port: 4002, turns });
  await second.putAllBack();
  await second.point(['B2'], 9191);
  const looks = () => ran.filter((command) => command === '-s B2 reverse --list').length;
  await expect.poll(looks).toBeGreaterThan(3);
  expect(ran.filter((command) => command.includes('A1'))).toEqual([]);
  expect(file('proxy-A1')).toBe('127.0.0.1:9090');

  // Both lead it, then the first is killed.
  await second.point(['A1', 'B2'], 9191);
  expect(file('proxy-A1')).toBe('127.0.0.1:9191');
  await close();
  const left = `proxy/state-${process.ppid}.json`;
  tools.write(left, JSON.stringify({ ...JSON.parse(file(left)!), by: null }));
  await expect.poll(() => file(left)).toBeNull();
  await turns.next(() => second.putAllBack());
  expect([file('proxy-A1'), file('proxy-B2'), file(`proxy/state-${process.pid}.json`)]).toEqual([
    'company:8080',
    ':0',
    null,
  ]);
});

test('a phone that two windows record goes on with the one that is left, and gets its own proxy back after that', async () => {
  const [mine, others] = [await anyPort(), await anyPort()];
  const turns = new Turns();
  const routes = open({ port: mine.port, turns });
  await routes.point(['A1'], 9090);
  await open({ pid: process.ppid, port: others.port, checkMs: 1e9 }).point(['A1'], 9191);
  expect(file('proxy-A1')).toBe('127.0.0.1:9191');
  await others.close();
  const left = `proxy/state-${process.ppid}.json`;
  tools.write(left, JSON.stringify({ ...JSON.parse(file(left)!), by: null }));
  await expect.poll(() => file('proxy-A1')).toBe('127.0.0.1:9090');
  await turns.next(() => routes.putAllBack());
  expect([file('proxy-A1'), file(`proxy/state-${process.pid}.json`)]).toEqual([':0', null]);
  await mine.close();
});

test('a phone that forgot its ports is led here again, and a setting that somebody made stays', async () => {
  const turns = new Turns();
  const routes = open({ turns });
  await routes.point(['A1'], 9090);
  execFileSync('rm', [join(tools.folder, 'ports-A1')]);
  await expect.poll(() => file('ports-A1')).toContain('tcp:4001');
  await turns.next(async () => tools.write('proxy-A1', 'mine:1'));
  await routes.point([], 9090);
  expect([file('proxy-A1'), routes.targets]).toEqual(['mine:1', []]);
});

test('a phone that did not answer is led here once it does, and is put back like any other', async () => {
  tools.connect('B2');
  tools.write('silent-A1', '');
  const routes = open({
    run: (program, args, limitMs) => runProgram(program, args, Math.min(limitMs ?? 2_000, 2_000)),
  });
  // The other one does not wait for it.
  const pointed = routes.point(['A1', 'B2'], 9090);
  await expect.poll(() => file('proxy-B2')).toBe('127.0.0.1:9090');
  expect(file('proxy-A1')).toBeNull();
  await pointed;
  expect(routes.targets.map(({ error }) => error)).toEqual(['Phone A1 does not answer.', undefined]);
  rmSync(join(tools.folder, 'silent-A1'));
  await expect.poll(() => routes.targets[0]).toMatchObject({ trust: 'manual', clientId: 'A1' });
  await routes.putAllBack();
  expect([file('proxy-A1'), file('proxy-B2'), file(`proxy/state-${process.pid}.json`)]).toEqual([':0', ':0', null]);
});

test('quitting puts a phone back while another one still holds up the start', async () => {
  tools.connect('B2');
  tools.write('silent-A1', '');
  const routes = open();
  void routes.point(['A1', 'B2'], 9090);
  await expect.poll(() => file('proxy-B2')).toBe('127.0.0.1:9090');
  await routes.leave();
  expect(file('proxy-B2')).toBe(':0');
});

test('a phone that keeps its settings to itself says what to do, and follows once it is done', async () => {
  tools.write('locked-A1', '');
  const routes = open();
  await routes.point(['A1'], 9090);
  expect(routes.targets[0]!.error).toMatch(/^Phone A1 does not let .* developer options\.$/);
  rmSync(join(tools.folder, 'locked-A1'));
  await expect.poll(() => [file('proxy-A1'), routes.targets[0]!.error]).toEqual(['127.0.0.1:9090', undefined]);
});

test('a phone that is away says so, and what it is owed is told until it is back', async () => {
  const routes = open();
  await routes.point(['A1'], 9090);
  tools.disconnect('A1');
  await expect.poll(() => routes.targets[0]!.error).toMatch(/^Phone A1 is not connected\. /);
  await routes.putAllBack();
  expect(routes.trouble).toMatch(/^No internet on Phone A1/);
  // Its SDK was moved meanwhile.
  renameSync(join(tools.folder, 'sdk'), join(tools.folder, 'new-sdk'));
  tools.connect('A1');
  await expect
    .poll(() => [file('proxy-A1'), file(`proxy/state-${process.pid}.json`), routes.trouble])
    .toEqual([':0', null, null]);
});

test('a phone that is let go while it is looked at is not forgotten', async () => {
  let look: (() => void) | undefined;
  const run: RunProgram = async (program, args, limitMs) => {
    if (args.includes('--list') && !look) await new Promise<void>((resolve) => (look = resolve));
    return runProgram(program, args, limitMs);
  };
  const routes = open({ run });
  await routes.point(['A1'], 9090);
  await expect.poll(() => look).toBeDefined();
  tools.disconnect('A1');
  await routes.putAllBack();
  look!();
  tools.connect('A1');
  await expect.poll(() => [file('proxy-A1'), file(`proxy/state-${process.pid}.json`)]).toEqual([':0', null]);
});

test.each(['first', 'last'])('of two programs that lead one phone, the one that came first stops %s', async (order) => {
  const [first, second] = await Promise.all([anyPort(), anyPort()]);
  tools.write('proxy-A1', 'company:8080');
  const [turns, itsTurns] = [new Turns(), new Turns()];
  const one = open({ port: first.port, turns });
  const other = open({ port: second.port, turns: itsTurns, folder: join(tools.folder, 'other') });
  await one.point(['A1'], 9090);
  await other.point(['A1'], 9091);
  expect(file('proxy-A1')).toBe('127.0.0.1:9091');
  const ends = [
    () => turns.next(() => one.putAllBack()).then(first.close),
    () => itsTurns.next(() => other.putAllBack()).then(second.close),
  ];
  for (const end of order === 'first' ? ends : ends.reverse()) await end();
  await expect.poll(() => [file('proxy-A1'), file(`proxy/state-${process.pid}.json`)]).toEqual(['company:8080', null]);
});

test('a phone whose Tarvik died has its own proxy back, though another one led it meanwhile', async () => {
  tools.write('proxy-A1', 'company:8080');
  const died = await anyPort();
  await open({ port: died.port, checkMs: 1e9 }).point(['A1'], 9090);
  await died.close();
  const other = open({ folder: join(tools.folder, 'other') });
  await other.point(['A1'], 9091);
  await other.putAllBack();
  expect(file('proxy-A1')).toBe(':0');
  await open().putAllBack();
  expect([file('proxy-A1'), file(`proxy/state-${process.pid}.json`)]).toEqual(['company:8080', null]);
});

test('an emulator that was closed is put back when it runs again, whatever serial it then has', async () => {
  tools.connect('emulator-5554', { avd: 'Tablet' });
  const routes = open();
  await routes.point(['android:avd:Tablet'], 9090);
  tools.disconnect('emulator-5554');
  const kept = file('proxy-emulator-5554')!;
  // Another one takes its place.
  tools.connect('emulator-5554', { avd: 'Phone' });
  tools.write('proxy-emulator-5554', 'null');
  await routes.putAllBack();
  expect([kept, file('proxy-emulator-5554'), routes.trouble]).toEqual(['127.0.0.1:9090', 'null', null]);
  tools.write('proxy-emulator-5556', kept);
  tools.connect('emulator-5556', { avd: 'Tablet' });
  await expect.poll(() => [file('proxy-emulator-5556'), file(`proxy/state-${process.pid}.json`)]).toEqual([':0', null]);
});

test('a certificate is installed where that can be done, else by the person, and noticed', async () => {
  const routes = open();
  await routes.point(['A1'], 9090);
  expect(await routes.installCertificate('A1')).toEqual({ ok: true, trust: 'manual' });
  expect([routes.targets[0]!.watching, file('disk-A1/sdcard/Download/tarvik-proxy.crt')]).toEqual([
    true,
    expect.stringContaining('BEGIN'),
  ]);
  tools.write('ca-installed', '');
  await expect.poll(() => routes.targets[0]).toMatchObject({ trust: 'installed', watching: false });
  tools.write('rooted', '');
  // The disk has no room for what is to run there.
  mkdirSync(join(folder, 'android-trust.sh'));
  expect(await routes.installCertificate('A1')).toEqual({ ok: true, trust: 'manual' });
  rmSync(join(folder, 'android-trust.sh'), { recursive: true });
  expect(await routes.installCertificate('A1')).toEqual({ ok: true, trust: 'system' });
});

test('the store names a certificate as the device does, and the script that puts it there is a script', async () => {
  const { cert } = await createRoot();
  writeFileSync(join(tools.folder, 'root.pem'), cert);
  const hash = execFileSync('openssl', ['x509', '-subject_hash_old', '-noout', '-in', join(tools.folder, 'root.pem')]);
  expect(subjectHashOld(cert)).toBe(String(hash).trim());
  writeFileSync(join(tools.folder, 'trust.sh'), systemTrustScript('0a'));
  execFileSync('sh', ['-n', join(tools.folder, 'trust.sh')]);
});

/** A Mac's `networksetup`, which wants a password for what is secure. */
function macNetwork(...services: string[]) {
  const settings = new Map<string, string[]>();
  const asked: string[] = [];
  const keyOf = (command: string, service: string) => `${service} ${command.includes('secure') ? 'secure' : 'web'}`;
  const set = ([command, service, ...values]: string[]) => {
    const key = keyOf(command!, service!);
    const [, server, port] = settings.get(key) ?? [];
    settings.set(key, command!.endsWith('state') ? [values[0]!, server!, port!] : ['on', ...values]);
  };
  const refused = (stderr: string) => ({ code: 14, stdout: '', stderr });
  const run: RunProgram = async (program, args) => {
    const done = { code: 0, stdout: '', stderr: '' };
    if (program === 'osascript') {
      asked.push(args[1]!);
      for (const [, shell] of args[1]!.matchAll(/('networksetup'[^;&"]*)/g)) {
        const command = Array.from(shell!.matchAll(/'([^']*)'/g), ([, word]) => word!).slice(1);
        if (services.includes(command[1]!)) set(command);
        else if (args[1]!.includes('&&')) break;
      }
      return done;
    }
    if (program !== 'networksetup') return done;
    const [command, service] = args as [string, string];
    if (command.startsWith('-list')) return { ...done, stdout: ['A star', ...services, '*Old'].join('\n') };
    if (!services.includes(service)) return refused(`${service} is not a recognized network service.`);
    if (command.startsWith('-get')) {
      const [state, server = '', port = '0'] = settings.get(keyOf(command, service)) ?? [];
      return { ...done, stdout: `Enabled: ${state === 'on' ? 'Yes' : 'No'}\nServer: ${server}\nPort: ${port}\n` };
    }
    if (command.includes('secure')) return refused('requires admin privileges');
    set(args);
    return done;
  };
  return { run, asked, settings, services };
}

test('each network service of the Mac gets its own settings back, also where another one has gone', async () => {
  const mac = macNetwork('USB', 'Wi-Fi');
  mac.settings.set('Wi-Fi web', ['on', 'company', '8080']);
  const routes = open({ run: mac.run });
  await routes.point(['sim-1', 'sim-2'], 9090);
  expect(routes.targets.map(({ trust, error }) => [trust, error])).toEqual([
    ['system', undefined],
    ['system', undefined],
  ]);
  expect([mac.settings.get('USB secure'), mac.settings.get('Wi-Fi web')]).toEqual(
    Array(2).fill(['on', '127.0.0.1', '9090']),
  );
  expect(mac.asked).toHaveLength(1);

  // The adapter is pulled out.
  mac.services.shift();
  await routes.point([], 9090);
  expect([mac.settings.get('Wi-Fi web'), mac.settings.get('Wi-Fi secure')![0]]).toEqual([
    ['on', 'company', '8080'],
    'off',
  ]);
  expect([mac.asked.length, routes.trouble]).toEqual([2, null]);
  // For what is not there nobody is asked, and the others are written down anew.
  await routes.putAllBack();
  expect(mac.asked).toHaveLength(2);
  mac.settings.set('Wi-Fi web', ['on', 'home', '3128']);
  await routes.point(['sim-1'], 9091);
  mac.services.unshift('USB');
  await routes.putAllBack();
  expect([
    mac.settings.get('Wi-Fi web'),
    mac.settings.get('USB web')![0],
    file(`proxy/state-${process.pid}.json`),
  ]).toEqual([['on', 'home', '3128'], 'off', null]);

  await routes.point(['sim-1'], 9090);
  const run = mac.run;
  const declining = open({
    run: async (program, args) => (program === 'osascript' ? { code: 1, stdout: '', stderr: '' } : run(program, args)),
  });
  await declining.putAllBack();
  expect(declining.trouble).toMatch(/for USB and Wi-Fi: no internet/);
  await routes.putAllBack();
  expect(file(`proxy/state-${process.pid}.json`)).toBeNull();
});

test('a VPN that carries everything is led here too, unless it has a proxy of its own', async () => {
  const shown: Record<string, string> = {
    'State:/Network/Global/IPv4': '<dictionary> {\n  PrimaryInterface : utun4\n  PrimaryService : ABC-1\n}',
  };
  let elevations = 0;
  const vpn = new VpnProxy({
    scutil: async ([line]) => shown[line!.slice(5)] ?? '  No such key',
    elevate: async () => (elevations++, false),
    flagFile: join(folder, 'vpn-proxy'),
    settleMs: 0,
  });
  expect(await vpn.ensure(9090)).toMatch(/was not allowed$/);
  expect([await vpn.ensure(9090, { unprompted: true }), elevations]).toEqual([
    expect.stringMatching(/was not allowed$/),
    1,
  ]);
  shown['State:/Network/Service/ABC-1/Proxies'] = '<dictionary> {\n  HTTPEnable : 0\n}';
  expect(await vpn.ensure(9090)).toMatch(/^Your VPN sets its own proxy/);
  expect(parseScutil('<dictionary> {\n A : <array> {\n 0 : x\n 1 : y\n }\n B : 1\n}')).toEqual({
    A: ['x', 'y'],
    B: '1',
  });
  writeFileSync(join(tools.folder, 'vpn.sh'), overrideScript('ABC-1', 9090, "/a'b/flag", 7, 'ab'));
  execFileSync('sh', ['-n', join(tools.folder, 'vpn.sh')]);
  // The Mac's own shell, too, returns while its watcher goes on.
  const flag = join(tools.folder, 'flag');
  writeFileSync(flag, 'ABC-1 ab');
  const script = overrideScript('ABC-1', 9090, flag, process.pid, 'ab').replaceAll('/usr/sbin/scutil', 'cat');
  expect(String(execFileSync('bash', ['--posix', '-c', script], { timeout: 60_000 }))).toContain('HTTPPort');
  rmSync(flag);
  expect(() => overrideScript("x'; rm", 1, '/a', 1, 'ab')).toThrow('Refusing');
});

test.each([
  ['user', { 'src/debug/res/xml/net.xml': '<certificates src="user"/>' }],
  ['system', { 'src/main/res/xml/net.xml': '<!-- <certificates src="user"/> --><certificates src="system"/>' }],
])('a debug build that trusts %s certificates', async (state, config) => {
  const files: Record<string, string> = {
    'android/settings.gradle': 'include ":shop:app"',
    'android/shop/app/build.gradle': "id 'com.android.application'",
    'android/shop/app/src/main/AndroidManifest.xml': '<application android:networkSecurityConfig="@xml/net"/>',
    ...Object.fromEntries(Object.entries(config).map(([path, text]) => [`android/shop/app/${path}`, text])),
  };
  expect(await androidAppTrust(async (path) => files[path] ?? null)).toMatchObject({ state });
  expect(await androidAppTrust(async () => null)).toBeNull();
});
