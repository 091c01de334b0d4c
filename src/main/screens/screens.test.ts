import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { FakeTools } from '../../core/workspace/fake-tools.ts';
import type { Page } from '../../desktop/channels.ts';
import { Screens } from './screens.ts';

afterEach(() => vi.unstubAllEnvs());

test('an emulator is asked for its pictures itself, unless only another program may control it', async () => {
  const tools = new FakeTools();
  vi.stubEnv('XDG_RUNTIME_DIR', tools.env['XDG_RUNTIME_DIR']);
  tools.connect('emulator-5554', { avd: 'Tablet' });
  await tools.controlEmulator('emulator-5554');
  const target = { adb: join(tools.folder, 'sdk/platform-tools/adb'), serial: 'emulator-5554', name: 'Tablet' };
  const screens = new Screens(
    { simulatorTarget: async () => null, mirrorTarget: async () => ({ ok: true, target }) },
    '/dev/null',
  );
  onTestFinished(() => {
    screens.stopAll();
    tools.remove();
  });
  const page = { id: 1, gone: false, send() {}, introduce() {}, streamFrom: () => '' } as unknown as Page;
  expect(await screens.start('android:avd:Tablet', page)).toMatchObject({ ok: true, transport: 'raw' });

  const folder = join(tools.folder, 'run/avd/running');
  const file = join(folder, readdirSync(folder)[0]!);
  writeFileSync(file, readFileSync(file, 'utf8').replace(/grpc.token=.*/, 'grpc.token=of another'));
  const started = await screens.start('android:avd:Tablet', page);
  expect(started).toEqual({ ok: true, mirrorId: expect.any(String), name: 'Tablet' });
});
