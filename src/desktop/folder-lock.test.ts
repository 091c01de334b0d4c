import { spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { claimFolder } from './folder-lock.ts';
import { hasSurelyEnded, identify, nameForAll } from './lock.ts';

test('a folder is held only by a living program, never by what one left behind', () => {
  const folder = join(mkdtempSync(join(tmpdir(), 'lock-')), 'browser');
  const lock = join(folder, 'owner');
  mkdirSync(folder);
  const other = spawn('sleep', ['600']);
  onTestFinished(() => void other.kill());
  const living = identify(other.pid!)!;
  const claims = () => {
    const claimed = claimFolder(folder);
    claimed.release();
    return claimed.folder;
  };

  const ended = spawnSync('true').pid;
  const left: [string, () => void][] = [
    ['a program that ended', () => symlinkSync(`${ended} 1 x`, lock)],
    ['a number that another program got', () => symlinkSync(living.replace(/ \d+/, ' 1'), lock)],
    ['a start of the machine before this one', () => symlinkSync(living.replace(/\S+$/, 'before'), lock)],
    ['a full disk', () => writeFileSync(lock, '')],
    ['an older version', () => writeFileSync(lock, String(other.pid))],
  ];
  for (const [by, leave] of left) {
    leave();
    expect(claims(), by).toBe(folder);
    expect(existsSync(lock), by).toBe(false);
  }

  symlinkSync(living, lock);
  expect(claims()).toBe(`${folder}-2`);
  expect(readlinkSync(lock)).toBe(living);
  rmSync(lock);
  const first = claimFolder(folder);
  expect(claims()).toBe(`${folder}-2`);
  first.release();
  expect(claims()).toBe(folder);
});

test('a name on a shared disk tells a process that has ended from one elsewhere', () => {
  const mine = nameForAll();
  const { length } = String(process.pid);
  const ended = spawnSync('true').pid + mine.slice(length);
  const [elsewhere, inContainer] = [`${ended}-2`, ended.replace(/pid:\[\d+\]/, 'pid:[1]')];
  const reused = mine.replace(/^(\d+) \d+/, '$1 1');
  expect([ended, reused].map(hasSurelyEnded)).toEqual([true, true]);
  expect([mine, elsewhere, inContainer, '', 'somebody'].map(hasSurelyEnded)).toEqual(Array(5).fill(false));
});

test('a Mac that has travelled knows its programs again', () => {
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'darwin' } }));
  onTestFinished(() => void vi.unstubAllGlobals().unstubAllEnvs());
  const names = ['Asia/Tokyo', 'America/Lima'].map((zone) => {
    vi.stubEnv('TZ', zone);
    return identify(process.pid);
  });
  expect(names[0]).toMatch(/\d+ \w+/);
  expect(names[1]).toBe(names[0]);
});
