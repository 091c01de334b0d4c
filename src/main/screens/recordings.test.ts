import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { FakeTools } from '../../core/workspace/fake-tools.ts';
import type { RecordingEnd } from '../../shared/devices.ts';
import { CaptureFolder } from './capture-folder.ts';
import { DeviceRecordings } from './recordings.ts';
import { Screenshots } from './screenshots.ts';

const VIDEO = readFileSync(join(import.meta.dirname, '../../core/workspace/fake-tools/screen.mp4'));

test('videos are fetched whole, each under a name of its own, and stay where they could not be', async () => {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  const folder = join(tools.folder, 'Desktop');
  const ended: RecordingEnd[] = [];
  const recordings = new DeviceRecordings(new CaptureFolder(folder), '/bin/false', (end) => void ended.push(end));
  const target = (serial: string) => {
    tools.connect(serial);
    return { adb: join(tools.folder, 'sdk/platform-tools/adb'), serial, name: serial };
  };
  const onDevice = (serial: string) => readdirSync(join(tools.folder, `disk-${serial}/sdcard`));
  /** On a busy machine it begins later than it is believed to. */
  const begin = async (...serials: string[]) => {
    const started = await Promise.all(serials.map((serial) => recordings.start(serial, target(serial))));
    await expect.poll(() => serials.map((serial) => onDevice(serial).length)).not.toContain(0);
    return started.map(({ ok }) => ok);
  };

  expect(await begin('A', 'B')).toEqual([true, true]);
  expect(await recordings.start('A', target('A'))).toEqual({ ok: false, error: 'A is already being recorded.' });
  const ends = await Promise.all(['A', 'B'].map((serial) => recordings.stop(serial)));
  const paths = ends.map((end) => (end.ok ? end.path : end.error));
  expect(new Set(paths).size).toBe(2);
  for (const path of paths) expect(readFileSync(path).equals(VIDEO)).toBe(true);
  expect([...onDevice('A'), ...onDevice('B')]).toEqual([]);

  // Its device is stopped: what lies there comes first, also what is already on its way.
  await begin('A', 'B');
  const stopped = recordings.stop('B');
  await Promise.all(['A', 'B'].map((serial) => recordings.release(serial)));
  expect([ended.splice(0), await stopped]).toMatchObject([[{ deviceId: 'A', ok: true }], { ok: true }]);
  expect([...onDevice('A'), ...onDevice('B')]).toEqual([]);

  tools.screen('refuses', 'C');
  expect(await recordings.start('C', target('C'))).toEqual({
    ok: false,
    error: 'Unable to get output buffers (err=-38)',
  });

  // One ends by its limit, the other with its cable.
  tools.write('record-limit', '1');
  await recordings.start('D', target('D'));
  await expect.poll(() => ended).toEqual([{ deviceId: 'D', ok: true, path: expect.any(String) }]);
  tools.write('record-limit', '180');
  await begin('E');
  tools.disconnect('E');
  await expect.poll(() => ended.length).toBe(2);
  expect(ended[1]).toMatchObject({ deviceId: 'E', ok: false });
  expect(onDevice('E')).toHaveLength(1);
  expect(readdirSync(folder)).toHaveLength(5);

  // One whose device was away for a moment, as all are when adb begins anew, and one that finds no folder.
  await begin('F');
  tools.disconnect('F');
  await expect.poll(() => tools.calls().some((call) => call.startsWith('adb -s F pull'))).toBe(true);
  target('F');
  await expect.poll(() => ended[2]).toMatchObject({ deviceId: 'F', ok: true });
  // A video has its name only when it is whole: Tarvik may be quit before.
  await begin('H');
  tools.write('stuck-pull', '');
  const stuck = recordings.stop('H');
  const pull = () => readFileSync(join(tools.folder, 'stuck-pull'), 'utf8');
  await expect.poll(pull).not.toBe('');
  expect(readdirSync(folder).filter((name) => name.endsWith('.mp4'))).toHaveLength(6);
  const halted = Number(pull());
  rmSync(join(tools.folder, 'stuck-pull'));
  process.kill(halted);
  expect(await stuck).toMatchObject({ ok: true });
  expect(readdirSync(folder).filter((name) => !name.endsWith('.mp4'))).toEqual([]);

  await begin('G');
  rmSync(folder, { recursive: true });
  writeFileSync(folder, '');
  expect(await recordings.stop('G')).toEqual({
    deviceId: 'G',
    ok: false,
    error: expect.stringMatching(
      /^Desktop could not be written to: that name is taken. What there is of it stays on the device: \/sdcard\//,
    ),
  });
});

test('a screenshot that finds no room on the disk is on the clipboard, and says so', async () => {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  const desktop = join(tools.folder, 'Desktop');
  writeFileSync(desktop, '');
  const copied: Uint8Array[] = [];
  const clipboard = () => ({ writeImage: async (png: Uint8Array) => void copied.push(png) });
  const targets = { inspectTarget: () => Promise.reject(new Error('Not asked.')) };
  const screenshots = new Screenshots(new CaptureFolder(desktop), clipboard, targets, {
    screen: targets.inspectTarget,
  });
  const png = await sharp({ create: { width: 9, height: 9, channels: 3, background: 'navy' } })
    .png()
    .toBuffer();
  expect(await screenshots.saveFrame(new Uint8Array(png))).toEqual({
    ok: false,
    error: 'Desktop could not be written to: that name is taken. The screenshot is on the clipboard.',
  });
  expect(copied).toHaveLength(1);
});

test('only captures are handed out again', async () => {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  const desktop = join(tools.folder, 'Desktop');
  const captures = new CaptureFolder(desktop);
  const [first, second] = [await captures.reserve('Screenshot'), await captures.reserve('Screenshot')];
  expect(second).not.toBe(first);
  expect(await captures.own(join(desktop, 'x', '..', first.slice(desktop.length)))).toBe(first);
  mkdirSync(join(tools.folder, 'other'));
  const name = 'Screenshot_20270101_000000.png';
  for (const place of ['other', '.']) writeFileSync(join(tools.folder, place, name), 'x');
  symlinkSync(join(tools.folder, 'other', name), join(desktop, name));
  writeFileSync(join(desktop, 'secret.png'), 'x');
  const foreign = [
    join(tools.folder, 'other', name),
    `${desktop}/../${name}`,
    join(desktop, name),
    join(desktop, 'secret.png'),
    7,
  ];
  expect(await Promise.all(foreign.map((path) => captures.own(path)))).toEqual(foreign.map(() => null));
  expect(existsSync(first)).toBe(true);
});
