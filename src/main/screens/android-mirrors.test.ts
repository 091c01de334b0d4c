import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { FakeTools } from '../../core/workspace/fake-tools.ts';
import type { Told } from './android-mirror.ts';
import { AndroidMirrors } from './android-mirrors.ts';

const HURRY = { retry: 20, retryCap: 50, heartbeat: 60, silence: 5_000, overlap: 400, rest: 5_000 };

/** @param silent how often it does not answer at first */
function phone(options: ConstructorParameters<typeof AndroidMirrors>[1] = {}, silent = 0) {
  const tools = new FakeTools();
  tools.connect('R5');
  const target = { adb: join(tools.folder, 'sdk/platform-tools/adb'), serial: 'R5', name: 'Fold' };
  const find = async () => (silent-- > 0 ? { ok: false as const, error: '' } : { ok: true as const, target });
  const mirrors = new AndroidMirrors(find, { ...HURRY, ...options });
  onTestFinished(() => {
    mirrors.stopAll();
    tools.remove();
  });
  const watch = (owner = 1) => {
    const heard: Told[] = [];
    const id = mirrors.start('android:R5', 'Fold', owner, () => (event) => heard.push(event));
    const hears = (kind: Told['kind'], times = 1) =>
      expect.poll(() => heard.filter((event) => event.kind === kind).length).toBeGreaterThanOrEqual(times);
    return { id, heard, hears };
  };
  return { tools, mirrors, watch };
}

test('a still screen is told whole, and goes on through the limit, a pulled cable and another page', async () => {
  const { tools, mirrors, watch } = phone({ limit: 1 });
  const first = watch();
  await first.hears('video');
  const settled = () => first.heard.filter((event) => event.kind === 'video' && event.settled).length;
  await expect.poll(settled).toBeGreaterThan(0);
  // The next recording has taken over, and nobody was told of an absence.
  await first.hears('reset', 2);
  expect(first.heard.map(({ kind }) => kind)).not.toContain('waiting');

  tools.disconnect('R5');
  await first.hears('waiting');
  tools.connect('R5');
  await expect.poll(() => first.heard.at(-1)?.kind).toBe('video');
  expect(first.heard.filter(({ kind }) => kind === 'waiting')).toHaveLength(1);

  mirrors.releaseOwnedBy(1);
  const shells = tools.calls().filter((call) => call.endsWith('--help'));
  expect(shells).toEqual([]);
  const second = watch(2);
  await second.hears('video');
  expect(second.heard[0]).toEqual({ kind: 'reset', transport: 'video' });
});

test('a device that is turned has a picture of that shape', async () => {
  const { tools, watch } = phone();
  const { heard, hears } = watch();
  await hears('video');
  let held = '1080x2400';
  const turn = () => {
    held = held.split('x').reverse().join('x');
    tools.write('held', held);
    return heard.map(({ kind }) => kind);
  };
  await expect.poll(turn, { interval: 500 }).toContain('reset');
});

test('a device that hangs is left, and found again with its screen and its keys', async () => {
  const { tools, mirrors, watch } = phone({ silence: 3_000 }, 4);
  const { id, heard, hears } = watch();
  await hears('video');
  mirrors.input(id, { kind: 'key', key: 'home' });
  await expect.poll(() => tools.typed().length).toBe(1);
  tools.hang('adb');
  await hears('waiting', 2);
  tools.mend('adb');
  await expect.poll(() => heard.at(-1)?.kind).toBe('video');
  mirrors.input(id, { kind: 'key', key: 'back' });
  await expect.poll(() => tools.typed().at(-1)).toBe('R5 <keyevent> <4>');
});

test('a device without an encoder shows stills, also one that speaks before each', async () => {
  const { tools, mirrors, watch } = phone();
  tools.screen('refuses');
  const png = await sharp({ create: { width: 9, height: 9, channels: 3, background: 'navy' } })
    .png()
    .toBuffer();
  tools.write('screen.png', Buffer.concat([Buffer.from('[Warning] Multiple displays were found.\n'), png]));
  const { heard, hears } = watch();
  await hears('image', 2);
  expect(heard.slice(0, 2)).toEqual([
    { kind: 'reset', transport: 'images' },
    { kind: 'image', bytes: png },
  ]);
  // Another program had the encoder: whoever looks again sees it move.
  tools.screen('moving');
  mirrors.releaseOwnedBy(1);
  const again = watch();
  await again.hears('video');
  tools.screen('refuses');
  mirrors.refresh(again.id);
  await again.hears('image');
});

test('a display that its encoder cannot take is shown smaller, and touched where it was meant', async () => {
  const { tools, mirrors, watch } = phone();
  tools.screen('smaller');
  const { id, heard, hears } = watch();
  await hears('video');
  expect(heard[0]!.kind).toBe('video');
  mirrors.input(id, { kind: 'tap', x: 90, y: 400 });
  // One of them begins on a bar.
  mirrors.input(id, { kind: 'swipe', from: [0, 10], to: [180, 500], milliseconds: 100 });
  const typed = ['R5 <tap> <270> <1000>', 'R5 <swipe> <0> <0> <540> <1300> <100>'];
  await expect.poll(() => tools.typed()).toEqual(typed);
});

test('what is typed and touched reaches the screen as it was meant', async () => {
  const { tools, mirrors, watch } = phone();
  const { id } = watch();
  const broken = `x' "$(touch ${tools.folder}/broken)`;
  mirrors.input(id, { kind: 'text', text: broken });
  mirrors.input(id, { kind: 'text', text: 'a'.repeat(1_500) });
  mirrors.input(id, { kind: 'tap', x: 10.5, y: 20.2 });
  mirrors.input(id, { kind: 'tap', x: '1; reboot' as never, y: 2 });
  mirrors.input(id, { kind: 'swipe', from: [1, 2], to: [3, 4], milliseconds: 9_000 });
  mirrors.input(id, { kind: 'key', key: 'constructor' });
  mirrors.input(id, { kind: 'key', key: 'back' });
  const typed = [
    `R5 <text> <${broken}>`,
    `R5 <text> <${'a'.repeat(1_000)}>`,
    'R5 <tap> <11> <20>',
    'R5 <swipe> <1> <2> <3> <4> <5000>',
    'R5 <keyevent> <4>',
  ];
  await expect.poll(() => tools.typed()).toEqual(typed);

  // A slow phone is not left behind by somebody who types quickly.
  tools.write('slow', '');
  const words = 'The quick brown fox';
  for (const text of words) mirrors.input(id, { kind: 'text', text });
  mirrors.input(id, { kind: 'key', key: 'enter' });
  await expect.poll(() => tools.typed().at(-1)).toBe('R5 <keyevent> <66>');
  const pieces = tools
    .typed()
    .slice(typed.length, -1)
    .map((line) => line.slice('R5 <text> <'.length, -1));
  expect([pieces.join(''), pieces.length < 3]).toEqual([words, true]);
});
