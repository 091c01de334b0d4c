import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Told } from './android-mirror.ts';
import { HelperReader } from './simulator-helper.ts';
import { SimulatorMirrors } from './simulator-mirrors.ts';

const HELPER = join(import.meta.dirname, '../../core/workspace/fake-tools/simulator.js');

test('one program streams a simulator to all who watch, rests with them and comes back after a crash', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-simulator-'));
  const notes = join(folder, 'notes');
  process.env['SIMULATOR_NOTES'] = notes;
  const mirrors = new SimulatorMirrors({ idle: 60_000, resume: 10_000 });
  onTestFinished(() => {
    mirrors.stopAll();
    delete process.env['SIMULATOR_NOTES'];
    rmSync(folder, { recursive: true, maxRetries: 20 });
  });
  const told = () => readFileSync(notes, 'utf8').trim().split('\n');
  const target = { helper: HELPER, udid: 'U1', name: 'iPhone 16', developerDir: '/Xcode' };
  const watch = (of = target) => {
    const heard: Told[] = [];
    const id = mirrors.start(of, 1, () => (event) => heard.push(event));
    return { id, kinds: () => heard.map(({ kind }) => kind).join(' '), heard };
  };

  const first = watch();
  await expect.poll(first.kinds).toBe('reset video');
  const second = watch();
  expect(second.kinds()).toBe('reset');
  await expect.poll(second.kinds).toBe('reset video');
  mirrors.touch(second.id, 0.5, 0.25, 'down');
  mirrors.key(second.id, 'back');
  mirrors.key(second.id, 'wake');
  mirrors.key(second.id, 'delete');
  mirrors.text(second.id, '');
  mirrors.releaseOwnedBy(1);
  const third = watch();
  await expect.poll(third.kinds).toContain('video');
  expect(told()).toEqual([
    'started U1 /Xcode',
    '{"t":"resume"}',
    '{"t":"touch","phase":"down","x":0.5,"y":0.25}',
    '{"t":"button","name":"lock"}',
    '{"t":"key","usage":42}',
    '{"t":"pause"}',
    '{"t":"resume"}',
  ]);

  mirrors.text(third.id, 'crash');
  await expect.poll(third.kinds).toMatch(/waiting reset video$/);
  // Whoever leaves before it has begun anew leaves nothing behind that streams.
  mirrors.text(third.id, 'crash');
  await expect.poll(third.kinds).toMatch(/waiting$/);
  mirrors.stop(third.id);
  const began = () => told().filter((line) => line.startsWith('started')).length;
  const before = began();
  await new Promise((resolve) => setTimeout(resolve, 1_500));
  expect(began()).toBe(before);

  writeFileSync(`${notes}.fails`, 'Xcode has moved.\n');
  const fourth = watch({ ...target, udid: 'U2' });
  await expect.poll(() => fourth.heard).toEqual([{ kind: 'ended', error: 'Xcode has moved.' }]);
});

test('messages arrive whole, however they are cut', () => {
  const message = (type: string, text: string) =>
    Buffer.from([type.charCodeAt(0), 0, 0, 0, text.length, ...Buffer.from(text)]);
  const all = Buffer.concat([message('S', ''), message('V', 'picture'), message('E', 'x')]);
  for (const size of [1, 3, 6, all.length]) {
    const reader = new HelperReader();
    const read = [];
    for (let at = 0; at < all.length; at += size) read.push(...reader.push(all.subarray(at, at + size)));
    expect(read.map(({ type, body }) => `${type}${body}`)).toEqual(['S', 'Vpicture', 'Ex']);
  }
});
