import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeTools } from '../workspace/fake-tools.ts';
import { appleSetup } from './apple-setup.ts';

let tools: FakeTools;
beforeEach(() => {
  tools = new FakeTools();
  for (const [name, value] of Object.entries(tools.env)) vi.stubEnv(name, value);
});
afterEach(() => {
  tools.remove();
  vi.unstubAllEnvs();
});

/** As Xcode's own programs answer on a Mac. */
function xcode(answers: { version?: string; runtimes: object[]; devices: object }): void {
  const program = (name: string, script: string) =>
    writeFileSync(join(tools.folder, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  program('xcodebuild', answers.version ?? 'echo Xcode 26.0');
  const json = (what: 'runtimes' | 'devices') => `echo '${JSON.stringify({ [what]: answers[what] })}'`;
  program('xcrun', `case "$3" in runtimes) ${json('runtimes')} ;; *) ${json('devices')} ;; esac`);
}

test('an Xcode without runtimes, without simulators, and with its licence unread', async () => {
  const root = join(tools.folder, 'shop');
  mkdirSync(join(root, 'Shop.xcodeproj'), { recursive: true });
  writeFileSync(join(root, 'Shop.xcodeproj/project.pbxproj'), 'SDKROOT = iphoneos;');
  xcode({ runtimes: [], devices: {} });
  const codes = async () => (await appleSetup(root, 'darwin')).issues;
  expect(await codes()).toMatchObject([
    { code: 'runtime', download: 'iOS' },
    { code: 'no_simulator', simulator: null },
  ]);

  const supportedDeviceTypes = ['iPhone 16', 'iPhone 17', 'iPad'].map((name) => ({ name, identifier: `type.${name}` }));
  xcode({ runtimes: [{ identifier: 'r.26', name: 'iOS 26.0', supportedDeviceTypes }], devices: { 'r.26': [] } });
  const simulator = { name: 'iPhone 17', deviceType: 'type.iPhone 17', runtime: 'r.26' };
  expect(await codes()).toMatchObject([{ code: 'no_simulator', simulator }]);

  xcode({ version: 'echo "You have not agreed to the Xcode license." >&2; exit 69', runtimes: [], devices: {} });
  expect(await codes()).toMatchObject([{ code: 'licence', command: 'sudo xcodebuild -license accept' }]);
});
