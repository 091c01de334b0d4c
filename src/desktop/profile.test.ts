import { chmodSync, mkdtempSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { portIn, prepareProfile } from './profile.ts';

test('a profile is private, and one that cannot be written says why', () => {
  const folder = join(mkdtempSync(join(tmpdir(), 'profile-')), 'a/b');
  prepareProfile(folder);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  chmodSync(folder, 0o755);
  prepareProfile(folder);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  // The system's own files stand on no disk: there is never room for another.
  expect(() => prepareProfile('/proc/self')).toThrow('The disk is full: there is no room left in /proc/self.');
  expect(() => prepareProfile('/dev/null/profile')).toThrow(
    'Nothing can be written in /dev/null/profile (not a directory).',
  );
});

test('a port file that names no port counts for nothing', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'port-')), 'port');
  expect(portIn(file)).toBeNull();
  const contents: [string, number | null][] = [
    ['24803', 24803],
    ['', null],
    ['abc', null],
    ['80', null],
    ['99999', null],
    ['24803.5', null],
  ];
  for (const [text, port] of contents) {
    writeFileSync(file, text);
    expect(portIn(file), text).toBe(port);
  }
});
