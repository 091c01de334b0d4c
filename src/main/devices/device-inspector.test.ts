import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { FakeTools } from '../../core/workspace/fake-tools.ts';
import { DeviceInspector } from './device-inspector.ts';

test('a picture is found behind what a phone says before it, and words alone are none', async () => {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  tools.connect('R5');
  const adb = join(tools.folder, 'sdk/platform-tools/adb');
  const phone = { kind: 'android', name: 'Fold', adb, serial: 'R5', cli: null, sdk: null } as const;
  const inspector = new DeviceInspector(async () => ({ ok: true, value: phone }));
  const warning = Buffer.from('[Warning] Multiple displays were found.\n');
  const png = await sharp({ create: { width: 9, height: 9, channels: 3, background: 'navy' } })
    .png()
    .toBuffer();
  tools.write('screen.png', Buffer.concat([warning, png]));
  expect(await inspector.screen('any')).toEqual({ ok: true, value: png });
  tools.write('screen.png', warning);
  expect(await inspector.screen('any')).toEqual({ ok: false, error: 'Could not capture Fold.' });
});
