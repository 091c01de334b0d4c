import { chmodSync, existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { KeepAwake } from './keep-awake.ts';

afterEach(() => void vi.unstubAllEnvs());

test('another program holds the machine awake for exactly as long as it is to', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-awake-'));
  const calls = join(folder, 'calls');
  const holder = `#!/bin/sh\necho "begin $*" >> '${calls}'\nfor last; do :; done\n"$last"\necho end >> '${calls}'\n`;
  for (const name of ['systemd-inhibit', 'caffeinate']) {
    writeFileSync(join(folder, name), holder);
    chmodSync(join(folder, name), 0o755);
  }
  vi.stubEnv('PATH', folder + delimiter + process.env['PATH']);
  const noted = () => (existsSync(calls) ? readFileSync(calls, 'utf8').trim().split('\n') : []);
  const awake = new KeepAwake('Tarvik', 'Agents work');
  awake.hold(true);
  awake.hold(true);
  await expect.poll(noted).toEqual([expect.stringContaining('begin')]);
  awake.hold(false);
  await expect.poll(noted).toEqual([expect.anything(), 'end']);
  awake.hold(true);
  await expect.poll(noted).toHaveLength(3);
  awake.hold(false);
  await expect.poll(noted).toHaveLength(4);
});
