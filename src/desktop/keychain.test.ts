import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Keychain } from './keychain.ts';

/** Stands in for the system's tool: it keeps one item in a file, and notes what it was called with. */
const TOOL = `#!/bin/sh
cd "$(dirname "$0")"
echo "$@" >> called
[ ! -e locked ] || exit 36
case $1 in
  -i) read -r line; echo "$line" >> called; echo "$line" | sed 's/.* -w //' > item;;
  find-generic-password) [ -e item ] || exit 44; cat item;;
  delete-generic-password) [ -e item ] || exit 44; rm item;;
esac
`;

test('the keychain is asked through its tool, whose arguments never hold a secret', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-keychain-'));
  const tool = join(folder, 'security');
  writeFileSync(tool, TOOL);
  chmodSync(tool, 0o755);
  const keychain = new Keychain(tool);
  const asked = () => readFileSync(join(folder, 'called'), 'utf8').split('\n').slice(0, -1);

  expect(await keychain.get('My Notes', 'key')).toBe(null);
  await keychain.set('My Notes', 'key', 'a-b_c.9');
  expect(asked()).toEqual([
    'find-generic-password -s My Notes -a key -w',
    '-i',
    'add-generic-password -U -s "My Notes" -a "key" -l "My Notes" -w a-b_c.9',
  ]);
  expect(await keychain.get('My Notes', 'key')).toBe('a-b_c.9');

  const before = asked().length;
  for (const [service, account, secret] of [
    ['a', 'b', 'c d'],
    ['a', 'b"', 'c'],
    ['a"', 'b', 'c'],
    ['a', 'b', 'c\n'],
    ['a', 'b', ''],
  ]) {
    await expect(keychain.set(service!, account!, secret!)).rejects.toThrow('did not take it');
  }
  expect(asked()).toHaveLength(before);

  writeFileSync(join(folder, 'locked'), '');
  await expect(keychain.get('My Notes', 'key')).rejects.toThrow('did not answer');
  await expect(keychain.set('My Notes', 'key', 'd')).rejects.toThrow('did not take it');
  await expect(new Keychain(join(folder, 'gone')).set('a', 'b', 'c')).rejects.toThrow('did not take it');
});
