import { type ChildProcess, spawn } from 'node:child_process';
import { chownSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { EmulatorClient } from './emulator-client.ts';
import { displayPoint, EmulatorStream, requestSize, type StreamOutput } from './emulator-stream.ts';
import { fields, Message } from './protobuf.ts';
import { endpointOf, findEndpoint } from './registration.ts';

const EMULATOR = join(import.meta.dirname, '../../core/workspace/fake-tools/emulator.js');

test('an emulator is seen, touched and turned, and whoever has its place next hears nothing of it', async () => {
  const state = mkdtempSync(join(tmpdir(), 'tarvik-emulator-'));
  const places = [join(state, 'run/avd/running')];
  const device = join(state, 'devices/emulator-5554');
  const controlled = () => {
    const file = join(state, 'controlled');
    const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
    return lines.map((line) => JSON.parse(line));
  };
  const emulators: ChildProcess[] = [];
  const startEmulator = () => {
    mkdirSync(join(state, 'devices'), { recursive: true });
    writeFileSync(device, '');
    emulators.push(spawn(process.execPath, [EMULATOR, state, 'emulator-5554'], { stdio: 'inherit' }));
  };
  const heard: StreamOutput[] = [];
  let lost = 0;
  const newStream = () =>
    new EmulatorStream(
      (message) => heard.push(message),
      () => lost++,
      10,
    );
  const stream = newStream();
  const started = async () => {
    await expect.poll(() => findEndpoint('emulator-5554', places)).not.toBeNull();
    return (await findEndpoint('emulator-5554', places))!;
  };
  onTestFinished(() => {
    stream.stop();
    for (const emulator of emulators) emulator.kill('SIGKILL');
    rmSync(state, { recursive: true, maxRetries: 20 });
  });

  await newStream().connect(Promise.resolve(null));
  expect(lost).toBe(1);
  startEmulator();
  const first = await started();
  const connected = stream.connect(Promise.resolve(new EmulatorClient(first)));
  stream.receive({ kind: 'text', text: 'at once' });
  await connected;
  await expect.poll(() => heard.length).toBe(1);
  const frame = heard[0]!;
  expect(frame).toMatchObject({ width: 499, height: 1110 });
  expect(frame.pixels).toHaveLength(499 * 1110 * 3);
  expect(Math.abs(Date.now() - frame.takenAt)).toBeLessThan(30_000);

  // The page has not drawn the first yet: no other is sent, and then the newest.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(heard).toHaveLength(1);
  stream.receive({ kind: 'drawn' });
  await expect.poll(() => heard.length).toBe(2);

  stream.receive({ kind: 'size', width: 100.4, height: 200 });
  stream.receive({ kind: 'touch', x: 0.25, y: 0.1, phase: 'down' });
  for (const y of [0.2, 0.3, 0.4]) stream.receive({ kind: 'touch', x: 0.25, y, phase: 'move' });
  stream.receive({ kind: 'touch', x: 1.3, y: -0.2, phase: 'up' });
  stream.receive({ kind: 'key', key: 'GoBack' });
  stream.receive({ kind: 'text', text: 'é' });
  stream.receive({ kind: 'rotate', turn: -1 });
  const said = (what: string) => controlled().flatMap((each) => (what in each ? [each[what]] : []));
  await expect.poll(() => said('turned')).toEqual([-90]);
  const touches = said('touch');
  expect([touches[0], touches.at(-2), touches.at(-1)]).toEqual([
    [[270, 240, 1, 1024]],
    [[270, 960, 1, 1024]],
    [[1079, 0, 1, 0]],
  ]);
  expect(said('key')).toEqual([
    { eventType: 2, key: '', text: 'at once' },
    { eventType: 2, key: 'GoBack', text: '' },
    { eventType: 2, key: '', text: 'é' },
  ]);
  await expect.poll(() => said('asked').at(-1)).toEqual({ format: 2, width: 100, height: 200 });

  const before = controlled().length;
  rmSync(device);
  await expect.poll(() => lost).toBe(2);
  startEmulator();
  const next = await started();
  expect([next.grpcPort, await endpointOf(first.pid, places)]).toEqual([first.grpcPort, null]);
  stream.receive({ kind: 'text', text: 'for the first' });
  const after = newStream();
  await after.connect(Promise.resolve(new EmulatorClient(next)));
  after.receive({ kind: 'text', text: 'for the next' });
  await expect.poll(() => said('key').at(-1)?.text).toBe('for the next');
  expect(
    controlled()
      .slice(before)
      .filter(({ key }) => key),
  ).toHaveLength(1);
  after.stop();
});

test('what is asked for fits the view, and a touch the display however it is turned', () => {
  const display = { width: 1080, height: 2400 };
  expect(requestSize({ width: 540, height: 1110 }, display)).toEqual({ width: 540, height: 1110 });
  expect(requestSize({ width: 2000, height: 4000 }, display)).toEqual({ width: 1040, height: 1248 });
  expect([0, 1, 2, 3].map((turn) => Object.values(displayPoint(0.25, 0.1, turn, display)))).toEqual([
    [270, 240],
    [971, 600],
    [809, 2159],
    [108, 1799],
  ]);
});

test('numbers keep their full width, and a broken message is told from a whole one', () => {
  const now = 1_798_761_600_123_456;
  const message = new Message().int(6, now).int(2, -3).int(3, 2.6).int(4, 0).string(5, '').encode();
  expect(fields(message).map(({ number, value }) => [number, value])).toEqual([
    [6, now],
    [2, 0],
    [3, 3],
  ]);
  expect(() => fields(Uint8Array.of(0x80))).toThrow('A message ended inside a number.');
  expect(() => fields(Uint8Array.of(0x0b))).toThrow('A field of wire type 3 cannot be skipped.');
});

test('only a running emulator that registered itself has a control', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-avd-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const register = (pid: number, lines: string) => writeFileSync(join(folder, `pid_${pid}.ini`), lines);
  register(process.pid, 'port.serial=5554\r\ngrpc.port=8554\r\ngrpc.token=\r\n');
  register(2 ** 30, 'port.serial=5556\ngrpc.port=8556\n');
  const found = await Promise.all(
    ['emulator-5554', 'emulator-5556', 'R5CT'].map((serial) => findEndpoint(serial, ['/nowhere', folder])),
  );
  expect(found).toEqual([{ pid: process.pid, grpcPort: 8554, consolePort: 5554, token: null }, null, null]);
});

test.runIf(process.getuid!() === 0)('what another user registers is no emulator of ours', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-avd-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, `pid_${process.pid}.ini`);
  writeFileSync(file, 'port.serial=5554\ngrpc.port=8554\n');
  chownSync(file, 65534, 65534);
  expect(await findEndpoint('emulator-5554', [folder])).toBeNull();
});
